import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { Emitter } from '../../shared/emitter.ts';
import type { ProactivePrompt } from '../../shared/proactive.ts';
import type { DockEdge } from '../../shared/values.ts';
import { resolveLocalDateTime, toZonedParts } from '../base/zonedTime.ts';
import { createProactiveBundle } from './proactiveBundle.ts';
import { ProactiveCompanionAdapter } from './proactiveCompanionAdapter.ts';

const contentRoot = join(import.meta.dirname, '../../../resources/content');

/** A day with the pet, from this time on. */
async function startDay(time: string, { timeZone = 'Asia/Shanghai', date = '2027-03-10', root = contentRoot } = {}) {
  const userDataDirectory = mkdtempSync(join(tmpdir(), 'proactive-'));
  onTestFinished(() => rmSync(userDataDirectory, { recursive: true }));
  const clock = new ManualClock(resolveLocalDateTime(date, time, timeZone).instant);
  const power = new Emitter<{ resume: [] }>();
  const day = {
    userDataDirectory,
    clock,
    timeZone,
    power,
    edge: 'free' as DockEdge,
    isVisible: true,
    isOccupied: false,
    wantsCheckIns: true,
    troubles: [] as string[],
    /** What the page was told, with the time at which it was. */
    heard: [] as { time: string; prompt: ProactivePrompt | null }[],
    times: () => day.heard.map(({ time }) => time),
    last: () => day.heard.at(-1)!.prompt!,
    advanceTo(next: string, on = date) {
      clock.advance(resolveLocalDateTime(on, next, day.timeZone).instant - clock.now());
    },
    /** Timers do not count the time that the machine sleeps. */
    sleepUntil(next: string, on = date) {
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
        // Timers come a little early, as real ones do.
        clock: {
          now: () => clock.now(),
          every: clock.every,
          after: (ms, run) => clock.after(ms > 1 ? ms - 1 : ms, run),
        },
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
  expect(day.times()[0]).toBe('09:00');
  expect(day.times().every((time) => /^(0[89]|1\d|2[0-3]):[03]0$/.test(time))).toBe(true);
  const lines = day.heard.filter(({ prompt }) => prompt?.origin === 'companion');
  expect(lines).toHaveLength(2);
  expect(day.heard.length).toBeGreaterThan(8);
  day.advanceTo('08:01', '2027-03-11');
  expect(day.times().at(-1)).toBe('08:00');
});
