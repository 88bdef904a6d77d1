/*
 * Geometry helpers for a pet on its stage: checking the stage, converting between pixels and
 * fractions, and keeping points within bounds. Conversions divide by the stage size, so a stage
 * should pass requireStage first.
 */
import { clamp } from '../../../../shared/curves.ts';
import type { PetStage } from '../../../../shared/petWindow.ts';
import { requireFinite } from './finite.ts';

/** In pixels of the stage, or as fractions of its size. */
export interface Point {
  x: number;
  y: number;
}

export interface Bounds {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/**
 * Throws for sizes or anchors that are not finite and for sizes of zero or less; the anchor may
 * lie outside the stage.
 */
export function requireStage(stage: PetStage, message: string): void {
  requireFinite(message, stage.width, stage.height, stage.homeAnchor.x, stage.homeAnchor.y);
  if (stage.width <= 0 || stage.height <= 0) throw new RangeError(message);
}

export const homePointOf = ({ homeAnchor, width, height }: PetStage): Point => ({
  x: homeAnchor.x * width,
  y: homeAnchor.y * height,
});

export const asFractions = ({ width, height }: PetStage, { x, y }: Point): Point => ({ x: x / width, y: y / height });

/** Where the pet may go: the stage without a margin that small stages make narrower. */
export function boundsOf({ width, height }: PetStage, horizontalInset: number, verticalInset: number): Bounds {
  // A margin of 40 stays 40 on a width of 400, but shrinks to 24 on a width of 100, leaving 24 to
  // 76.
  const left = Math.min(horizontalInset, width * 0.24);
  const top = Math.min(verticalInset, height * 0.24);
  return { left, top, right: Math.max(left, width - left), bottom: Math.max(top, height - top) };
}

export const clampInto = ({ left, top, right, bottom }: Bounds, { x, y }: Point): Point => ({
  x: clamp(x, left, right),
  y: clamp(y, top, bottom),
});

export const distanceBetween = (one: Point, other: Point): number => Math.hypot(other.x - one.x, other.y - one.y);

/**
 * The share is not limited, so values outside 0 to 1 land beyond the two points.
 */
export const between = (from: Point, to: Point, share: number): Point => ({
  x: from.x + (to.x - from.x) * share,
  y: from.y + (to.y - from.y) * share,
});
