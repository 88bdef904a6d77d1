/*
 * Checks the winding and its playback separately: paths of points must add up to an angle, and
 * given angles must yield fixed durations, turns and end poses.
 */
import { expect, test } from 'vitest';
import {
  addWindUpSample,
  planWindUpSpin,
  startWindUpDetection,
  windUpPlaybackDurationMs,
  windUpPlaybackVisual,
} from './windUpModel.ts';

/** Winds along points given as degrees round the middle and pixels from it, one every `gapMs`. */
function wind(way: [degrees: number, radius: number][], gapMs = 16) {
  let detection = startWindUpDetection({ x: 400, y: 300 }, 0);
  for (const [index, [degrees, radius]] of way.entries()) {
    const angle = (degrees * Math.PI) / 180;
    const point = { x: 400 + Math.cos(angle) * radius, y: 300 + Math.sin(angle) * radius };
    detection = addWindUpSample(detection, point, (index + 1) * gapMs);
  }
  return detection.accumulatedAngleDeg;
}

/**
 * The extra point only sets the first angle; the 12 that follow add 30 degrees each, a full turn.
 */
const circle = (turns: number): [number, number][] =>
  Array.from({ length: Math.abs(turns) * 12 + 1 }, (_, index) => [index * 30 * Math.sign(turns), 80]);

test('only a steady circle round the pet winds it up', () => {
  expect(wind(circle(1))).toBeCloseTo(360, 6);
  expect(wind(circle(-2))).toBeCloseTo(-720, 6);
  expect(wind(circle(4))).toBe(900);
  // Too near, too far, too slow, too far round at once.
  expect(
    wind([
      [0, 60],
      [20, 30],
      [40, 60],
      [60, 60],
    ]),
  ).toBeCloseTo(20, 6);
  // The sample at 181 px drops the last angle, so the third one starts afresh and adds nothing.
  expect(
    wind([
      [0, 60],
      [20, 181],
      [40, 60],
    ]),
  ).toBe(0);
  expect(wind(circle(1), 321)).toBe(0);
  // The jump of 90 degrees is over 72 and adds nothing, but its angle is kept, so the next 10
  // count.
  expect(
    wind([
      [0, 60],
      [90, 60],
      [100, 60],
    ]),
  ).toBeCloseTo(10, 6);
});

test('what was wound up is spun off, and the pet ends upright', () => {
  // For -450 the energy is 0.5: 1400 + 520 + 260 ms, and 1.875 turns back, which settle at the
  // nearest whole turn, -720.
  const spins: [wound: number, reduced: boolean, total: number, rotation: number, upright: number][] = [
    [0, false, 1580, 270, 360],
    [900, false, 2780, 1080, 1080],
    [-450, false, 2180, -675, -720],
    [900, true, 900, 12, 0],
    [-10, true, 900, -12, 0],
  ];
  for (const [wound, reduced, total, rotation, upright] of spins) {
    const plan = planWindUpSpin(wound, reduced);
    expect(windUpPlaybackDurationMs(plan)).toBeCloseTo(total, 6);
    expect(plan.totalRotationDeg).toBeCloseTo(rotation, 6);
    expect(windUpPlaybackVisual(plan, total)).toMatchObject({ phase: 'settling', ringOpacity: 0 });
    expect(windUpPlaybackVisual(plan, total).rotationDeg).toBeCloseTo(upright, 6);
  }
  // An eighth of the way in, the sine is 1 and the width of 18 has faded to 7/8.
  const wobble = windUpPlaybackVisual(planWindUpSpin(900, false), 2000 + 520 / 8);
  expect(wobble).toMatchObject({ phase: 'wobbling', rotationDeg: expect.closeTo(1080 + 18 * (7 / 8), 6) });
});
