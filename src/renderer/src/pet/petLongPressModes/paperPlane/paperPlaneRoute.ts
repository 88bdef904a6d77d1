import { clamp } from '../../../../../shared/curves.ts';
import { between, distanceBetween, type Point } from '../stage.ts';

/** Geometry of lines that were drawn by hand. */

export const lengthOf = (line: readonly Point[]): number =>
  line.slice(1).reduce((sum, point, index) => sum + distanceBetween(line[index]!, point), 0);

export const headingDeg = (from: Point, to: Point): number =>
  (Math.atan2(to.y - from.y, to.x - from.x) * 180) / Math.PI;

/** The line with fewer points: none of those left out is further than `tolerance` from it. */
export function simplifyLine(line: readonly Point[], tolerance: number): Point[] {
  const first = line[0];
  const last = line.at(-1);
  if (!first || !last || line.length < 3) return [...line];
  let farthest = 0;
  let split = 0;
  for (let index = 1; index < line.length - 1; index++) {
    const away = distanceToLine(line[index]!, first, last);
    if (away > farthest) [farthest, split] = [away, index];
  }
  if (farthest <= tolerance) return [first, last];
  return [
    ...simplifyLine(line.slice(0, split + 1), tolerance).slice(0, -1),
    ...simplifyLine(line.slice(split), tolerance),
  ];
}

function distanceToLine(point: Point, from: Point, to: Point): number {
  const length = distanceBetween(from, to);
  if (length === 0) return distanceBetween(point, from);
  return Math.abs(sideOf(from, to, point)) / length;
}

/** Positive on one side of the line through two points, negative on the other. */
const sideOf = (from: Point, to: Point, point: Point) =>
  (to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x);

/** Whether the stretches a-b and c-d cross. Touching does not count. */
function cross(a: Point, b: Point, c: Point, d: Point): boolean {
  return sideOf(a, b, c) * sideOf(a, b, d) < 0 && sideOf(c, d, a) * sideOf(c, d, b) < 0;
}

export function crossesItself(line: readonly Point[]): boolean {
  const last = line.length - 2;
  for (let one = 0; one <= last; one++) {
    for (let other = one + 2; other <= last; other++) {
      const closesTheRound = one === 0 && other === last;
      if (!closesTheRound && cross(line[one]!, line[one + 1]!, line[other]!, line[other + 1]!)) return true;
    }
  }
  return false;
}

/** Leaves out points at which the line turns back or crosses itself: a paper plane cannot fly that. */
export function withoutSharpTurns(line: readonly Point[]): Point[] {
  const kept = line.slice(0, 1);
  for (const point of line.slice(1)) {
    const here = kept.at(-1)!;
    const before = kept.at(-2);
    if (before && (turnsBack(before, here, point) || crossesKept(kept, point))) continue;
    kept.push(point);
  }
  return kept.length < 2 ? [line[0]!, line.at(-1)!] : kept;
}

function turnsBack(before: Point, here: Point, next: Point): boolean {
  const lengths = distanceBetween(before, here) * distanceBetween(here, next);
  const along = (here.x - before.x) * (next.x - here.x) + (here.y - before.y) * (next.y - here.y);
  return lengths > 0 && along / lengths < -0.28;
}

const crossesKept = (kept: readonly Point[], next: Point) =>
  kept.slice(0, -2).some((from, index) => cross(from, kept[index + 1]!, kept.at(-1)!, next));

export interface RoutePoint extends Point {
  headingDeg: number;
  /** How far the route turns where this stretch begins. */
  turnDeg: number;
}

/** The point after a share of the line's length. */
export function pointAlong(line: readonly Point[], share: number): RoutePoint {
  let left = share * lengthOf(line);
  let index = 0;
  let stretch = distanceBetween(line[0]!, line[1] ?? line[0]!);
  while (left > stretch && index < line.length - 2) {
    left -= stretch;
    index++;
    stretch = distanceBetween(line[index]!, line[index + 1]!);
  }
  const from = line[index]!;
  const to = line[index + 1] ?? from;
  const heading = headingDeg(from, to);
  const before = index > 0 ? headingDeg(line[index - 1]!, from) : heading;
  return {
    ...between(from, to, stretch > 0 ? clamp(left / stretch, 0, 1) : 0),
    headingDeg: heading,
    turnDeg: ((((heading - before + 180) % 360) + 360) % 360) - 180,
  };
}

/** The same line as `count` evenly spaced points. */
export const resample = (line: readonly Point[], count: number): Point[] =>
  Array.from({ length: count }, (_, index) => {
    const { x, y } = pointAlong(line, index / (count - 1));
    return { x, y };
  });

export type Bezier = readonly [Point, Point, Point, Point];

export function bezierPoint([from, leave, arrive, to]: Bezier, share: number): Point {
  const left = 1 - share;
  const along = (axis: 'x' | 'y') =>
    left ** 3 * from[axis] +
    3 * left ** 2 * share * leave[axis] +
    3 * left * share ** 2 * arrive[axis] +
    share ** 3 * to[axis];
  return { x: along('x'), y: along('y') };
}
