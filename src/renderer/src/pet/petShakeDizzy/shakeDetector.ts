/*
 * Follows pointer samples and reports a shake once enough fast turns and enough travel fall within
 * the detection window. Each call takes the former state and returns the next; sideways samples
 * build up segments, and a slow or short segment clears the turns counted so far. A trigger resets
 * nothing, so the caller decides when to begin with a new detector.
 */
import { clampShare } from '../../../../shared/curves.ts';
import type { ScreenPoint } from '../../../../shared/petWindow.ts';
import type { ShakeImpulse } from './shakeState.ts';

/** Recognises a shake: several fast swings from side to side, one right after the other. */

export const shakeThresholds = {
  detectionWindowMs: 900,
  minimumHorizontalDeltaPx: 6,
  minimumSegmentTravelPx: 34,
  minimumSegmentSpeedPxPerSecond: 520,
  maximumSegmentDurationMs: 280,
  requiredReversals: 4,
  minimumTotalTravelPx: 260,
};

/**
 * Plain numbers, not literals, so other sets such as the one below fit.
 */
export type ShakeThresholds = typeof shakeThresholds;

/** Higher for a carried pet, which swings anyway. */
export const tossShakeThresholds: ShakeThresholds = {
  ...shakeThresholds,
  requiredReversals: 6,
  minimumTotalTravelPx: 380,
};

/** A segment is the way from one turn of the hand to the next. */
export interface ShakeDetectorState {
  latestPoint: ScreenPoint;
  latestAtMs: number;
  direction: -1 | 0 | 1;
  segmentStartedAtMs: number;
  segmentTravelPx: number;
  reversalTimesMs: readonly number[];
  travelSamples: readonly { atMs: number; distance: number }[];
}

const isUsable = ({ x, y }: ScreenPoint, atMs: number) => [x, y, atMs].every(Number.isFinite);

export function createShakeDetector(point: ScreenPoint, atMs: number): ShakeDetectorState | undefined {
  if (!isUsable(point, atMs)) return undefined;
  return {
    latestPoint: point,
    latestAtMs: atMs,
    direction: 0,
    segmentStartedAtMs: atMs,
    segmentTravelPx: 0,
    reversalTimesMs: [],
    travelSamples: [],
  };
}

/** Undefined for an invalid sample. */
export function detectShake(
  state: ShakeDetectorState,
  point: ScreenPoint,
  atMs: number,
  thresholds: ShakeThresholds,
): { state: ShakeDetectorState; triggered: boolean; impulse?: ShakeImpulse } | undefined {
  if (!isUsable(point, atMs) || atMs < state.latestAtMs) return undefined;
  const windowStart = atMs - thresholds.detectionWindowMs;
  const across = point.x - state.latestPoint.x;
  const down = point.y - state.latestPoint.y;
  const distance = Math.hypot(across, down);

  // Counts travel in every direction, so upright movement adds to the distance though not to the
  // turns.
  const travelSamples = [...state.travelSamples, { atMs, distance }].filter(
    (sample) => sample.distance > 0 && sample.atMs >= windowStart,
  );
  const recent = state.reversalTimesMs.filter((time) => time >= windowStart);
  // Moving 10 px across passes with 14 px down (9.8) but not with 15 (10.5).
  const isSideways =
    Math.abs(across) >= thresholds.minimumHorizontalDeltaPx && Math.abs(across) >= 0.7 * Math.abs(down);
  // The swing is spread last so that it can override the turns; a sample that is not sideways
  // leaves the segment as it was.
  const next: ShakeDetectorState = {
    ...state,
    latestPoint: point,
    latestAtMs: atMs,
    travelSamples,
    reversalTimesMs: recent,
    ...(isSideways && swing(state, across, recent, atMs, thresholds)),
  };

  const excess = travelSamples.reduce((sum, sample) => sum + sample.distance, 0) - thresholds.minimumTotalTravelPx;
  if (next.reversalTimesMs.length < thresholds.requiredReversals || excess < 0)
    return { state: next, triggered: false };
  // 390 px of travel against 260 gives 0.5, and 520 or more gives 1.
  const intensity = clampShare(excess / thresholds.minimumTotalTravelPx);
  return { state: next, triggered: true, impulse: { direction: next.direction || 1, intensity } };
}

function swing(
  { direction, latestAtMs, segmentStartedAtMs, segmentTravelPx }: ShakeDetectorState,
  across: number,
  reversalTimesMs: readonly number[],
  atMs: number,
  thresholds: ShakeThresholds,
): Partial<ShakeDetectorState> {
  const travel = Math.abs(across);
  const way = across > 0 ? 1 : -1;
  if (way === direction) return { segmentTravelPx: segmentTravelPx + travel };
  // The movement up to this sample already belongs to the new segment, which therefore began at
  // the previous sample.
  const segment = { direction: way, segmentStartedAtMs: latestAtMs, segmentTravelPx: travel } as const;
  if (direction === 0) return segment;
  // Samples may share a time, and a duration of 0 would break the division below.
  const duration = Math.max(1, latestAtMs - segmentStartedAtMs);
  // A swing of 60 px in 80 ms is 750 px/s and counts.
  const wasFast =
    segmentTravelPx >= thresholds.minimumSegmentTravelPx &&
    duration <= thresholds.maximumSegmentDurationMs &&
    (segmentTravelPx / duration) * 1000 >= thresholds.minimumSegmentSpeedPxPerSecond;
  return { ...segment, reversalTimesMs: wasFast ? [...reversalTimesMs, atMs] : [] };
}
