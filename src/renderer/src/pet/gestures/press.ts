import type { ScreenPoint } from '../../../../shared/petWindow.ts';

/** Tells a tap, a drag and a long press apart, from the pointer's samples alone. */

export const longPressDelayMs = 3000;
const dragSlopPx = 8;
const dragDistancePx = 28;
const dragFlickSpeedPxPerSecond = 420;

export type PressPhase = 'pressing' | 'normal-drag' | 'lifted';

export interface PressState {
  phase: PressPhase;
  pointerId: number;
  startedAtMs: number;
  latestAtMs: number;
  /** On the screen. */
  start: ScreenPoint;
  latest: ScreenPoint;
}

const isUsable = ({ x, y }: ScreenPoint, atMs: number) => [x, y, atMs].every(Number.isFinite);

export function createPressState(pointerId: number, point: ScreenPoint, atMs: number): PressState | undefined {
  if (!Number.isInteger(pointerId) || pointerId < 0 || !isUsable(point, atMs)) return undefined;
  return { phase: 'pressing', pointerId, startedAtMs: atMs, latestAtMs: atMs, start: point, latest: point };
}

/**
 * Undefined for an invalid sample. While a long press can lift the pet, a drag takes a flick or a longer way, since
 * the hand trembles while it waits.
 */
export function stepPress(
  press: PressState,
  point: ScreenPoint,
  atMs: number,
  liftEnabled: boolean,
): PressState | undefined {
  if (!isUsable(point, atMs) || atMs < press.latestAtMs) return undefined;
  const next = { ...press, latest: point, latestAtMs: atMs };
  if (press.phase !== 'pressing') return next;
  const travel = distance(press.start, point);
  const passed = atMs - press.latestAtMs;
  const speed = passed > 0 ? (distance(press.latest, point) / passed) * 1000 : 0;
  const isFlick = !liftEnabled || speed >= dragFlickSpeedPxPerSecond;
  const isDrag = travel >= dragDistancePx || (travel >= dragSlopPx && isFlick);
  return isDrag ? { ...next, phase: 'normal-drag' } : next;
}

const distance = (from: ScreenPoint, to: ScreenPoint) => Math.hypot(to.x - from.x, to.y - from.y);

export function applyLongPressTime(press: PressState, atMs: number): PressState {
  const isLong = atMs - press.startedAtMs >= longPressDelayMs;
  return press.phase === 'pressing' && isLong ? { ...press, phase: 'lifted' } : press;
}

export type GestureEndReason = 'pointer-up' | 'pointer-cancel' | 'lost-capture' | 'blur' | 'hidden' | 'invalid';
export type PressOutcome = 'tap' | 'normal-drag' | 'lifted' | 'cancelled';

export function pressOutcome(press: PressState, reason: GestureEndReason): PressOutcome {
  if (reason !== 'pointer-up') return 'cancelled';
  return press.phase === 'pressing' ? 'tap' : press.phase;
}
