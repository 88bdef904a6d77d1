/*
 * Simulates 600 days of a pet that speaks to one user, with the real content services and the
 * built-in packs. For each day it goes through the slots at which the user is there, moves the
 * clock to each and asks for a line, then for a check-in if there is none. Journeys, pack changes,
 * wrong clocks and ratings are mixed in. Each day must end without too long a silence, and at the
 * end no date may have had too many or too similar lines.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import type { ProactiveMoment, ProactiveSourceContext } from '../../shared/proactive.ts';
import { type Stamp, StateStore } from '../base/stateFile.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { resolveLocalDateTime, shiftLocalDate } from '../base/zonedTime.ts';
import { dateOf } from './base/contentState.ts';
import { drawNumber } from './base/digests.ts';
import { RoutineContentService, type RoutineSelection } from './checkIns/routineContentService.ts';
import { loadRoutineFallbackPack } from './checkIns/routinePack.ts';
import { openRoutineState } from './checkIns/routineState.ts';
import { computeProactiveContentId, loadProactiveFallbackPack } from './lines/linePack.ts';
import { openProactiveContentState } from './lines/lineState.ts';
import { ProactiveContentService } from './lines/proactiveContentService.ts';
import { slotsOfADay } from './proactiveSlots.ts';

/**
 * Gives the paths of the pack and its provenance record, in the order in which the loaders take
 * them.
 */
const builtIn = (family: string) =>
  ['', '.provenance'].map((record) =>
    join(import.meta.dirname, '../../../resources/content', family, `fallback-v1${record}.json`),
  ) as [string, string];
const { pack: linePack } = loadProactiveFallbackPack(...builtIn('quotes'));
const { pack: checkInPack } = loadRoutineFallbackPack(...builtIn('routine-reminders'));
/** The same lines with other texts and ids, like a later pack. */
const otherLines = linePack.items.map((line) => {
  // The id has to be computed again, because these must count as other lines than the built-in
  // ones.
  const rewritten = { ...line, text: { ...line.text, en: `${line.text.en} Again.` } };
  return { ...rewritten, id: computeProactiveContentId(rewritten) };
});
const otherPack = { ...linePack, packId: '2028-01-01-000000000000', items: otherLines };

/**
 * Shanghai is listed twice, so a journey leads there in two of five draws, and may also end where
 * it began.
 */
const zones = ['Asia/Shanghai', 'Asia/Shanghai', 'Europe/Berlin', 'America/Los_Angeles', 'Pacific/Kiritimati'];

/** Two services with all that they remember, but without a disk to wait for. */
function moveIn(clock: ManualClock, getTimeZone: () => string) {
  const given = { userDataDirectory: temporaryFolder(), clock, log: { logInfo() {}, logError() {} } };
  // Takes over only the freshly begun state and gives it a store whose `save` does nothing, so
  // thousands of updates never touch the file.
  const inMemory = <State extends Stamp>({ current: state }: StateStore<State>) =>
    new StateStore({ file: { save() {} }, state, clock });
  const calendar = { clock, getTimeZone };
  const lineState = inMemory(openProactiveContentState(given));
  const lines = new ProactiveContentService({ pack: linePack, state: lineState, calendar, markets: [] });
  const checkInState = inMemory(openRoutineState(given, '0'.repeat(32)));
  const checkIns = new RoutineContentService({ pack: checkInPack, state: checkInState, calendar });
  return { lines, checkIns, calendar };
}

// The last number is how many days in a row may pass without a line, and likewise without a
// check-in. Somebody there from 20:00 to 20:30 meets at most two slots a day and sleeps through
// some, hence the greater patience.
test.each([
  ['all day', '08:00', '23:00', 3],
  ['at office hours', '10:00', '17:00', 3],
  ['for an hour', '20:00', '20:30', 7],
])('The pet keeps speaking, and never too much, for years to somebody who is there %s', (_, first, last, patience) => {
  const clock = new ManualClock(Date.UTC(2027, 0, 1));
  let zone = 'Asia/Shanghai';
  const { lines, checkIns, calendar } = moveIn(clock, () => zone);
  const said = new Map<string, ProactiveSourceContext[]>();
  let previous: RoutineSelection | undefined;
  const quiet = { lines: 0, checkIns: 0 };

  // Follows the scheduler: a line goes first, with two a day at most, and a check-in only fills
  // in. `mood` runs from 0 to 7: 0 closes the line without a rating, 1 clears the rating, 2 and 3
  // like it, and from 4 on nothing is recorded. Lines whose id ends in 0 or 1 are disliked
  // whatever the mood.
  const speak = (moment: ProactiveMoment, mood: number) => {
    const line = lines.select(moment, 'en', 2);
    if (!line) {
      const checkIn = checkIns.select(moment, 'en', clock.now());
      if (!checkIn) return;
      // Two check-ins in a row must not be of the same type, even with lines or days between them.
      expect(checkIn.reminderType).not.toBe(previous?.reminderType);
      previous = checkIn;
      quiet.checkIns = 0;
      return;
    }
    quiet.lines = 0;
    const date = dateOf(clock.now(), calendar);
    said.set(date, [...(said.get(date) ?? []), line]);
    // The user always dislikes some lines, and rates the others by mood.
    if (/[01]$/.test(line.contentId)) lines.setFeedback(line, 'dislike');
    else if (mood === 0) lines.recordNeutralClosure(date);
    else if (mood < 4) lines.setFeedback(line, mood === 1 ? null : 'like');
  };

  for (let day = 0, date = '2027-01-01'; day < 600; day++, date = shiftLocalDate(date, 1)) {
    // True about once in `limit` cases. It depends only on the day and the label, so a failing run
    // can be repeated exactly.
    const chance = (limit: number, what: string) => drawNumber(limit, day, what) === 0;
    if (chance(60, 'journey')) zone = zones[drawNumber(zones.length, day)]!;
    // The other pack comes on days 299 and 599 and the built-in one on days 150 and 450, so lines
    // return after a long absence.
    if (day % 300 === 299) lines.activate(otherPack, 'remote-cache', otherPack.generatedAt);
    if (day % 300 === 150) lines.activate(linePack, 'builtin', linePack.generatedAt);
    // Raised before the slots of the day and set to 0 by speaking, so in the evening it holds the
    // number of silent days in a row.
    quiet.lines += 1;
    quiet.checkIns += 1;
    for (const { time, moment } of slotsOfADay) {
      // Zero-padded times compare correctly as strings.
      if (time < first || time > last || chance(3, `asleep ${time}`)) continue;
      // For a single slot the clock is about 20 years ahead; the next jump brings it back, so the
      // services must cope with time running backwards.
      const wrong = chance(2000, `wrong clock ${time}`) ? 20 * 365 * 86_400_000 : 0;
      clock.jump(resolveLocalDateTime(date, time, zone).instant + wrong - clock.now());
      speak(moment, drawNumber(8, day, time));
    }
    expect(quiet.lines).toBeLessThanOrEqual(patience);
    expect(quiet.checkIns).toBeLessThanOrEqual(patience);
  }

  // Holds for each local date: at most two lines, of different categories, and no more than one
  // that opens a conversation.
  for (const lines of said.values()) {
    expect(lines.length).toBeLessThanOrEqual(2);
    expect(new Set(lines.map(({ primaryCategory }) => primaryCategory)).size).toBe(lines.length);
    expect(lines.filter(({ kind }) => kind === 'conversation_seed').length).toBeLessThanOrEqual(1);
  }
});
