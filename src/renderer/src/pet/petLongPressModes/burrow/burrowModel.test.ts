/*
 * Pins down the burrow model on a 1920 by 1080 stage whose home lies at (384, 972). The tests
 * follow a gesture in its order: choosing a permitted exit, pulling it after the pointer, then
 * planning and sampling the playback. The first also tries random homes and pointers, within and
 * far outside the stage.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { distanceBetween, homePointOf } from '../stage.ts';
import {
  burrowPlaybackDurationMs,
  burrowPlaybackVisual,
  constrainBurrowTarget,
  planBurrow,
  startBurrowSelection,
  stepBurrowTarget,
} from './burrowModel.ts';

const stage = { displayId: 1, width: 1920, height: 1080, homeAnchor: { x: 0.2, y: 0.9 } };

test('the exit is on the stage and never under the pet', () => {
  expect(startBurrowSelection(stage, 0).target).toEqual({ x: 864, y: 972 });
  expect(constrainBurrowTarget(stage, { x: 5000, y: -100 })).toEqual({ x: 1828, y: 86 });
  // Right and left of home are equally near: the first wins, whatever the rounding says.
  expect(constrainBurrowTarget(stage, homePointOf(stage))).toEqual({ x: 504, y: 972 });
  // No point 120 px from home fits on so small a stage, so a corner is taken. It lies 24% in from
  // each side instead of at the usual 92 and 86 px.
  expect(constrainBurrowTarget({ ...stage, width: 100, height: 80 }, { x: 0, y: 0 })).toEqual({ x: 24, y: 19.2 });

  const anchor = fc.double({ min: 0.02, max: 0.98, noNaN: true });
  const place = fc.double({ min: -3000, max: 5000, noNaN: true });
  fc.assert(
    fc.property(anchor, anchor, place, place, (homeX, homeY, x, y) => {
      const here = { ...stage, homeAnchor: { x: homeX, y: homeY } };
      const exit = constrainBurrowTarget(here, { x, y });
      expect(distanceBetween(exit, homePointOf(here))).toBeGreaterThanOrEqual(120 - 1e-5);
      // Constraining an exit again must leave it in place, or a resting exit would creep with each
      // step.
      expect(distanceBetween(constrainBurrowTarget(here, exit), exit)).toBeLessThan(1e-3);
    }),
  );
});

test('the exit follows the pointer on a spring that rests between samples', () => {
  let selection = startBurrowSelection(stage, 0);
  const first = stepBurrowTarget(selection, { x: 1400, y: 400 }, 16);
  // The spring starts at rest, so damping adds nothing to this first step, and the second call at
  // the same time moves nothing.
  expect(first.target.x).toBeCloseTo(864 + 536 * 155 * 0.016 ** 2, 6);
  expect(stepBurrowTarget(first, { x: 0, y: 0 }, 16).target).toEqual(first.target);
  for (let time = 16; time < 2000; time += 16) selection = stepBurrowTarget(selection, { x: 1400, y: 400 }, time);
  expect(distanceBetween(selection.target, { x: 1400, y: 400 })).toBeLessThan(1);
});

test('the pet looks the wrong way out of its exit, less so with reduced motion', () => {
  // An exit left of home gives direction 1, so the tilt is positive and its maximum is the peak.
  const selection = { ...startBurrowSelection(stage, 0), target: { x: 100, y: 500 } };
  for (const [reduced, total, highest, tilt] of [
    [false, 3000, 0.62, 9],
    [true, 900, 0.42, 3],
  ] as const) {
    const plan = planBurrow(selection, reduced);
    expect(burrowPlaybackDurationMs(plan)).toBe(total);
    const peeks = Array.from({ length: total }, (_, time) => burrowPlaybackVisual(plan, time)).filter(
      ({ phase }) => phase === 'target-peek',
    );
    expect(Math.max(...peeks.map((visual) => visual.characterVisibleFraction))).toBeCloseTo(highest, 3);
    expect(Math.max(...peeks.map((visual) => visual.characterRotationDeg))).toBeCloseTo(tilt, 2);
  }
});
