/*
 * Tests the reminders' store through the running application, with a real database file in a
 * temporary home. The usual course is to make reminders, shut the runtime down, change or break
 * what lies on the disk, and start again on the same home. `home` and `runtime` are shared by the
 * tests and the helpers, so a test that starts anew must assign `runtime`, or the helpers and the
 * cleanup would use the old one. The clock stands still until a test moves it.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ReminderHome, type ReminderRuntime, remind } from '../../../../test/harness/reminderHome.ts';
import { MortalDisk } from '../../base/mortalDisk.fixture.ts';

/**
 * In milliseconds, as the clock of the home counts.
 */
const minute = 60_000;

let home: ReminderHome;
let runtime: ReminderRuntime;
beforeEach(async () => {
  home = new ReminderHome();
  runtime = await home.start();
});
afterEach(async () => {
  // Comes before the files are deleted, since the runtime may have the database open. Some tests
  // have shut it down themselves, so a second call must do no harm.
  await runtime.shutdown();
  home.delete();
});

const path = () => join(home.folder, 'reminders/reminders.sqlite3');
/**
 * Each trouble is a list that starts with the name of its event.
 */
const eventsOf = (troubles: ReminderHome['troubles']) => troubles.map(([event]) => event);

/** Changes the closed database behind the back of the application. */
async function tamper(sql: string) {
  // The application must let go of the file first. The caller has to start a new runtime
  // afterwards.
  await runtime.shutdown();
  const database = new DatabaseSync(path());
  database.exec(sql);
  database.close();
}

/**
 * Throws the error code of a refused request, so that the tests can go straight to the page.
 */
async function list(request: { limit?: number; cursor?: string } = {}) {
  const answer = await runtime.service.listReminders(request);
  if (!answer.ok) throw new Error(answer.error.code);
  return answer.page;
}

/**
 * Undoes the last migration step. The index goes first, because SQLite does not drop a column that
 * an index uses. The lower `user_version` makes the next start run the step again.
 */
const secondVersion = `
  DROP INDEX reminder_occurrences_presentation_idx;
  ALTER TABLE reminder_occurrences DROP COLUMN presentation_state;
  ALTER TABLE reminder_occurrences DROP COLUMN queued_at;
  ALTER TABLE reminder_occurrences DROP COLUMN presentation_closed_at;
  PRAGMA user_version = 2;`;
/** In which an occurrence could be snoozed twice. */
const firstVersion = `${secondVersion}
  DROP INDEX reminder_occurrences_snooze_source_idx;
  INSERT INTO reminder_occurrences SELECT 'occ:' || id || ':1:' || at, id, 1, at, 'pending', NULL, NULL, occurrence_id
    FROM reminders JOIN reminder_occurrences ON reminder_id = id,
      (SELECT '2027-03-10T01:20:00.000Z' AS at UNION SELECT '2027-03-10T01:21:00.000Z');
  PRAGMA user_version = 1;`;

// The clock starts at 01:00 UTC. The one-time reminder comes at 01:10, and the first version adds
// two pending occurrences snoozed from it, at 01:20 and 01:21. The migration lets the later one
// keep its origin, yet both must still come, hence `once` twice. In the second version nothing was
// snoozed, so `daily` comes alone.
test.each([
  ['first', firstVersion, ['once', 'once']],
  ['second', secondVersion, []],
])('a store of the %s version opens with all that it holds', async (_, sql, snoozed) => {
  const { id } = await remind(runtime, 'remind me in 10 minutes to once');
  const daily = await runtime.service.createReminder({
    ...{ text: 'daily', recurrence: 'daily', date: null, time: '09:30', locale: 'en' },
  });
  home.clock.advance(10 * minute);
  await runtime.delivery.notifyDataChanged();
  await tamper(sql);
  runtime = await home.start();
  // The daily reminder was made later but is listed first, because it is still scheduled and the
  // other is over.
  expect((await list()).items).toMatchObject([{ ...(daily.ok && daily.reminder) }, { id, text: 'once' }]);
  // From 01:10 to 01:30, which is 09:30 in the home's time zone and so the time of the daily
  // reminder.
  home.clock.advance(20 * minute);
  await runtime.delivery.notifyDataChanged();
  const due = await runtime.delivery.listDeliveries();
  expect(due.ok && due.items.map(({ text }) => text)).toEqual([...snoozed, 'daily']);
  expect(home.troubles).toEqual([]);
});

test('a store of a newer version stays as it is, and shut', async () => {
  await remind(runtime, 'remind me in 10 minutes to stretch');
  // One more than the highest version that the migration knows.
  await tamper('PRAGMA user_version = 4');
  const before = readFileSync(path());
  runtime = await home.start();
  expect(await runtime.service.listReminders()).toEqual({ ok: false, error: { code: 'REMINDER_STORAGE_LOCKED' } });
  // Creating must fail as well: a locked store is not replaced by a new one.
  await expect(remind(runtime, 'remind me in 5 minutes to drink')).rejects.toThrow('REMINDER_STORAGE_LOCKED');
  // The file is compared after the shutdown, so that writes made while closing would show up too.
  await runtime.shutdown();
  expect(readFileSync(path()).equals(before)).toBe(true);
});

test('one damaged reminder hides and silences no other', async () => {
  const damaged = await remind(runtime, 'remind me in 1 minute to a');
  await remind(runtime, 'remind me in 2 minutes to b');
  await remind(runtime, 'remind me in 3 minutes to c');
  // Two kinds of damage. The unknown time zone makes the whole first reminder unreadable. The
  // zeroed tag spoils just the text of the third, which is due at 01:03.
  await tamper(`UPDATE reminders SET source_time_zone = 'Mars/Olympus' WHERE id = '${damaged.id}';
    UPDATE reminders SET text_tag = zeroblob(16) WHERE due_at_utc LIKE '%01:03%'`);
  runtime = await home.start();
  // The page covers two stored rows, the damaged one and `b`, and so shows one item. The cursor
  // must go on after both rows.
  const first = await list({ limit: 2 });
  expect(first.items.map(({ text }) => text)).toEqual(['b']);
  const second = await list({ limit: 2, cursor: first.nextCursor! });
  expect([second.items, second.nextCursor]).toMatchObject([[{ text: null, textUnreadable: true }], null]);
  home.clock.advance(5 * minute);
  await runtime.delivery.notifyDataChanged();
  // `b` and the reminder without a readable text still come; the one with the broken schedule
  // cannot be planned.
  expect(home.notifications.shown).toHaveLength(2);
  // Listing and planning both meet the damaged row, but it is reported once. An unreadable text is
  // no trouble of this kind.
  expect(home.troubles.map(([event, , details]) => [event, details])).toEqual([
    ['reminders.damaged', { id: damaged.id }],
  ]);
});

test('a first reminder that fails half-way leaves nothing behind that keeps the next one away', async () => {
  // The creation fails for want of encryption here, before the disk plays a part.
  home.secrets.available = false;
  await expect(remind(runtime, 'remind me in 5 minutes to a')).rejects.toThrow('REMINDER_ENCRYPTION_UNAVAILABLE');
  home.secrets.available = true;
  await runtime.shutdown();

  // Each round starts from an empty home and gives the disk a higher number, so that the creation
  // breaks off at another point. The loop ends with the first round that the disk survives.
  let kills = 0;
  for (let isKilled = true; isKilled; kills++) {
    home.delete();
    const disk = new MortalDisk(kills);
    runtime = await home.start({ disk });
    // Either outcome is fine here; what counts is the state that is left on the disk.
    await remind(runtime, 'remind me in 5 minutes to a').catch(() => {});
    isKilled = disk.isDead;
    await runtime.shutdown();
    // Starts on the remains with an ordinary disk, as after a crash.
    runtime = await home.start();
    await remind(runtime, 'remind me in 5 minutes to b');
    // Asks for `b` among the items and not alone, because `a` may have been stored before the disk
    // died.
    expect(
      (await list()).items.map(({ text }) => text),
      `killed at ${disk.steps.at(-1)}`,
    ).toContain('b');
    await runtime.shutdown();
  }
  // Keeps the loop from passing without testing much. The count includes the last, surviving
  // round, so the disk has died at least ten times.
  expect(kills).toBeGreaterThan(10);
  expect(eventsOf(home.troubles)).not.toContain('reminders.storageLocked');
});

test('who never made a reminder is asked for no password, and a failed creation takes its files back', async () => {
  const asked: string[] = [];
  // Notes the name of each property that is read from the secret storage, so even a look at it
  // would show.
  const secrets = new Proxy(home.secrets, {
    get: (target, name) => {
      asked.push(String(name));
      const value = Reflect.get(target, name);
      // Bound to the real object, so that its methods do not run with the proxy as `this` and add
      // their own reads to the list.
      return typeof value === 'function' ? value.bind(target) : value;
    },
  });
  await runtime.shutdown();
  const disk = new MortalDisk();
  runtime = await home.start({ secrets, disk });
  // The list is awaited before `asked` is put into the array, so it covers the start and the
  // listing.
  expect([await list(), asked]).toEqual([{ items: [], nextCursor: null, storage: { state: 'missing' } }, []]);
  expect(existsSync(join(home.folder, 'reminders'))).toBe(false);

  const { exec } = DatabaseSync.prototype;
  // Makes `exec` fail for each database in the process, so the creation breaks after it has begun.
  // The original must be back before the last creation below.
  DatabaseSync.prototype.exec = () => {
    throw new Error('disk I/O error');
  };
  await expect(remind(runtime, 'remind me in 5 minutes to a')).rejects.toThrow('REMINDER_STORAGE_LOCKED');
  DatabaseSync.prototype.exec = exec;
  // The folder itself stays, without files, and the next creation must cope with that.
  expect(readdirSync(join(home.folder, 'reminders'))).toEqual([]);
  await remind(runtime, 'remind me in 5 minutes to a');
});

test('after the clock was set back, reminders can be edited for a nearer time, and cancelled', async () => {
  const { id } = await remind(runtime, 'remind me in 90 minutes to a');
  // From 10 March back to 8 February, so the reminder now seems to have been created in the
  // future. The new time, 9 February, lies before that creation too, and the table would refuse
  // the row if the old stamps were kept.
  home.clock.jump(-30 * 24 * 60 * minute);
  const change = { recurrence: 'once', date: '2027-02-09', time: '12:00', text: 'b' } as const;
  const edited = await runtime.service.updateReminder({ id, expectedRevision: 1, ...change });
  // 12:00 in the home's time zone, eight hours ahead of UTC, is 04:00 UTC.
  expect(edited).toMatchObject({ reminder: { text: 'b', nextFireAtUtc: '2027-02-09T04:00:00.000Z', revision: 2 } });
  // The edit has raised the revision to 2, so 1 is out of date.
  expect(await runtime.service.cancelReminder({ id, expectedRevision: 1 })).toMatchObject({
    error: { code: 'REMINDER_REVISION_CONFLICT' },
  });
  expect(await runtime.service.cancelReminder({ id, expectedRevision: 2 })).toMatchObject({ ok: true });
  // The cancellation made it revision 3 and left nothing open, which is what deleting requires.
  expect(await runtime.service.deleteReminder({ id, expectedRevision: 3 })).toEqual({ ok: true, reminderId: id });
  expect((await list()).items).toEqual([]);
});
