import { rmSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { type ProactiveMoment, proactiveCategories, proactiveMoments } from '../../../shared/proactive.ts';
import { hastyDisk, MortalDisk } from '../../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { type CompanionLine, computeProactiveContentId, type LinePack } from './linePack.ts';
import { openProactiveContentState } from './lineState.ts';
import { marketsForLocale, ProactiveContentService } from './proactiveContentService.ts';

const hour = 3_600_000;
const day = 24 * hour;
const silent = { logInfo() {}, logError() {} };

/** Six lines of every category at every moment; those about focus are questions. */
const items = proactiveMoments.flatMap((moment) =>
  proactiveCategories.flatMap((primaryCategory) =>
    [1, 2, 3, 4, 5, 6].map((number): CompanionLine => {
      const text = {
        'zh-CN': `${moment}的${primaryCategory}${number}`,
        en: `${primaryCategory} at ${moment}, ${number}`,
      };
      const kind = primaryCategory === 'focus' ? 'conversation_seed' : 'ambient_line';
      const line = { text, primaryCategory, moments: [moment], kind } satisfies Omit<CompanionLine, 'id'>;
      return { id: computeProactiveContentId(line), ...line };
    }),
  ),
);
const pack: LinePack = { packId: 'fallback-2027-01-01-000000000000', generatedAt: '2027-01-01T00:00:00Z', items };

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

function start(given: { pack?: LinePack; markets?: string[]; clock?: ManualClock; disk?: MortalDisk } = {}) {
  const clock = given.clock ?? new ManualClock(Date.UTC(2027, 2, 1, 9));
  const state = openProactiveContentState({
    userDataDirectory: folder,
    clock,
    log: silent,
    disk: given.disk ?? hastyDisk,
  });
  const calendar = { clock, getTimeZone: () => 'Etc/UTC' };
  const service = new ProactiveContentService({
    pack: given.pack ?? pack,
    state,
    calendar,
    markets: given.markets ?? [],
  });
  const say = (moment: ProactiveMoment = 'morning') => service.select(moment, 'en', 2);
  return { clock, state, service, say };
}

test('A day has two lines at most, with two hours between them and of different kinds', () => {
  const { clock, say } = start();
  for (let date = 0; date < 10; date++) {
    const first = say('morning')!;
    clock.advance(2 * hour - 1);
    expect(say('focus')).toBeUndefined();
    clock.advance(1);
    const second = say('focus')!;
    expect(second.primaryCategory).not.toBe(first.primaryCategory);
    expect([first.kind, second.kind]).not.toEqual(['conversation_seed', 'conversation_seed']);
    clock.advance(4 * hour);
    expect(say('tea')).toBeUndefined();
    clock.advance(18 * hour);
  }
});

test('Every machine says the same, also after a restart', () => {
  const first = start();
  const said = [first.say()];
  first.clock.advance(3 * hour);
  said.push(first.say('noon'));
  rmSync(folder, { recursive: true });
  const other = start();
  expect(other.say()).toEqual(said[0]);
  other.clock.advance(3 * hour);
  expect(start({ clock: other.clock }).say('noon')).toEqual(said[1]);
});

test('Two lines that were closed without a word are enough for the day, however it came about', () => {
  const { clock, service, say } = start();
  say();
  clock.advance(3 * hour);
  service.recordNeutralClosure('2027-02-28');
  service.recordNeutralClosure('2027-03-01');
  service.recordNeutralClosure('2027-03-01');
  expect(say('noon')).toBeUndefined();
  clock.advance(day);
  expect(say('noon')).toBeDefined();
});

test('A category that is often disliked rests for 30 days, and every vote can be taken back', () => {
  const { clock, state, service } = start();
  const disliked = items.filter(({ primaryCategory }) => primaryCategory === 'rest');
  const vote = (index: number, value: 'like' | 'dislike' | null) => {
    const { id, kind, ...line } = disliked[index]!;
    const said = {
      packId: pack.packId,
      source: 'builtin',
      moment: 'noon',
      language: 'en',
      text: line.text.en,
    } as const;
    return service.setFeedback({ contentId: id, kind: kind as 'ambient_line', ...line, ...said }, value);
  };
  const preference = () => state.current.categoryPreferences.rest;
  expect(vote(0, null)).toBe(false);
  for (const index of [0, 1, 2]) expect(vote(index, 'dislike')).toBe(true);
  expect(vote(2, 'dislike')).toBe(false);
  expect(preference()).toMatchObject({ dislikes: 3, cooledUntilLocalDate: '2027-03-31' });
  for (let date = 1; date < 30; date++) {
    clock.advance(day);
    service.select('morning', 'en', 2);
    expect(state.current.dailySelection?.categories).not.toContain('rest');
  }
  clock.advance(day);
  service.select('morning', 'en', 2);
  expect(preference()).toMatchObject({ dislikes: 1, cooledUntilLocalDate: null });
  for (const index of [0, 1, 2]) expect(vote(index, null)).toBe(true);
  expect(preference()?.dislikes).toBe(0);
  expect(state.current.kindPreferences.ambient_line.dislikes).toBe(0);
  expect(state.current.itemFeedback).toEqual({});

  // A cool-down that began while the clock was years ahead ends too.
  clock.jump(4000 * day);
  for (const index of [0, 1, 2]) vote(index, 'dislike');
  clock.jump(-4000 * day);
  expect(preference()?.cooledUntilLocalDate).not.toBeNull();
  service.select('morning', 'en', 2);
  expect(preference()?.cooledUntilLocalDate).toBeNull();
});

test('A date has one plan, wherever the clock goes, and a wrong clock does not end the lines', () => {
  const { clock, say } = start();
  expect(say()).toBeDefined();
  clock.advance(2 * hour);
  expect(say('focus')).toBeDefined();
  clock.jump(-day);
  expect(say('focus')).toBeUndefined();
  clock.jump(day + 4 * hour);
  expect(say('tea')).toBeUndefined();
  clock.jump(4000 * day);
  expect(say('tea')).toBeDefined();
  clock.jump(-4000 * day);
  expect(say('tea')).toBeUndefined();
  clock.advance(day);
  expect(say('tea')).toBeDefined();
});

test('A line for a holiday comes where and when there is one', () => {
  const window = {
    phase: 'day_of',
    market: 'CN',
    validFrom: '2027-03-01T08:00:00Z',
    expiresAt: '2027-03-01T10:00:00Z',
  } as const;
  const occasion = { holidayId: 'spring_day', phases: ['day_of' as const], windows: [window] };
  const festive = { ...pack, items: items.map((line) => ({ ...line, occasion })) };
  expect(start({ pack: festive, markets: marketsForLocale('en-US') }).say()).toBeUndefined();
  const { clock, say } = start({ pack: festive, markets: marketsForLocale('zh') });
  clock.advance(hour);
  expect(say()).toBeUndefined();
  clock.advance(-1);
  expect(say()).toBeDefined();
  expect(marketsForLocale('not a locale')).toEqual(['GLOBAL']);
});

test('A line that could not be remembered was not said', () => {
  const { state, say } = start({ disk: new MortalDisk(0) });
  expect(say).toThrow('killed');
  expect(state.current.recentShownIds).toEqual([]);
  expect(start().say()).toBeDefined();
});
