/*
 * Checks shake detection on simulated hand paths, fed to the detector in five samples a move, and
 * the drawing of reactions, with both true randomness and fixed values.
 */
import { expect, test } from 'vitest';
import { knownShakeReactionIds } from '../../../../shared/interactionPacks.ts';
import { drawShakeReaction, emptyShakeBag } from './shakeBag.ts';
import { createShakeDetector, detectShake, shakeThresholds, tossShakeThresholds } from './shakeDetector.ts';

/** Moves from place to place, each in 80 ms and five steps, and returns the one at which a shake was noticed. */
function shake(places: { x: number; y?: number; milliseconds?: number }[], thresholds = shakeThresholds) {
  let state = createShakeDetector({ x: 0, y: 0 }, 0)!;
  let time = 0;
  for (const [index, { x, y = 0, milliseconds = 80 }] of places.entries()) {
    const from = state.latestPoint;
    for (let step = 1; step <= 5; step++) {
      time += milliseconds / 5;
      const point = { x: from.x + ((x - from.x) * step) / 5, y: from.y + ((y - from.y) * step) / 5 };
      const result = detectShake(state, point, time, thresholds)!;
      if (result.triggered) return { index, ...result.impulse };
      state = result.state;
    }
  }
  return undefined;
}

/**
 * Even places lie at width and odd ones at 0, so each move after the first is a turn.
 */
const swings = (count: number, width = 60) =>
  Array.from({ length: count }, (_, index) => ({ x: index % 2 ? 0 : width }));

test('four fast swings are a shake, six while the pet is carried', () => {
  // Four moves make only three turns. The fifth brings the fourth turn, and its second sample
  // lifts the travel to 264 px, over the 260 needed.
  expect(shake(swings(4))).toBeUndefined();
  expect(shake(swings(9))).toMatchObject({ index: 4, direction: 1 });
  expect(shake(swings(9), tossShakeThresholds)).toMatchObject({ index: 6, direction: 1 });
  expect(shake(swings(9, 200))?.intensity).toBe(1);
});

test('slow, short and upright swings start the count again', () => {
  // Three good swings, the odd one, then three more: without a restart these would be enough.
  const around = (odd: object) => [...swings(3), { x: 0, ...odd }, ...swings(3)];
  expect(shake(around({ milliseconds: 300 }))).toBeUndefined();
  expect(shake(around({ x: 30 }))).toBeUndefined();
  // Each sample goes 12 px across and 24 down, less than 0.7 of it, so no turn is counted.
  expect(shake(swings(9).map(({ x }) => ({ x, y: x * 2 })))).toBeUndefined();
  // Steps of 4.8 px stay under the 6 px that a sideways sample needs.
  expect(shake(swings(40, 24))).toBeUndefined();
});

test('samples that cannot be are left out', () => {
  expect(createShakeDetector({ x: Number.NaN, y: 0 }, 0)).toBeUndefined();
  const state = createShakeDetector({ x: 0, y: 0 }, 10)!;
  expect(detectShake(state, { x: 5, y: 0 }, 9, shakeThresholds)).toBeUndefined();
  expect(detectShake(state, { x: 5, y: Infinity }, 11, shakeThresholds)).toBeUndefined();
});

test('every reaction comes once a round, and none twice in a row', () => {
  for (let run = 0; run < 100; run++) {
    let bag = emptyShakeBag;
    const drawn = Array.from({ length: 18 }, () => {
      const draw = drawShakeReaction(bag, Math.random);
      bag = draw.bag;
      return draw.reaction;
    });
    for (const from of [0, 6, 12]) expect(new Set(drawn.slice(from, from + 6)).size).toBe(6);
    expect(drawn.findIndex((reaction, index) => reaction === drawn[index + 1])).toBe(-1);
  }
  // The leftover is no longer allowed, so a new round begins; with one reaction to choose from, a
  // repeat is unavoidable.
  expect(drawShakeReaction({ remaining: ['echo'], last: 'lost' }, () => 0, ['lost']).reaction).toBe('lost');
  for (const allowed of [[], ['echo', 'echo']] as const) {
    expect(() => drawShakeReaction(emptyShakeBag, Math.random, allowed)).toThrow('non-empty unique allowlist');
  }
  // A random value of 2 is clamped to 0.999999, and six times that rounds down to 5.
  expect(drawShakeReaction(emptyShakeBag, () => 2).reaction).toBe(knownShakeReactionIds[5]);
});
