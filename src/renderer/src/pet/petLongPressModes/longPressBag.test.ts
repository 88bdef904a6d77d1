/*
 * Checks the order in which modes are drawn, over many random runs, and the errors for unusable
 * input. Both tests draw through one helper that hands each returned bag to the next draw.
 */
import { expect, test } from 'vitest';
import { type LongPressModeId, longPressModeIds } from '../../../../shared/interactionPacks.ts';
import { drawLongPressMode, emptyLongPressBag } from './longPressBag.ts';

function draws(count: number, modes: readonly LongPressModeId[], random = Math.random) {
  let bag = emptyLongPressBag;
  return Array.from({ length: count }, () => {
    const drawn = drawLongPressMode(bag, modes, random);
    bag = drawn.bag;
    return drawn.mode;
  });
}

test('every mode has its turn before one comes again, and none comes twice in a row', () => {
  for (let run = 0; run < 50; run++) {
    const drawn = draws(30, longPressModeIds);
    // Six modes make a cycle, so each slice of six must hold all of them.
    for (let cycle = 0; cycle < 30; cycle += 6) expect(new Set(drawn.slice(cycle, cycle + 6)).size).toBe(6);
    // The last draw is compared with undefined, which equals no mode.
    expect(drawn.findIndex((mode, index) => mode === drawn[index + 1])).toBe(-1);
  }
  expect(draws(3, ['wind-up'])).toEqual(['wind-up', 'wind-up', 'wind-up']);
});

test('modes and random values that cannot be right are refused', () => {
  expect(() => draws(1, [])).toThrow('long-press modes must not be empty');
  expect(() => draws(1, ['toss', 'toss'])).toThrow('long-press modes must be unique');
  expect(() => draws(1, ['walk' as LongPressModeId])).toThrow('long-press mode is not registered');
  // A value of 1 would point one place past the end of the cycle.
  for (const value of [1, -0.1, Number.NaN]) {
    expect(() => draws(1, longPressModeIds, () => value)).toThrow('long-press random value must be finite in [0, 1)');
  }
});
