/*
 * Runs the whole feature, from the adapter down to the real packs and state files, against a clock
 * moved by hand. `startDay` builds a day whose fields stand for the world around the pet: zone,
 * window, edge, switch. The tests change these fields, move the clock and read from `heard` what
 * was pushed to the page and when. A null prompt in `heard` means that the page was told to take
 * the last one away. Nothing runs until `begin` has been called.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { Emitter } from '../../shared/emitter.ts';
import { routineSceneFor } from '../../shared/i18n/proactive.ts';
import type { ProactivePrompt } from '../../shared/proactive.ts';
import type { DockEdge } from '../../shared/values.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { resolveLocalDateTime, toZonedParts } from '../base/zonedTime.ts';
import { createProactiveBundle } from './proactiveBundle.ts';
import { ProactiveCompanionAdapter } from './proactiveCompanionAdapter.ts';

const minuteMs = 60_000;
const contentRoot = join(import.meta.dirname, '../../../resources/content');

/** A day with the pet, from this time on. */
async function startDay(time: string, { timeZone = 'Asia/Shanghai', date = '2027-03-10', root = contentRoot } = {}) {
  const userDataDirectory = temporaryFolder();
  // The start is a wall-clock time in the given zone, so the tests can speak of local hours
  // wherever they run.
  const clock = new ManualClock(resolveLocalDateTime(date, time, timeZone).instant);
  const power = new Emitter<{ resume: [] }>();
  const day = {
    userDataDirectory,
    clock,
    timeZone,
    power,
    /** Real timers come a little early now and then. */
    earlyMs: 1,
    edge: 'free' as DockEdge,
    isVisible: true,
    isOccupied: false,
    wantsCheckIns: true,
    troubles: [] as string[],
    /** What the page was told, with the time at which it was. */
    heard: [] as { time: string; prompt: ProactivePrompt | null }[],
    // Leaves out the nulls, so only the times at which something was said remain.
    times: () => day.heard.filter(({ prompt }) => prompt).map(({ time }) => time),
    // The type promises a prompt, but after a withdrawal this is null, which some tests check on
    // purpose.
    last: () => day.heard.at(-1)!.prompt!,
    // Runs the timers that fall due on the way. The goal is read in the zone the day has at that
    // moment, on the first date unless another is given.
    advanceTo(next: string, on = date) {
      clock.advance(resolveLocalDateTime(on, next, day.timeZone).instant - clock.now());
    },
    /** Timers do not count the time that the machine sleeps. */
    sleepUntil(next: string, on = date) {
      // `jump` moves the time without running timers; the `resume` event then lets the scheduler
      // notice the gap.
      clock.jump(resolveLocalDateTime(on, next, day.timeZone).instant - clock.now());
      power.emit('resume');
    },
  };
  const feature = new ProactiveCompanionAdapter({
    createBundle: (isHandBusy) =>
      createProactiveBundle({
        contentRoot: root,
        userDataDirectory,
        locale: 'en',
        version: '1.0.0',
        contentServer: { host: '', keys: [] },
        clock: {
          now: () => clock.now(),
          every: clock.every,
          // A wait of 60000 ms ends after 59999, so the scheduler wakes just before the half hour
          // and has to wait again. A wait of 1 ms is not shortened, or it would become 0 and the
          // clock would never get past the gap.
          after: (ms, run) => clock.after(ms > 1 ? ms - day.earlyMs : ms, run),
        },
        // Read through functions, here and below, so that a test can change `day` while the
        // feature runs.
        getTimeZone: () => day.timeZone,
        getLanguage: () => 'en',
        isOccupied: () => day.isOccupied || isHandBusy(),
        pet: {
          getPetWindow: () => ({ isVisible: () => day.isVisible }),
          currentPetWindowState: () => ({ edge: day.edge }),
          showPetInactive() {
            day.isVisible = true;
          },
        },
        checkInSwitch: {
          isProactivePromptsEnabled: () => day.wantsCheckIns,
          storeProactivePromptsEnabled(enabled) {
            day.wantsCheckIns = enabled;
          },
        },
        powerEvents: power,
        push: (prompt) => day.heard.push({ time: toZonedParts(clock.now(), day.timeZone).time, prompt }),
        log: { logInfo() {}, logError: (event) => day.troubles.push(event) },
      }),
  });
  const begin = async () => {
    // The answers are read last: before both calls the feature offers only what it answers while
    // it is off.
    await feature.setActive(true);
    await feature.setReady();
    return feature.answers!;
  };
  return { day, feature, begin };
}

test('the pet speaks at the half hours of a day, first when it was left alone for one, and two lines a day', async () => {
  const { day, begin } = await startDay('08:10');
  await begin();
  day.advanceTo('23:59');
  // At 08:30 the pet has been left alone for only 20 minutes since the start at 08:10, so 09:00 is
  // the first chance.
  expect(day.times()[0]).toBe('09:00');
  // Allows 08:00 to 23:30, on the full and half hours only.
  expect(day.times().every((time) => /^(0[89]|1\d|2[0-3]):[03]0$/.test(time))).toBe(true);
  // Check-ins have another origin and do not count towards the two lines.
  const lines = day.heard.filter(({ prompt }) => prompt?.origin === 'companion');
  expect(lines).toHaveLength(2);
  expect(day.heard.length).toBeGreaterThan(8);
  day.advanceTo('08:01', '2027-03-11');
  expect(day.times().at(-1)).toBe('08:00');
});

type Day = Awaited<ReturnType<typeof startDay>>['day'];
type Answers = Awaited<ReturnType<Awaited<ReturnType<typeof startDay>>['begin']>>;

test.each<[string, (day: Day, pet: Answers) => unknown, (day: Day, pet: Answers) => unknown]>([
  ['sits at an edge', (day) => (day.edge = 'left'), (day) => (day.edge = 'free')],
  ['has a chat or a reminder to tell', (day) => (day.isOccupied = true), (day) => (day.isOccupied = false)],
  [
    'is typed to',
    (_, pet) => pet.setUiBusy!({ dragging: false, composing: true, modal: false, docked: false }),
    (_, pet) => pet.setUiBusy!({ dragging: false, composing: false, modal: false, docked: false }),
  ],
  ['was talked with a moment ago', (_, pet) => pet.recordUserChat!(), () => {}],
])('a pet that %s does not speak first', async (_, begins, ends) => {
  const { day, begin } = await startDay('07:00');
  const pet = await begin();
  // Past 08:30, so that the next chance is 09:00 and what was said before is already counted.
  day.advanceTo('08:31');
  const said = day.heard.length;
  begins(day, pet);
  day.advanceTo('09:01');
  // Not even a null may arrive, as `heard` also holds withdrawals.
  expect(day.heard).toHaveLength(said);
  ends(day, pet);
  // The chat needs no end: begun at 08:31, it is 29 minutes old at 09:00 and still holds the pet
  // back, but 59 minutes old at 09:30.
  day.advanceTo('09:31');
  expect(day.heard).toHaveLength(said + 1);
});

test('what the page said before the pet could speak still counts', async () => {
  const { day, feature, begin } = await startDay('07:00');
  // Called before `begin`, when there is no bundle yet; the adapter keeps the flags and the bundle
  // asks for them later.
  await feature.answers?.setUiBusy?.({ dragging: true, composing: false, modal: false, docked: false });
  const pet = await begin();
  day.advanceTo('09:01');
  expect(day.heard).toEqual([]);
  await pet.setUiBusy!({ dragging: false, composing: false, modal: false, docked: false });
  day.advanceTo('09:31');
  expect(day.times()).toEqual(['09:30']);
});

test('after a sleep or with a wrong clock the pet speaks at the next half hour', async () => {
  const { day, begin } = await startDay('07:00');
  await begin();
  day.advanceTo('09:40');
  day.heard = [];
  // The sleep hides 10:00. Waking 20 minutes after it is too late to make up for it, so the pet
  // waits for 10:30.
  day.sleepUntil('10:20');
  day.advanceTo('10:31');
  expect(day.times()).toEqual(['10:30']);
  day.advanceTo('10:50');
  // Here 11:00 was missed by 10 minutes only, and the pet still speaks on waking.
  day.sleepUntil('11:10');
  expect(day.times()).toEqual(['10:30', '11:10']);
  day.advanceTo('22:10');
  day.heard = [];
  day.sleepUntil('07:50', '2027-03-11');
  // On waking the next morning, the prompt of the evening before is taken away and nothing new is
  // said before 08:00.
  expect(day.heard.map(({ prompt }) => prompt)).toEqual([null]);
  day.advanceTo('08:01', '2027-03-11');
  expect(day.times()).toEqual(['08:00']);

  // The clock goes back 400 days without a `resume`, as when someone corrects a wrong date. The
  // pet must not stay silent until the old date comes round again.
  day.clock.jump(-400 * 24 * 60 * minuteMs);
  day.heard = [];
  day.clock.advance(24 * 60 * minuteMs);
  expect(day.heard.length).toBeGreaterThan(3);
});

test('who travels is not greeted at night', async () => {
  const { day, begin } = await startDay('09:20');
  await begin();
  day.earlyMs = 0;
  day.advanceTo('10:10');
  day.heard = [];
  // In Berlin it is 3:10 now.
  day.timeZone = 'Europe/Berlin';
  // This is 08:01 in Berlin, almost five hours on. The half hours from 03:30 to 07:30 pass in
  // silence, although it is day in Shanghai.
  day.advanceTo('08:01');
  expect(day.times()).toEqual(['08:00']);
});

test('where the clock jumps from 23:00 to midnight, the last words of the day are those for the night', async () => {
  const { day, begin } = await startDay('21:50', { timeZone: 'America/Nuuk', date: '2027-03-27' });
  await begin();
  day.advanceTo('00:01', '2027-03-28');
  // 22:00 comes 10 minutes after the start, too soon to speak. After 22:30 there is no 23:00 that
  // day, so the next half hour is midnight.
  expect(day.times()).toEqual(['22:30', '00:00']);
  expect(day.last().moment).toBe('night');
});

test('a line can be liked while it holds, and only what nobody reacts to counts as unwanted', async () => {
  const { day, begin } = await startDay('07:00');
  const pet = await begin();
  // With check-ins off, what is said at 08:00 must be a line, which is the kind that takes
  // feedback here.
  day.wantsCheckIns = false;
  day.advanceTo('08:00');
  const line = day.last();
  expect(await pet.setFeedback!(line.id, 'like')).toEqual({ ok: true, changed: true, feedback: 'like' });
  expect(await pet.setFeedback!(line.id, null)).toEqual({ ok: true, changed: true, feedback: null });
  const state = () => JSON.parse(readFileSync(join(day.userDataDirectory, 'content/state.json'), 'utf8'));
  expect([await pet.dismissPrompt!(line.id), day.heard.at(-1)!.prompt]).toEqual([true, null]);
  // The like was taken back before the line was closed, so the closure counts as one without
  // feedback.
  expect(state().dailySelection.neutralClosureCount).toBe(1);
  // 08:00 plus 91 minutes is 09:31; by then the line can be neither liked nor dismissed.
  day.clock.advance(91 * minuteMs);
  expect(await pet.setFeedback!(line.id, 'like')).toEqual({ ok: false, changed: false, feedback: null });
  expect(await pet.dismissPrompt!(line.id)).toBe(false);
  day.advanceTo('10:00');
  await pet.setFeedback!(day.last().id, 'like');
  expect(await pet.dismissPrompt!(day.last().id)).toBe(true);
  // The second line was liked when it was closed, so the count stays at 1.
  expect(state().dailySelection.neutralClosureCount).toBe(1);
});

test('a check-in brings a hidden pet back, can be answered for ninety minutes, and goes when it is switched off', async () => {
  const { day, feature, begin } = await startDay('07:00');
  const pet = await begin();
  day.isVisible = false;
  day.advanceTo('08:00');
  const first = day.last();
  expect([day.isVisible, first.origin]).toEqual([true, 'routine-reminder']);
  expect(pet.peekPrompt!(first.id)).toEqual(first);
  // Keeps a later prompt from taking the place of the first, so that only its age can end it.
  day.isOccupied = true;
  day.clock.advance(90 * minuteMs);
  // The end is exclusive: at exactly 90 minutes, 09:30, the prompt is already gone.
  expect(pet.peekPrompt!(first.id)).toBeNull();

  day.isOccupied = false;
  day.isVisible = false;
  day.advanceTo('10:00');
  const second = day.last();
  // A chat that names the prompt answers it and does not take it away.
  pet.recordUserChat!(second.id);
  expect(pet.peekPrompt!(second.id)).toEqual(second);
  await pet.setRoutineRemindersEnabled!(false);
  expect([day.heard.at(-1)!.prompt, pet.peekPrompt!(second.id), day.wantsCheckIns]).toEqual([null, null, false]);
  // Lines do not go by the check-in switch, but unlike check-ins they do not bring back a hidden
  // pet, so the rest of the day is silent.
  day.isVisible = false;
  const said = day.heard.length;
  day.advanceTo('23:59');
  expect(day.heard).toHaveLength(said);

  await pet.setRoutineRemindersEnabled!(true);
  day.advanceTo('10:00', '2027-03-11');
  expect(day.last()).not.toBeNull();
  // Switching the feature off also takes away the prompt still on show.
  await feature.setActive(false);
  expect(day.last()).toBeNull();
});

test('without its packs the pet still checks in, and what it cannot write down costs no other family', async () => {
  // No pack can be loaded from this root, so tap replies give null, while check-ins fall back on
  // the fixed scenes.
  const { day, begin } = await startDay('07:00', { root: '/nowhere' });
  const pet = await begin();
  expect(await pet.nextTapReply!('en')).toBeNull();
  day.advanceTo('08:00');
  expect(day.last()).toMatchObject({
    packId: 'legacy-static-emergency',
    moment: 'morning',
    reminderType: 'short_rest',
  });
  expect(routineSceneFor('morning', 'en').messages).toContain(day.last().text);

  const full = await startDay('07:00');
  // A folder stands where the temporary file for the state of the lines would be written, so
  // saving that state fails. The other families keep their own state and go on.
  mkdirSync(join(full.day.userDataDirectory, 'content/state.json.tmp'), { recursive: true });
  const other = await full.begin();
  expect(await other.nextTapReply!('en')).toMatchObject({ text: expect.any(String) });
  full.day.advanceTo('08:00');
  expect(full.day.last().origin).toBe('routine-reminder');
  // The failed line was logged, and the check-in was said all the same.
  expect(full.day.troubles).toContain('proactivePrompt.lineFailed');
});
