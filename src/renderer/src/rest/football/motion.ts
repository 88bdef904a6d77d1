export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

const clamp = (part: number) => Math.min(1, Math.max(0, part));

export const lerp = (a: number, b: number, part: number): number => a + (b - a) * part;

/** Away slowly, and slowly to a halt. */
export const smooth = (part: number): number => clamp(part) ** 2 * (3 - 2 * clamp(part));

/** Away at once, and slowly to a halt. */
export const easeOut = (part: number): number => 1 - (1 - clamp(part)) ** 3;
