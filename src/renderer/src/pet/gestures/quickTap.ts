import type { ScreenPoint } from '../../../../shared/petWindow.ts';

/** A short tap; a press right after it at the same place lifts the pet much sooner. */

const quickTapMaxMs = 500;
export const quickRepressWindowMs = 450;
const quickRepressRadiusPx = 24;
export const quickRepressLongPressMs = 500;

export interface QuickTap {
  releasedAtMs: number;
  point: ScreenPoint;
}

export const isQuickTap = (pressedAtMs: number, releasedAtMs: number): boolean =>
  releasedAtMs - pressedAtMs <= quickTapMaxMs;

export const isQuickRepress = (tap: QuickTap, point: ScreenPoint, atMs: number): boolean =>
  atMs - tap.releasedAtMs <= quickRepressWindowMs &&
  Math.hypot(point.x - tap.point.x, point.y - tap.point.y) <= quickRepressRadiusPx;
