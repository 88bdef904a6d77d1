import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import { dockPatrolTiming, PatrolTimes } from './patrolTimes.ts';

const minute = 60_000;

/** A docked pet whose laps take ten seconds each, with a log of their starts. */
function dockedPet(lap = { started: true, completed: true }) {
  const clock = new ManualClock();
  const walks: number[] = [];
  const ended: string[] = [];
  const patrol = new PatrolTimes({
    api: {
      startPetDockPatrol: () => {
        walks.push(clock.now());
        return new Promise((resolve) => clock.after(10_000, () => resolve(lap)));
      },
      cancelPetDockPatrol: async () => void ended.push('cancelled'),
    },
    time: { now: () => clock.now(), after: (time, run) => clock.after(time, run), nextFrame: () => () => {} },
    random: () => 0.5,
    timing: dockPatrolTiming,
    show: (active) => ended.push(active ? 'walks' : 'rests'),
  });
  const wait = async (milliseconds: number) => {
    for (let left = milliseconds; left > 0; left -= 1000) {
      clock.advance(1000);
      await Promise.resolve();
      await Promise.resolve();
    }
  };
  return { patrol, walks, ended, wait };
}

test('a pet at an edge walks now and then, four times an hour at most', async () => {
  const { patrol, walks, wait } = dockedPet();
  patrol.allow(true);
  await wait(130 * minute);
  const rest = 10_000 + 225_000;
  const first = [0, 1, 2, 3].map((lap) => 97_500 + lap * rest);
  expect(walks.slice(0, 4).map((time) => Math.round(time / 1000) - 1)).toEqual(
    first.map((time) => Math.round(time / 1000) - 1),
  );
  for (const [index, time] of walks.entries()) {
    const before = walks[index - 4];
    if (before !== undefined) expect(time - (before + 10_000)).toBeGreaterThanOrEqual(60 * minute);
  }
  expect(walks.length).toBeGreaterThan(8);
});

test('laps that were refused or broken off do not count', async () => {
  const { patrol, walks, wait } = dockedPet({ started: true, completed: false });
  patrol.allow(true);
  await wait(60 * minute);
  expect(walks.length).toBeGreaterThan(10);
});

test('whoever turns to the pet ends its lap and starts its rest anew', async () => {
  const { patrol, walks, ended, wait } = dockedPet();
  patrol.allow(true);
  await wait(100_000);
  patrol.restart();
  expect(ended).toEqual(['walks', 'rests', 'cancelled']);
  await wait(97_000);
  expect(walks).toHaveLength(1);
  await wait(1000);
  expect(walks).toHaveLength(2);
  patrol.allow(false);
  await wait(60 * minute);
  expect(walks).toHaveLength(2);
});
