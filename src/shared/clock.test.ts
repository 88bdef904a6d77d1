/*
 * Drives one manual clock through two advances and a backward jump, logging each timer's name and
 * time.
 */
import { expect, test } from 'vitest';
import { ManualClock } from './clock.ts';

test('timers run in the order in which they fall due, each at its own moment', () => {
  const clock = new ManualClock(1000);
  const seen: [string, number][] = [];
  const note = (name: string) => () => seen.push([name, clock.now()]);
  clock.after(30, note('late'));
  // Runs at 1010, so the inner timer falls due at 1015, within the same advance.
  clock.after(10, () => clock.after(5, note('nested')));
  const stop = clock.every(12, note('tick'));
  clock.after(1, note('never'))();
  clock.advance(30);
  stop();
  // 1030 becomes 530, so the next timer falls due at 540.
  clock.jump(-500);
  clock.after(10, note('after the jump'));
  clock.advance(100);
  expect(seen).toEqual([
    ['tick', 1012],
    ['nested', 1015],
    ['tick', 1024],
    ['late', 1030],
    ['after the jump', 540],
  ]);
});
