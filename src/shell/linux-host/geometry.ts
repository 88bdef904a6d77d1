import type { Point, Rectangle, Size } from '../desktop.ts';

/** The area that two rectangles share, if any. */
export function intersection(a: Rectangle, b: Rectangle): Rectangle | null {
  const x = Math.max(a.x, b.x);
  const y = Math.max(a.y, b.y);
  const width = Math.min(a.x + a.width, b.x + b.width) - x;
  const height = Math.min(a.y + a.height, b.y + b.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

export const sameSize = (a: Size, b: Size): boolean => a.width === b.width && a.height === b.height;

export const sameRectangle = (a: Rectangle, b: Rectangle): boolean => a.x === b.x && a.y === b.y && sameSize(a, b);

/** How far a point lies outside of a rectangle; 0 inside. */
export function distance({ x, y, width, height }: Rectangle, point: Point): number {
  const outside = (from: number, length: number, at: number) => Math.max(from - at, at - (from + length - 1), 0);
  return Math.hypot(outside(x, width, point.x), outside(y, height, point.y));
}

export const contains = ({ x, y, width, height }: Rectangle, point: Point): boolean =>
  point.x >= x && point.y >= y && point.x < x + width && point.y < y + height;
