/*
 * Checks the bubble's model with plain numbers for time and place, so no timers or page are
 * needed. The tests follow the model's own order: samples make a wind, the wind makes a plan, and
 * the plan is read at chosen times.
 */
import { expect, test } from 'vitest';
import { homePointOf, type Point } from '../stage.ts';
import {
  addBubbleWindSample,
  bubbleDriftPlaybackDurationMs,
  bubbleDriftPlaybackVisual,
  planBubbleDrift,
  startBubbleSteering,
} from './bubbleDriftModel.ts';

const stage = { displayId: 1, width: 1920, height: 1080, homeAnchor: { x: 0.5, y: 0.5 } };

/**
 * Sets the wind directly, so a plan can be tested without building the wind from samples.
 */
const planned = (wind: Point, homeAnchor = stage.homeAnchor, reducedMotion = false) =>
  planBubbleDrift({ ...startBubbleSteering({ ...stage, homeAnchor }, 0), wind }, reducedMotion);

test('moving the pointer raises a wind that stays when it rests', () => {
  // The pointer moves at 500 pixels a second. Each 16 ms step closes 0.42 * 0.25 of the gap, so 40
  // steps reach about 494.
  let steering = startBubbleSteering(stage, 0, { x: 100, y: 100 });
  for (let time = 16; time <= 640; time += 16) {
    steering = addBubbleWindSample(steering, { x: 100 + time / 2, y: 100 }, time);
  }
  expect(steering.wind.x).toBeGreaterThan(450);
  expect(steering.wind.x).toBeLessThanOrEqual(500);
  // 320 ms hold 20 steps of 16 ms, and both ends count.
  expect(steering.samples.length).toBeLessThanOrEqual(21);
  // An event from the past counts as happening now.
  expect(addBubbleWindSample(steering, { x: 420, y: 100 }, 3).sampledAtMs).toBe(640);
  // The jump is cut to the strongest wind before smoothing takes its share.
  const storm = addBubbleWindSample(startBubbleSteering(stage, 0), { x: 1e6, y: -1e6 }, 16);
  expect(storm.wind).toEqual({ x: 920 * 0.42 * 0.25, y: -620 * 0.42 * 0.25 });
});

test('the bubble drifts with the wind, or a little by itself, and bounces softly off the edge', () => {
  for (const wind of [
    { x: 0, y: 0 },
    { x: 50, y: 0 },
  ]) {
    // Both winds are below 95 pixels a second, so they give the same calm drift.
    expect(planned(wind)).toMatchObject({ end: { x: 960 + 176, y: 540 - 96 }, timing: { driftMs: 1500 } });
  }
  // 40 / 920 is below 0.06, so nothing moves sideways.
  expect(planned({ x: 40, y: -200 }).end.x).toBe(960);
  expect(planned({ x: 920, y: 620 }).timing.driftMs).toBe(3200);

  // The right bound is 1920 - 112 = 1808, 300 pixels from the start, and the full travel is 560.
  const right = planned({ x: 920, y: 0 }, { x: 1508 / 1920, y: 0.5 });
  expect(right.bounceAt).toBeCloseTo(300 / 560, 9);
  expect(right.impact?.x).toBeCloseTo(1808, 6);
  expect(right.end.x).toBeCloseTo(1808 - 0.42 * 260, 6);
  const up = planned({ x: 0, y: -620 }, { x: 0.5, y: 0.2 });
  expect(up.end.y).toBeGreaterThan(up.impact!.y);
});

test('the bubble squashes where it bounces, bursts, and the pet is home at the end', () => {
  const plan = planned({ x: 920, y: 0 }, { x: 1508 / 1920, y: 0.5 });
  const bounce = plan.timing.sealMs + plan.timing.driftMs * plan.bounceAt!;
  expect(bubbleDriftPlaybackVisual(plan, bounce)).toMatchObject({ phase: 'soft-bounce', bubbleScaleX: 1.06 });
  // 0.034 after the bounce, nearness is 1 - 0.034 / 0.06, about 0.43, just under the 0.45 of a
  // soft bounce.
  expect(bubbleDriftPlaybackVisual(plan, bounce + 0.034 * plan.timing.driftMs)).toMatchObject({
    phase: 'drifting',
    bounced: true,
  });
  const home = homePointOf(plan.stage);
  const end = bubbleDriftPlaybackVisual(plan, bubbleDriftPlaybackDurationMs(plan));
  expect(end).toMatchObject({ phase: 'settling', bubbleOpacity: 0, lightPointsOpacity: 0 });
  expect(end.characterAnchor).toEqual({ x: home.x / 1920, y: home.y / 1080 });
  expect(bubbleDriftPlaybackDurationMs(planned({ x: 920, y: 620 }, undefined, true))).toBe(860);
});
