/*
 * Adds up how far the pointer has circled round the pet and turns the sum into a spin, a wobble
 * and a return to upright. During the hold, each sample yields a new detection that the winding
 * visual is drawn from; on release, a plan fixes energy, direction and durations, and playback
 * depends only on that plan and the elapsed time. Energy, the wound share of 900 degrees, links
 * the two halves.
 */
import { clamp, clampShare, easeInOutCubic, easeOutCubic, lerp } from '../../../../../shared/curves.ts';
import { requireFinite } from '../finite.ts';
import { stepAt, totalOf } from '../playSteps.ts';
import type { Point } from '../stage.ts';

/** The pet as a toy: the pointer circles round it to wind it up, and it spins when it is let go. */

export const windUpTuning = {
  minimumRadiusPx: 36,
  maximumRadiusPx: 180,
  maximumSampleGapMs: 320,
  maximumSegmentAngleDeg: 72,
  maximumAccumulatedTurns: 2.5,
  minimumRotationTurns: 0.75,
  maximumAdditionalRotationTurns: 2.25,
  minimumSpinDurationMs: 800,
  maximumSpinDurationMs: 2000,
  wobbleDurationMs: 520,
  settleDurationMs: 260,
  reducedMotionRotationDeg: 12,
} as const;

const tuning = windUpTuning;
const mostWoundDeg = tuning.maximumAccumulatedTurns * 360;

export interface WindUpDetection {
  /** On the screen; the pointer circles round it. */
  center: Point;
  /** The angle of the last sample. Undefined after a sample that was too near, too far or too late. */
  previousAngleDeg?: number;
  previousAtMs: number;
  /** Positive is clockwise. */
  accumulatedAngleDeg: number;
}

export function startWindUpDetection(center: Point, atMs: number): WindUpDetection {
  requireFinite('wind-up detection input must be finite', center.x, center.y, atMs);
  return { center, previousAtMs: atMs, accumulatedAngleDeg: 0 };
}

export function addWindUpSample(detection: WindUpDetection, pointer: Point, atMs: number): WindUpDetection {
  requireFinite('wind-up sample must be finite', pointer.x, pointer.y, atMs);
  const { center, previousAngleDeg, previousAtMs, accumulatedAngleDeg } = detection;
  // Without previousAngleDeg, so that after a rejected sample the next good one only marks a new
  // start and no turn is bridged over the break.
  const stroke = { center, previousAtMs: atMs, accumulatedAngleDeg };
  const right = pointer.x - center.x;
  const down = pointer.y - center.y;
  const radius = Math.hypot(right, down);
  const gap = atMs - previousAtMs;
  if (radius < tuning.minimumRadiusPx || radius > tuning.maximumRadiusPx) return stroke;
  if (gap < 0 || gap > tuning.maximumSampleGapMs) return stroke;
  // Screen y grows downwards, which makes clockwise angles grow; 0 is to the right.
  const angle = (Math.atan2(down, right) * 180) / Math.PI;
  const turn = previousAngleDeg === undefined ? 0 : shortestTurn(angle - previousAngleDeg);
  // A jump over 72 degrees adds nothing, yet its angle becomes the base for the next sample.
  const counts = Math.abs(turn) <= tuning.maximumSegmentAngleDeg;
  return {
    ...stroke,
    previousAngleDeg: angle,
    accumulatedAngleDeg: clamp(accumulatedAngleDeg + (counts ? turn : 0), -mostWoundDeg, mostWoundDeg),
  };
}

/**
 * Crossing from 170 to -170 gives -340, which becomes 20 clockwise. Both angles lie within ±180,
 * so one correction is enough.
 */
const shortestTurn = (degrees: number) => (degrees > 180 ? degrees - 360 : degrees <= -180 ? degrees + 360 : degrees);

export type WindUpPhase = 'idle' | 'winding' | 'spinning' | 'wobbling' | 'settling';

export interface WindUpVisual {
  phase: WindUpPhase;
  rotationDeg: number;
  energy: number;
  ringProgress: number;
  ringOpacity: number;
  /** 0 at the top, clockwise. */
  dotAngleDeg: number;
  direction: -1 | 1;
  shadowScale: number;
  reducedMotion: boolean;
}

export const idleWindUpVisual: Readonly<WindUpVisual> = {
  phase: 'idle',
  rotationDeg: 0,
  energy: 0,
  ringProgress: 0,
  ringOpacity: 0,
  dotAngleDeg: 0,
  direction: 1,
  shadowScale: 1,
  reducedMotion: false,
};

const energyOf = (angleDeg: number) => clampShare(Math.abs(angleDeg) / mostWoundDeg);
/**
 * 0 counts as clockwise, so an unwound pet still gets a direction to spin in.
 */
const directionOf = (angleDeg: number) => (angleDeg < 0 ? -1 : 1);

export function windUpWindingVisual({ accumulatedAngleDeg }: WindUpDetection, reducedMotion: boolean): WindUpVisual {
  const energy = energyOf(accumulatedAngleDeg);
  const direction = directionOf(accumulatedAngleDeg);
  return {
    phase: 'winding',
    rotationDeg: direction * (reducedMotion ? 6 : 12) * energy,
    energy,
    ringProgress: energy,
    ringOpacity: 0.48 + 0.42 * energy,
    dotAngleDeg: accumulatedAngleDeg,
    direction,
    shadowScale: 1 - 0.12 * energy,
    reducedMotion,
  };
}

export interface WindUpSpinPlan {
  direction: -1 | 1;
  energy: number;
  spinDurationMs: number;
  wobbleDurationMs: number;
  settleDurationMs: number;
  totalRotationDeg: number;
  reducedMotion: boolean;
}

export function planWindUpSpin(accumulatedAngleDeg: number, reducedMotion: boolean): WindUpSpinPlan {
  requireFinite('wind-up accumulated angle must be finite', accumulatedAngleDeg);
  const energy = energyOf(accumulatedAngleDeg);
  const direction = directionOf(accumulatedAngleDeg);
  if (reducedMotion) {
    return {
      direction,
      energy,
      spinDurationMs: 420,
      wobbleDurationMs: 240,
      settleDurationMs: 240,
      totalRotationDeg: direction * tuning.reducedMotionRotationDeg,
      reducedMotion,
    };
  }
  // From 0.75 turns unwound to 3 fully wound; 450 degrees give 0.75 + 2.25 * 0.5 = 1.875 turns, or
  // 675 degrees.
  const turns = tuning.minimumRotationTurns + tuning.maximumAdditionalRotationTurns * energy;
  return {
    direction,
    energy,
    spinDurationMs: lerp(tuning.minimumSpinDurationMs, tuning.maximumSpinDurationMs, energy),
    wobbleDurationMs: tuning.wobbleDurationMs,
    settleDurationMs: tuning.settleDurationMs,
    totalRotationDeg: direction * 360 * turns,
    reducedMotion,
  };
}

/**
 * The order here is the order of playback, and the total length and the visuals both read it.
 */
const stepsOf = (plan: WindUpSpinPlan): [Exclude<WindUpPhase, 'idle' | 'winding'>, number][] => [
  ['spinning', plan.spinDurationMs],
  ['wobbling', plan.wobbleDurationMs],
  ['settling', plan.settleDurationMs],
];

export const windUpPlaybackDurationMs = (plan: WindUpSpinPlan): number => totalOf(stepsOf(plan));

export function windUpPlaybackVisual(plan: WindUpSpinPlan, elapsedMs: number): WindUpVisual {
  requireFinite('wind-up elapsed time must be finite', elapsedMs);
  const { direction, energy, reducedMotion, totalRotationDeg: total } = plan;
  const { step, share } = stepAt(stepsOf(plan), elapsedMs);
  // The idle values fill what a step leaves out, such as the ring's opacity of 0 after the spin.
  const visual: WindUpVisual = { ...idleWindUpVisual, phase: step, direction, energy, reducedMotion };
  // The angle slows towards the end, while ring and dot run evenly with time.
  if (step === 'spinning') {
    return {
      ...visual,
      rotationDeg: total * easeOutCubic(share),
      ringProgress: 1 - share,
      ringOpacity: 0.72 * (1 - share),
      dotAngleDeg: total * share,
      shadowScale: 0.82 + 0.04 * Math.sin(4 * Math.PI * share),
    };
  }
  if (step === 'wobbling') {
    const width = reducedMotion ? 2 : 10 + 8 * energy;
    // Two full sine waves that fade out: the offset is 0 at both ends, so the wobble joins the
    // spin and the settling without a jump.
    const rotation = total + direction * Math.sin(4 * Math.PI * share) * width * (1 - share);
    // In reduced motion the total is already ±12, so sways beyond it are cut and only those
    // towards upright show.
    const limit = reducedMotion ? tuning.reducedMotionRotationDeg : Infinity;
    return {
      ...visual,
      rotationDeg: clamp(rotation, -limit, limit),
      dotAngleDeg: total,
      shadowScale: 0.88 + 0.12 * share,
    };
  }
  // The nearest whole turn keeps the way back short: 270 goes on to 360, -675 to -720, and 12
  // returns to 0.
  const upright = Math.round(total / 360) * 360;
  return {
    ...visual,
    rotationDeg: lerp(total, upright, easeInOutCubic(share)),
    dotAngleDeg: upright,
    shadowScale: 1 - 0.06 * Math.sin(Math.PI * share),
  };
}
