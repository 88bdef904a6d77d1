/** The way of a thrown pet: out past the edge of the screens, and back home. */

import { clamp, lerp, smoothstep } from '../../../shared/curves.ts';
import type { Point, Rectangle } from '../../../shell/desktop.ts';
import { areaAt, bottomOf, rightOf } from '../workAreas.ts';
import { tangentialVelocity, tossReleaseTuning } from './release.ts';

/**
 * The same number that decides whether a release is a throw, so the softest throw that passes
 * there has strength 0 here.
 */
const leastSpeed = tossReleaseTuning.throwThresholdDipPerSecond;
const fullStrengthSpeed = 2600;
/** How far inside the edge the pet shows itself on its way back. */
const peekDepth = 72;
/**
 * Displays at most this far apart still count as touching when the ray crosses from one to the
 * next.
 */
const sharedBorderGap = 1;

export interface TossWorkArea extends Rectangle {
  id: string;
}

export interface SwingRelease {
  angleDeg: number;
  angularVelocityDegPerSecond: number;
  radius: number;
}

/** Where the flight leads; the timeline tells how fast. All points are places of the pet's middle. */
export interface TossFlightPlan {
  home: Point;
  release: Point;
  direction: Point;
  /** 0 for the softest throw, 1 for the hardest. */
  strength: number;
  /**
   * Length of the way out along the direction of the throw. It follows from the strength and the
   * size of the home display, not from where the screens end.
   */
  travelDistance: number;
  shrinkStartProgress: number;
  outboundDurationMs: number;
  target: Point;
  /**
   * Where the ray from the release leaves the joined displays. This is the release itself when the
   * throw starts outside all of them.
   */
  outerEdge: Point;
  outboundControlOne: Point;
  outboundControlTwo: Point;
  peekEnd: Point;
  returnControl: Point;
  releaseRotationDeg: number;
}

export interface TossFlightRequest {
  home: Point;
  release: Point;
  /** Of the hand. */
  velocity: Point;
  swingRelease?: SwingRelease;
  workAreas: readonly TossWorkArea[];
}

export const along = (start: Point, direction: Point, distance: number): Point => ({
  x: start.x + direction.x * distance,
  y: start.y + direction.y * distance,
});

export const projection = (from: Point, to: Point, direction: Point): number =>
  (to.x - from.x) * direction.x + (to.y - from.y) * direction.y;

/**
 * Refuses bad input before any arithmetic, since one NaN would spread into the points of the whole
 * plan. A work area also needs a non-empty id.
 */
function assertFlightRequest({ home, release, velocity, swingRelease, workAreas }: TossFlightRequest): void {
  for (const [name, { x, y }] of Object.entries({ home, release, velocity })) {
    if (!Number.isFinite(x) || !Number.isFinite(y)) throw new TypeError(`${name} must contain finite coordinates`);
  }
  if (swingRelease && !(Object.values(swingRelease).every(Number.isFinite) && swingRelease.radius >= 0)) {
    throw new RangeError('pet toss swing release must contain finite values and a non-negative radius');
  }
  if (!workAreas.length) throw new RangeError('pet toss requires at least one work area');
  for (const { id, x, y, width, height } of workAreas) {
    if (id && [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0) continue;
    throw new RangeError('pet toss work areas must have finite positive bounds');
  }
}

/** The distances at which a ray enters and leaves a range on one axis. Undefined when it misses the range. */
function slab(start: number, direction: number, low: number, high: number): [enter: number, leave: number] | undefined {
  // A ray that runs parallel to this axis cannot be divided by its direction. Inside the range it
  // sets no limit at all, outside it can never enter.
  if (Math.abs(direction) < 1e-9) return start >= low && start <= high ? [-Infinity, Infinity] : undefined;
  const [one, other] = [(low - start) / direction, (high - start) / direction];
  // A ray toward smaller coordinates meets the high side first, so the two distances have to be
  // put in order.
  return [Math.min(one, other), Math.max(one, other)];
}

/** How far a ray from inside the work areas gets before it leaves the last of those that touch each other. */
export function rayExitDistance(origin: Point, direction: Point, workAreas: readonly Rectangle[]): number {
  const intervals = workAreas.flatMap((area) => {
    const across = slab(origin.x, direction.x, area.x, rightOf(area));
    const down = slab(origin.y, direction.y, area.y, bottomOf(area));
    if (!across || !down) return [];
    // The ray is inside the rectangle only while it is inside both ranges, so the later entry and
    // the earlier exit count.
    const [enter, leave] = [Math.max(across[0], down[0]), Math.min(across[1], down[1])];
    // Areas wholly behind the origin have a negative leave and drop out. An area that holds the
    // origin has a negative enter, which becomes 0.
    return leave >= enter && leave >= 0 ? [{ enter: Math.max(0, enter), leave }] : [];
  });
  // The loop below stops at the first gap, so it needs the areas in the order in which the ray
  // meets them.
  intervals.sort((one, other) => one.enter - other.enter);
  // No area holds the origin, so there is no edge to leave by, even if the ray would meet a
  // display farther on.
  if (!intervals[0] || intervals[0].enter > 1e-6) return 0;
  let exit = 0;
  for (const { enter, leave } of intervals) {
    // From x 900 to the right, a display ending at 1920 gives 0 to 1020. A neighbour at 1920
    // enters at 1020 and extends the way; one at 1922 enters at 1022, past 1020 + 1, and ends it.
    if (enter > exit + sharedBorderGap) break;
    exit = Math.max(exit, leave);
  }
  return exit;
}

/** The way home bends a little, but not out of the home display. */
function bendReturn(from: Point, home: Point, normal: Point, area: Rectangle): Point {
  const distance = Math.hypot(home.x - from.x, home.y - from.y);
  // Sideways bend and upward lift grow with the distance up to a cap: 500 DIP gives 80 and 50,
  // 1000 DIP gives 120 and 90.
  const bend = Math.min(120, 0.16 * distance);
  // At most a quarter of each side, so that on a small display the lower limit of the clamp stays
  // below the upper one.
  const inset = Math.min(72, area.width / 4, area.height / 4);
  const x = (from.x + home.x) / 2 + normal.x * bend;
  const y = (from.y + home.y) / 2 + normal.y * bend - Math.min(90, 0.1 * distance);
  return {
    x: clamp(x, area.x + inset, rightOf(area) - inset),
    y: clamp(y, area.y + inset, bottomOf(area) - inset),
  };
}

export function planTossFlight(request: TossFlightRequest): TossFlightPlan {
  assertFlightRequest(request);
  const { home, release, velocity, swingRelease, workAreas } = request;
  const swing = swingRelease
    ? tangentialVelocity(swingRelease.angleDeg, swingRelease.angularVelocityDegPerSecond, swingRelease.radius)
    : { x: 0, y: 0 };
  // The swing is added here, so the velocity in the request must be that of the hand alone or the
  // swing counts twice.
  const thrown = { x: velocity.x + swing.x, y: velocity.y + swing.y };
  const speed = Math.hypot(thrown.x, thrown.y);
  // Also keeps the division below away from a speed of 0.
  if (speed < leastSpeed) throw new RangeError(`pet toss speed must be at least ${leastSpeed} DIP/s`);
  const direction = { x: thrown.x / speed, y: thrown.y / speed };

  const homeArea = areaAt(home, workAreas);
  // 420 DIP/s gives 0, 1510 gives 0.5, and 2600 or more gives 1.
  const strength = clamp((speed - leastSpeed) / (fullStrengthSpeed - leastSpeed), 0, 1);
  const launchSpeed = lerp(720, 2400, smoothstep(strength));
  // With a home display of 1920 by 1040 the diagonal is about 2184, so the way is about 917 DIP
  // for the softest throw and 2511 for the hardest.
  const travelDistance = Math.hypot(homeArea.width, homeArea.height) * lerp(0.42, 1.15, smoothstep(strength));
  const target = along(release, direction, travelDistance);
  const outerEdge = along(release, direction, rayExitDistance(release, direction, workAreas));
  // Steps back along the line of the throw, so the pet looks in at the place where it left.
  const peekEnd = along(outerEdge, direction, -peekDepth);
  // The second control point sits a fifth of the way before the target and is then moved down, as
  // y grows downward; this makes the end of the way out sag.
  const beforeTarget = along(target, direction, -0.2 * travelDistance);

  // The duration is distance over launch speed within 420 to 1100 ms. The softest throw on a 1920
  // by 1040 display would need about 1274 ms and is cut to 1100.
  return {
    home,
    release,
    direction,
    strength,
    travelDistance,
    shrinkStartProgress: lerp(0.58, 0.74, strength),
    outboundDurationMs: clamp((travelDistance / launchSpeed) * 1000, 420, 1100),
    target,
    outerEdge,
    outboundControlOne: along(release, direction, Math.min(0.36 * travelDistance, 0.24 * launchSpeed)),
    outboundControlTwo: {
      x: beforeTarget.x,
      y: beforeTarget.y + Math.min(0.11 * homeArea.height, 0.09 * travelDistance),
    },
    peekEnd,
    returnControl: bendReturn(peekEnd, home, { x: -direction.y, y: direction.x }, homeArea),
    releaseRotationDeg: swingRelease?.angleDeg ?? 0,
  };
}
