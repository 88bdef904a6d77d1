/*
 * Turns pointer samples into a body angle by mixing a fading sine swing with a direct lean against
 * the movement. Each step reads the previous state and returns a new one, so the caller must pass
 * the last result back with a later time. Only sideways speed drives the swing; the vertical
 * position is checked and carried along.
 */
import { clamp } from '../../../../../shared/curves.ts';
import { requireEachFinite } from '../finite.ts';
import type { Point } from '../stage.ts';

/** How the pet swings while it hangs from the pointer: it lags behind each move, and swings on when the hand stops. */

export const tossSwingTuning = {
  maximumBodyAngleDeg: 26,
  productMaximumBodyAngleDeg: 84,
  velocityToAngle: 0.09,
  angularResponseMs: 95,
  maximumAngularSpeedDegPerSecond: 125,
  reversalBoostDeg: 18,
  reversalMinimumSpeed: 120,
  energyDecayMs: 1800,
  swingPeriodMs: 1800,
  oscillatorWeight: 0.9,
  directInputWeight: 0.25,
  maximumStepMs: 50,
} as const;

type Direction = -1 | 0 | 1;

export interface TossSwingState {
  elapsedMs: number;
  /** On the screen; the pet hangs from it. */
  pointer: Point;
  bodyAngleDeg: number;
  swingAmplitudeDeg: number;
  swingPhaseRad: number;
  /** The side to which the swing began. */
  swingPolarity: Direction;
  inputDirection: Direction;
}

export function initialTossSwing(elapsedMs: number, pointer: Point): TossSwingState {
  requireEachFinite({ elapsedMs, 'pointer.x': pointer.x, 'pointer.y': pointer.y });
  return {
    elapsedMs,
    pointer: { x: pointer.x, y: pointer.y },
    bodyAngleDeg: 0,
    swingAmplitudeDeg: 0,
    swingPhaseRad: 0,
    swingPolarity: 0,
    inputDirection: 0,
  };
}

export function stepTossSwing(
  state: TossSwingState,
  elapsedMs: number,
  pointer: Point,
  maximumBodyAngleDeg: number = tossSwingTuning.maximumBodyAngleDeg,
): TossSwingState {
  requireEachFinite({ elapsedMs, 'pointer.x': pointer.x, 'pointer.y': pointer.y, maximumBodyAngleDeg });
  if (elapsedMs <= state.elapsedMs) throw new RangeError('elapsedMs must increase');
  if (maximumBodyAngleDeg <= 0 || maximumBodyAngleDeg > 90) {
    throw new RangeError('maximumBodyAngleDeg must be within (0, 90]');
  }
  const tuning = tossSwingTuning;
  const limit = maximumBodyAngleDeg;
  const step = elapsedMs - state.elapsedMs;

  const velocity = ((pointer.x - state.pointer.x) / step) * 1000;
  const speed = Math.abs(velocity);
  // Points against the movement: a hand going right gives -1. Below 1 px/s it counts as still.
  const direction: Direction = speed < 1 ? 0 : velocity > 0 ? -1 : 1;
  const lean = clamp(speed * tuning.velocityToAngle, 0, limit);
  // inputDirection outlasts a pause, so turning back after a stop still counts as a reversal.
  const isReversal = direction * state.inputDirection === -1 && speed >= tuning.reversalMinimumSpeed;
  const decayed = state.swingAmplitudeDeg * Math.exp(-step / tuning.energyDecayMs);
  // With 20 degrees left, a 50 ms step decays to about 19.5; a reversal adds 18, and the default
  // limit cuts 37.5 to 26.
  const amplitude = clamp(Math.max(lean, decayed + (isReversal ? tuning.reversalBoostDeg : 0)), 0, limit);
  // Kept from the first movement on, since flipping it in mid-swing would throw the target to the
  // other side.
  const polarity = state.swingPolarity || direction;
  const phase =
    state.swingAmplitudeDeg > 0
      ? (state.swingPhaseRad + (step / tuning.swingPeriodMs) * 2 * Math.PI) % (2 * Math.PI)
      : 0;

  const swing = Math.sin(phase) * amplitude * polarity * tuning.oscillatorWeight;
  const target = clamp(swing + direction * lean * tuning.directInputWeight, -limit, limit);
  // A 50 ms step closes about 41% of the gap to the target, and a longer one no more than that.
  const response = 1 - Math.exp(-Math.min(step, tuning.maximumStepMs) / tuning.angularResponseMs);
  const farthestTurn = (tuning.maximumAngularSpeedDegPerSecond * step) / 1000;
  const turn = clamp((target - state.bodyAngleDeg) * response, -farthestTurn, farthestTurn);
  return {
    elapsedMs,
    pointer: { x: pointer.x, y: pointer.y },
    bodyAngleDeg: clamp(state.bodyAngleDeg + turn, -limit, limit),
    swingAmplitudeDeg: amplitude,
    swingPhaseRad: phase,
    swingPolarity: polarity,
    inputDirection: direction || state.inputDirection,
  };
}
