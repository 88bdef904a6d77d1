/** Decides from the last pointer moves whether a released pet was thrown or only dropped. */

import type { Point } from '../../../shell/desktop.ts';

/**
 * The three minimums must all be met before a speed is estimated at all; the threshold is compared
 * with that estimate afterwards.
 */
export const tossReleaseTuning = {
  /** The speed is measured over this time before the release. */
  releaseWindowMs: 120,
  /** A throwing speed that was reached this long before the release still counts. */
  tossArmHoldMs: 300,
  minimumReleaseSamples: 2,
  minimumReleaseSpanMs: 20,
  minimumReleaseTravelDip: 12,
  throwThresholdDipPerSecond: 420,
} as const;

/** From the pointer to the middle of the hanging body. */
export const petGrabRadius = 55;
/**
 * In DIP between two neighbouring eligible samples. A smaller step counts as a hand at rest and
 * cannot arm a throw.
 */
const leastArmingStep = 0.5;

export interface LiftSample {
  /** Since the lift began. */
  elapsedMs: number;
  pivot: Point;
  bodyAngleDeg: number;
  /**
   * Only eligible samples feed the speed. The newest sample gives the time and angle of the
   * release even when it is not eligible.
   */
  tossEnergyEligible: boolean;
}

export interface ReleaseVelocity {
  sampleCount: number;
  spanMs: number;
  pivotVelocity: Point;
  bodyAngleDeg: number;
  angularVelocityDegPerSecond: number;
  tangentialVelocity: Point;
  /**
   * Hand and swing together; speed is the length of this vector and is what the threshold is held
   * against.
   */
  effectiveVelocity: Point;
  speed: number;
}

export type TossDecision = ReleaseVelocity & {
  kind: 'toss';
  releaseMode: 'immediate' | 'latched';
  /**
   * Time between the sample that reached throwing speed and the release: 0 when immediate, at most
   * 300 when latched.
   */
  armedAgeMs: number;
};

export interface GentleDropDecision {
  kind: 'gentle-drop';
  reason: 'below-threshold' | 'insufficient-samples';
  sampleCount: number;
  spanMs: number;
  speed: number;
}

export type PetReleaseDecision = TossDecision | GentleDropDecision;

const radians = (degrees: number): number => (degrees * Math.PI) / 180;

/** What the swing of the body adds to the speed of the hand. */
export function tangentialVelocity(angleDeg: number, angularVelocityDegPerSecond: number, radius: number): Point {
  // At angle 0 the body hangs straight below the pivot, and a positive angle moves it to the left,
  // hence the minus. With radius 55 and 300 degrees per second at angle 0 this gives x of about
  // -288 and y of 0.
  const speed = -radius * radians(angularVelocityDegPerSecond);
  return { x: speed * Math.cos(radians(angleDeg)), y: speed * Math.sin(radians(angleDeg)) };
}

const stepBetween = (from: LiftSample, to: LiftSample): number =>
  Math.hypot(to.pivot.x - from.pivot.x, to.pivot.y - from.pivot.y);

const spanOf = (samples: readonly LiftSample[]): number =>
  samples.length < 2 ? 0 : samples.at(-1)!.elapsedMs - samples[0]!.elapsedMs;

/** Change of the values per second; the newest sample counts three times as much as the oldest. */
export function weightedSlope(samples: readonly LiftSample[], values: readonly number[]): number {
  const span = spanOf(samples);
  const start = samples[0]?.elapsedMs ?? 0;
  // Weights run from 1 at the oldest to 3 at the newest. Samples that share one time all get 1,
  // which avoids dividing by 0.
  const weights = samples.map(({ elapsedMs }) => (span === 0 ? 1 : 1 + (2 * (elapsedMs - start)) / span));
  const sum = (term: (index: number) => number) => weights.reduce((total, weight, i) => total + weight * term(i), 0);
  const total = sum(() => 1);
  const time = (index: number) => samples[index]!.elapsedMs;
  const meanTime = sum(time) / total;
  const meanValue = sum((index) => values[index]!) / total;
  const spread = sum((index) => (time(index) - meanTime) ** 2);
  // No samples, one sample or equal times leave no spread in time, so there is no slope to find
  // and the result is 0.
  if (!spread) return 0;
  // Times are in ms, so the factor 1000 makes it a change per second.
  return (sum((index) => (time(index) - meanTime) * (values[index]! - meanValue)) / spread) * 1000;
}

/** The angles without the jump between 180 and -180 degrees. */
function unwrapped(angles: readonly number[]): number[] {
  const result: number[] = [];
  for (const [index, angle] of angles.entries()) {
    const step = index ? angle - angles[index - 1]! : 0;
    // Takes the shorter way round, which assumes less than half a turn between two samples. 170,
    // 176, -178, -172 becomes 170, 176, 182, 188.
    const folded = step > 180 ? step - 360 : step < -180 ? step + 360 : step;
    result.push(index ? result[index - 1]! + folded : angle);
  }
  return result;
}

/** Undefined when the samples are too few, too close together or hardly moved. */
export function estimateReleaseVelocity(
  samples: readonly LiftSample[],
  bodyAngleDeg: number,
  grabRadius = petGrabRadius,
): ReleaseVelocity | undefined {
  const spanMs = spanOf(samples);
  // Adds up the path, not the straight distance, so a hand that shakes to and fro also gathers
  // travel. After slice(1) the index points at the sample before the current one.
  const travel = samples.slice(1).reduce((path, sample, index) => path + stepBetween(samples[index]!, sample), 0);
  if (samples.length < tossReleaseTuning.minimumReleaseSamples) return undefined;
  if (spanMs < tossReleaseTuning.minimumReleaseSpanMs) return undefined;
  if (travel < tossReleaseTuning.minimumReleaseTravelDip) return undefined;

  const slope = (value: (sample: LiftSample) => number) => weightedSlope(samples, samples.map(value));
  const pivotVelocity = { x: slope(({ pivot }) => pivot.x), y: slope(({ pivot }) => pivot.y) };
  // Without unwrapping, a body passing 180 degrees would look as if it spun back almost a full
  // turn.
  const angles = unwrapped(samples.map((sample) => sample.bodyAngleDeg));
  const angularVelocityDegPerSecond = weightedSlope(samples, angles);
  // The turning speed comes from the samples, but its direction comes from the angle handed in,
  // which decidePetRelease sets to the angle at the release.
  const swing = tangentialVelocity(bodyAngleDeg, angularVelocityDegPerSecond, grabRadius);
  const effectiveVelocity = { x: pivotVelocity.x + swing.x, y: pivotVelocity.y + swing.y };
  return {
    sampleCount: samples.length,
    spanMs,
    pivotVelocity,
    bodyAngleDeg,
    angularVelocityDegPerSecond,
    tangentialVelocity: swing,
    effectiveVelocity,
    speed: Math.hypot(effectiveVelocity.x, effectiveVelocity.y),
  };
}

/**
 * Names the bad value in the error, since a NaN would otherwise fail each comparison quietly and
 * end as a gentle drop.
 */
function assertFinite(values: Readonly<Record<string, number>>): void {
  for (const [name, value] of Object.entries(values)) {
    if (!Number.isFinite(value)) throw new TypeError(`${name} must be finite`);
  }
}

/** The newest sample is the release itself. */
export function decidePetRelease(samples: readonly LiftSample[], grabRadius: number): PetReleaseDecision {
  assertFinite({ grabRadius });
  for (const { elapsedMs, pivot, bodyAngleDeg } of samples) {
    assertFinite({ elapsedMs, 'pivot.x': pivot.x, 'pivot.y': pivot.y, bodyAngleDeg });
  }
  const { releaseWindowMs, tossArmHoldMs, throwThresholdDipPerSecond } = tossReleaseTuning;
  // Sorts a copy, so the caller's list keeps its order. The filters below preserve this order, and
  // both the slope and the search backwards rely on it.
  const ordered = samples.toSorted((one, other) => one.elapsedMs - other.elapsedMs);
  // An empty list stands for a release at time 0; it has no eligible samples and ends as a gentle
  // drop.
  const { elapsedMs: releaseAt, bodyAngleDeg: releaseAngle } = ordered.at(-1) ?? { elapsedMs: 0, bodyAngleDeg: 0 };
  const eligible = ordered.filter(({ tossEnergyEligible }) => tossEnergyEligible);
  // Both ends belong to the window: with an end of 200 it takes samples from 80 to 200.
  const windowUpTo = (end: number) =>
    eligible.filter(({ elapsedMs }) => elapsedMs >= end - releaseWindowMs && elapsedMs <= end);

  const last = windowUpTo(releaseAt);
  const now = estimateReleaseVelocity(last, releaseAngle, grabRadius);
  if (now && now.speed >= throwThresholdDipPerSecond) {
    return { kind: 'toss', releaseMode: 'immediate', armedAgeMs: 0, ...now };
  }

  // Looks back from the newest move, so the latest moment fast enough wins. It stops before index
  // 0, because a step needs a sample before it.
  for (let index = eligible.length - 1; index > 0; index--) {
    const sample = eligible[index]!;
    const armedAgeMs = releaseAt - sample.elapsedMs;
    // Samples only get older from here on, so the search can end. An age of exactly 300 still
    // counts.
    if (armedAgeMs > tossArmHoldMs) break;
    // Age 0 was measured above as the immediate case. Samples of a resting hand are passed over,
    // so a latched throw is dated from a real move.
    if (armedAgeMs === 0 || stepBetween(eligible[index - 1]!, sample) < leastArmingStep) continue;
    // Measures the 120 ms up to that move instead of up to the release, so a short pause
    // afterwards does not water down the speed.
    const armed = estimateReleaseVelocity(windowUpTo(sample.elapsedMs), releaseAngle, grabRadius);
    if (armed && armed.speed >= throwThresholdDipPerSecond) {
      return { kind: 'toss', releaseMode: 'latched', armedAgeMs, ...armed };
    }
  }

  // A gentle drop reports the window just before the release, not the older ones tried in the
  // loop. Without an estimate, count and span still show what there was, and the speed is 0.
  const { sampleCount, spanMs, speed } = now ?? { sampleCount: last.length, spanMs: spanOf(last), speed: 0 };
  return { kind: 'gentle-drop', reason: now ? 'below-threshold' : 'insufficient-samples', sampleCount, spanMs, speed };
}
