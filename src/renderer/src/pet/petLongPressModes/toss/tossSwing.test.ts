/*
 * Pins how the swing responds to carrying, resting and sudden turns, and which input it refuses.
 * Each step starts from a given state, so single steps can be checked against exact formulas.
 */
import { expect, test } from 'vitest';
import { initialTossSwing, stepTossSwing, type TossSwingState } from './tossSwing.ts';

const still = initialTossSwing(0, { x: 0, y: 0 });

/** The next state after moving at a speed for a while. */
const moved = (state: TossSwingState, pixelsPerSecond: number, milliseconds: number, limit?: number) =>
  stepTossSwing(
    state,
    state.elapsedMs + milliseconds,
    { x: state.pointer.x + (pixelsPerSecond * milliseconds) / 1000, y: 0 },
    limit,
  );

test('the body leans back from the way it is carried, no faster than it can turn', () => {
  const carried = moved(still, 500, 16);
  expect(carried).toMatchObject({ inputDirection: -1, swingPolarity: -1, swingAmplitudeDeg: 26 });
  // The body heads for -6.5 degrees with a time constant of 95 ms, so after 16 ms it has turned
  // only about 1 degree.
  expect(carried.bodyAngleDeg).toBeCloseTo(-6.5 * (1 - Math.exp(-16 / 95)), 6);
  expect(moved(still, 500, 16, 84).swingAmplitudeDeg).toBe(45);

  let state = still;
  for (let step = 0; step < 200; step++) {
    // The hand changes direction every ten steps, at a speed high enough to press against the
    // turning limit of 2 degrees per 16 ms step.
    const next = moved(state, 4000 * (step % 20 < 10 ? 1 : -1), 16, 84);
    expect(Math.abs(next.bodyAngleDeg - state.bodyAngleDeg)).toBeLessThanOrEqual(2.0001);
    state = next;
  }
});

test('a swing dies away at rest, and a fast turn of the hand feeds it', () => {
  const swinging = { ...still, swingAmplitudeDeg: 20, inputDirection: -1, swingPolarity: -1 } as const;
  // After one time constant of 1800 ms, 20 degrees have shrunk to about 7.4.
  expect(moved(swinging, 0, 1800).swingAmplitudeDeg).toBeCloseTo(20 / Math.E, 6);
  const decayed = 20 * Math.exp(-16 / 1800);
  // Reversing at 150 px per second adds 18 degrees to the decayed swing; at 100 it adds none.
  expect(moved(swinging, -150, 16, 84).swingAmplitudeDeg).toBeCloseTo(decayed + 18, 6);
  expect(moved(swinging, -100, 16, 84).swingAmplitudeDeg).toBeCloseTo(decayed, 6);
});

test('time that does not pass and limits out of range are refused', () => {
  expect(() => stepTossSwing(still, 0, { x: 0, y: 0 })).toThrow('elapsedMs must increase');
  expect(() => stepTossSwing(still, 1, { x: Number.NaN, y: 0 })).toThrow('pointer.x must be finite');
  // Both values lie just outside the range: 0 is excluded, while 90 itself would be allowed.
  for (const limit of [0, 91]) {
    expect(() => moved(still, 0, 1, limit)).toThrow('maximumBodyAngleDeg must be within (0, 90]');
  }
});
