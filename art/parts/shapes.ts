import type { Point } from '../../src/shared/characterResources/faces.ts';

/**
 * Shapes are lists of anchors that a smooth line runs through. A pose moves the anchors and the line is drawn
 * anew, so that it stays clean and keeps its weight however far a body is bent.
 */
export type Anchor = readonly [x: number, y: number, corner?: boolean];
export type Shape = readonly Anchor[];
/** Left, top, right, bottom. */
export type Box = readonly [number, number, number, number];
export type Mover = (x: number, y: number) => Point;

/** Anchors written as `x y`, one after the other; a `!` makes a corner. */
export function shape(text: string): Shape {
  return Array.from(text.matchAll(/(-?[\d.]+) (-?[\d.]+)(!?)/g), ([, x, y, corner]) => [
    Number(x),
    Number(y),
    corner === '!',
  ]);
}

export const moved = (points: Shape, move: Mover): Shape => points.map(([x, y, corner]) => [...move(x, y), corner]);

export function rotate([x, y]: Point, [cx, cy]: Point, degrees: number): Point {
  const angle = (degrees * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return [cx + (x - cx) * cos - (y - cy) * sin, cy + (x - cx) * sin + (y - cy) * cos];
}

const minus = (a: Anchor, b: Anchor): Point => [a[0] - b[0], a[1] - b[1]];
const dot = (a: Point, b: Point) => a[0] * b[0] + a[1] * b[1];
const long = (a: Point) => Math.hypot(a[0], a[1]) || 1;
const unit = (a: Point): Point => [a[0] / long(a), a[1] / long(a)];
const mirrored = (direction: Point, chord: Point): Point => {
  const along = 2 * dot(direction, chord);
  return [along * chord[0] - direction[0], along * chord[1] - direction[1]];
};

/** A Bézier curve from each anchor to the next; where they are set evenly round a circle it is a true circle. */
function curves(points: Shape, closed: boolean): [Point, Point, Point, Point][] {
  const count = points.length;
  const at = (i: number) => points[(i + count) % count]!;
  const directions = points.map((point, i) => {
    if (point[2] || (!closed && (i === 0 || i === count - 1))) return undefined;
    const [before, after] = [minus(point, at(i - 1)), minus(at(i + 1), point)];
    const ratio = long(after) / long(before);
    return unit([before[0] * ratio + after[0] / ratio, before[1] * ratio + after[1] / ratio]);
  });
  return Array.from({ length: closed ? count : count - 1 }, (_, i) => {
    const [from, to] = [at(i), at(i + 1)];
    const span = minus(to, from);
    const chord = unit(span);
    const [leaving, arriving] = [directions[i], directions[(i + 1) % count]];
    const out = leaving ?? (arriving ? mirrored(arriving, chord) : chord);
    const into = arriving ?? mirrored(out, chord);
    const bow = Math.acos(Math.max(-1, Math.min(1, dot(out, into))));
    const reach = long(span) / (3 * Math.cos(bow / 4) ** 2);
    return [
      [from[0], from[1]],
      [from[0] + out[0] * reach, from[1] + out[1] * reach],
      [to[0] - into[0] * reach, to[1] - into[1] * reach],
      [to[0], to[1]],
    ];
  });
}

const write = ([x, y]: Point) => `${Math.round(x * 100) / 100} ${Math.round(y * 100) / 100}`;

/** The text of an SVG path through the anchors. */
export function path(points: Shape, closed = true): string {
  const [first, ...rest] = curves(points, closed);
  if (!first) return '';
  const curve = ([, a, b, end]: readonly Point[]) => `C${write(a!)} ${write(b!)} ${write(end!)}`;
  return `M${write(first[0])}${[first, ...rest].map(curve).join('')}${closed ? 'Z' : ''}`;
}

/** The tight box round closed shapes. */
export function bounds(shapes: readonly Shape[]): Box {
  const steps = 48;
  const xs: number[] = [];
  const ys: number[] = [];
  for (const [a, b, c, d] of shapes.flatMap((each) => curves(each, true))) {
    for (let step = 0; step <= steps; step++) {
      const t = step / steps;
      const u = 1 - t;
      const on = (axis: 0 | 1) =>
        u * u * u * a[axis] + 3 * u * u * t * b[axis] + 3 * u * t * t * c[axis] + t * t * t * d[axis];
      xs.push(on(0));
      ys.push(on(1));
    }
  }
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}
