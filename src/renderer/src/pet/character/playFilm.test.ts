import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import { playFilm } from './playFilm.ts';

test('each drawing stands for its time, a late one is left out, and the last one stays', () => {
  const clock = new ManualClock();
  let late = 0;
  const time = {
    now: () => clock.now(),
    after: (milliseconds: number, run: () => void) => clock.after(milliseconds + late, run),
    nextFrame: (run: () => void) => clock.after(16, run),
  };
  const seen: [drawing: number, at: number][] = [];
  playFilm([100, 20, 20, 300, 60], (drawing) => seen.push([drawing, clock.now()]), time);
  clock.advance(50);
  late = 30;
  clock.advance(1000);
  expect(seen).toEqual([
    [0, 0],
    [1, 100],
    [3, 150],
    [4, 470],
  ]);

  const end = playFilm([100, 100], (drawing) => seen.push([drawing, clock.now()]), time);
  end();
  clock.advance(1000);
  expect(seen).toHaveLength(5);
});
