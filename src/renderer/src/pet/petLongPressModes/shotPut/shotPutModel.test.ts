/*
 * Pins the numbers of the shot-put model: how far a pull must go, how long a throw lasts, and what
 * is seen at chosen moments of the playback.
 */
import { expect, test } from 'vitest';
import {
  computeShotPutTiming,
  shotPutChargeVisual,
  shotPutPlaybackDurationMs,
  shotPutPlaybackVisual,
} from './shotPutModel.ts';

/**
 * No stage size is passed, so the default of 1920 by 1080 applies.
 */
const held = (horizontalOffsetPx: number, downwardOffsetPx: number, reducedMotion = false) =>
  shotPutChargeVisual({ horizontalOffsetPx, downwardOffsetPx, reducedMotion });

test('a pull down charges, a pull sideways aims, and small ones do neither', () => {
  expect(held(10, 10)).toMatchObject({ charge: 0.42, laneAngleDeg: 0 });
  expect(held(0, -300)).toMatchObject({ charge: 0.42 });
  // These are the exact ends of both ranges: 0.14 of 1920 and 0.18 of 1080. The next case shows
  // that pulling further adds nothing.
  expect(held(268.8, 194.4)).toMatchObject({ charge: 1, laneAngleDeg: 18, landingX: 0.65 });
  expect(held(-900, 900)).toMatchObject({ charge: 1, laneAngleDeg: -18, landingX: 0.35 });
  expect(held(0, 900, true)).toMatchObject({ charge: 0.42 });
  expect(held(0, 100).charge).toBeGreaterThan(0.42);
  expect(() => held(Number.NaN, 0)).toThrow('shot-put charge input must be finite');
});

test('a harder shot flies longer, further and smaller', () => {
  expect(computeShotPutTiming(0.42)).toMatchObject({ outboundDurationMs: 1200, minimumScale: 0.38, arcHeight: 0.22 });
  expect(computeShotPutTiming(1)).toMatchObject({ outboundDurationMs: 1750, outboundRotationDeg: 900 });
  // The steps after the outbound flight add up to 3430 ms for any charge, so 1200 gives 4630 and
  // 1750 gives 5180.
  expect(shotPutPlaybackDurationMs(false, 0.42)).toBe(4630);
  expect(shotPutPlaybackDurationMs(false, 1)).toBe(5180);
  expect(shotPutPlaybackDurationMs(true, 1)).toBe(900);
});

test('the ball knocks where it landed and flies home the right way round', () => {
  const at = (elapsedMs: number, returnTarget = { x: 0.5, y: 0.5 }, reducedMotion = false) =>
    shotPutPlaybackVisual({ elapsedMs, charge: 1, laneAngleDeg: 18, returnTarget, reducedMotion });
  expect(at(1750 + 120)).toMatchObject({ phase: 'far-glint', glintCoreOpacity: 1, ballOpacity: 0 });
  // Halfway through the 130 ms ray, its sine curve peaks at 1.
  expect(at(1750 + 120 + 70 + 65)).toMatchObject({ phase: 'far-glint', glintRayOpacity: 1 });
  expect(at(3000)).toMatchObject({ phase: 'far-knock', ballScale: 0.36, ballX: 0.65, returnDirection: 'left' });
  // Home lies only 0.01 from the landing at 0.65, inside the dead zone of 0.025.
  expect(at(3000, { x: 0.64, y: 0.5 }).returnDirection).toBe('front');
  expect(at(5100, { x: 1.2, y: -3 })).toMatchObject({ phase: 'settling', ballX: 0.98, returnDirection: 'right' });
  expect(at(5180).phase).toBe('idle');
  expect(at(650, undefined, true)).toMatchObject({ phase: 'far-knock', ballScale: 0.48 });
});
