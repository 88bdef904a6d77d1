/*
 * Measures how long the event loop is held up when a machine wakes and 200 reminders are due at
 * once. Each run fills a fresh home with a thousand reminders, starts the runtime, moves its clock
 * past the night and then times one turn of the event loop after another until the delivery is
 * over. The result is the median of five such nights.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { ReminderStorage } from '../../src/main/reminders/store/reminderStorage.ts';
import { ReminderHome } from '../../test/harness/reminderHome.ts';
import type { FeatureFigure } from '../figure.ts';
import { fastFolder } from '../longHistory.ts';
import { percentile } from '../repeat.ts';

const minute = 60_000;
const reminders = 1_000;
const due = 200;

/** Creates a thousand reminders, of which 200 fall due during the next night. */
async function fill(): Promise<ReminderHome> {
  const home = new ReminderHome();
  // The store is filled in another folder and copied to the home afterwards, so the many single
  // writes happen in the fast one.
  const fast = mkdtempSync(join(fastFolder, 'reminder-night-'));
  const fail = (error: unknown) => {
    throw error;
  };
  const storage = await ReminderStorage.initialize({
    directory: fast,
    secrets: home.secrets,
    now: () => home.clock.now(),
    ...{ onDamage: fail, onUnlocked: () => {}, onLocked: fail, onLateFailure: fail },
  });
  const repository = await storage.ensureRepository();
  const now = home.clock.now();
  // Index 0 fires after 400 minutes and index 199 after 439. The others lie between 500 and 1399
  // minutes, index 200 at 700 and index 900 at 500, so none of them is due after 480.
  for (let index = 0; index < reminders; index++) {
    // 400 to 480 minutes ahead, and the machine sleeps for 480.
    const fire = new Date(now + (index < due ? 400 + (index % 80) : 500 + (index % 900)) * minute);
    // The local time is cut from a UTC string, which fits the next firing only in a home whose
    // time zone is UTC. The caller sets that before the runtime starts.
    repository.createReminder({
      id: `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`,
      text: `Water the plants on the balcony ${index}`,
      schedule: { kind: 'daily', localTime: fire.toISOString().slice(11, 16), timezoneMode: 'floating_local' },
      nextFireAtUtc: fire.toISOString(),
      createdAt: new Date(now).toISOString(),
    });
  }
  // The storage is shut down before its files are copied.
  storage.shutdown();
  cpSync(fast, join(home.folder, 'reminders'), { recursive: true });
  rmSync(fast, { recursive: true });
  return home;
}

/** Longest time for which the event loop is blocked after the machine has woken up. */
async function longestHold(home: ReminderHome): Promise<number> {
  const runtime = await home.start();
  // The jump comes after the start, so the runtime meets the due reminders as after a sleep and
  // not while starting.
  home.clock.jump(480 * minute);
  let longest = 0;
  const passed = runtime.delivery.notifyDataChanged().then(() => 'passed');
  for (let isOver = false; !isOver; ) {
    const before = performance.now();
    // Without a result, the race ends with the next turn of the event loop, so each pass lasts as
    // long as whatever held that turn up. Once the delivery is over, its promise comes first and
    // ends the loop.
    isOver = (await Promise.race([passed, nextTurn()])) === 'passed';
    longest = Math.max(longest, performance.now() - before);
  }
  await runtime.shutdown();
  // A night that delivers too few or too many reminders fails instead of giving a misleading time.
  if (home.notifications.shown.length !== due) throw new Error(`${home.notifications.shown.length} reminders came`);
  return longest;
}

export const reminderNight: FeatureFigure = {
  name: 'Reminders of a night',
  unit: 'ms',
  goal: { value: 100 },
  async measure() {
    const times: number[] = [];
    for (let run = 0; run < 5; run++) {
      // Reminders that have been delivered are no longer due, so a home serves for one run. It is
      // deleted even if that run fails.
      const home = await fill();
      home.timeZone = 'UTC';
      times.push(await longestHold(home).finally(() => home.delete()));
    }
    return percentile(times, 0.5);
  },
};
