import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import type { ReelPicture } from '../../../../shared/reels.ts';
import { Reels } from './reels.ts';

const place = { x: 0, y: 0, width: 10, height: 10 };
/** As long as the desktop needs for a picture. */
let pictureMs: number;

let clock: ManualClock;
let reels: Reels;
/** What happened since the last look: numbers are drawings of the page. */
let seen: unknown[];
let look: string | null;
let changePage: () => void;

beforeEach(() => {
  clock = new ManualClock();
  seen = [];
  look = 'calm';
  pictureMs = 20;
  const watching = new Set<() => void>();
  changePage = () => {
    for (const changed of [...watching]) changed();
  };
  const page = {
    look: () => look,
    place: () => place,
    watch(changed: () => void) {
      watching.add(changed);
      return { own: (change: () => void) => change(), end: () => void watching.delete(changed) };
    },
  };
  const keeper = {
    record: ({ reel }: ReelPicture) => new Promise<void>((resolve) => clock.after(pictureMs, () => resolve(void reel))),
    play: (reel: number) => void seen.push(`play ${reel}`),
    stop: (reel: number) => void seen.push(`stop ${reel}`),
    forget: (reel: number) => void seen.push(`forget ${reel}`),
    ...{ keepFilm: async () => {}, showFilm: () => {}, endFilm: () => {}, forgetFilm: () => {} },
  };
  const time = {
    now: () => clock.now(),
    after: (milliseconds: number, run: () => void) => clock.after(milliseconds, run),
    nextFrame: (run: () => void) => clock.after(16, run),
  };
  reels = new Reels({ keeper, time, page });
});

const pass = async (milliseconds: number) => {
  for (let step = 0; step < milliseconds; step += 10) {
    clock.advance(10);
    await Promise.resolve();
  }
};

/** Plays a reel of two drawings, and answers what was seen of it. */
async function play(name: string, during = () => {}): Promise<unknown[]> {
  reels.play(name, { times: [100, 50, 50], show: (drawing) => seen.push(drawing) }, () => seen.push('over'));
  await pass(50);
  during();
  await pass(200);
  return seen.splice(0);
}

test('the page draws a reel once, and again only where it looks different', async () => {
  expect(await play('breath')).toEqual([0, 1, 2, 'over']);
  expect(await play('breath')).toEqual(['play 1', 'over']);
  expect(await play('blink')).toEqual([0, 1, 2, 'over']);
  look = 'with a bubble';
  expect(await play('breath')).toEqual([0, 1, 2, 'over']);
  // It moves by itself, and no picture of that would be true again.
  look = null;
  expect(await play('breath')).toEqual([0, 1, 2, 'over']);
  look = 'calm';
  expect(await play('breath')).toEqual(['play 1', 'over']);
});

test('a page that changes meanwhile is neither kept in pictures nor hidden behind them', async () => {
  expect(await play('breath', changePage)).toEqual([0, 1, 2, 'over']);
  // What was missing is there after the second time.
  expect(await play('breath')).toEqual([0, 1, 2, 'over']);
  expect(await play('breath', changePage)).toEqual(['play 1', 'stop 1', 'over']);
  // These pictures would show what comes after them.
  pictureMs = 90;
  await play('blink');
  expect(await play('blink')).toEqual([0, 1, 2, 'over']);
});

test('one reel waits for the other, and one that is over stops nothing', async () => {
  await play('breath');
  await play('blink');
  const end = reels.play('breath', { times: [100, 50, 50], show: () => {} });
  reels.play('blink', { times: [100, 50, 50], show: () => {} });
  await pass(150);
  expect(seen.splice(0)).toEqual(['play 1']);
  await pass(100);
  end();
  expect(seen).toEqual(['play 2']);
});

test('what was not shown for long makes room', async () => {
  for (let reel = 0; reel < 51; reel++) await play(`reel ${reel}`);
  expect(await play('reel 50')).toEqual(['play 51', 'over']);
  expect(await play('reel 0')).toContain(0);
});
