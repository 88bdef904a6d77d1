/*
 * Runs the reminder service and its delivery together against a test home with its own folder,
 * clock, notifications, keyring and power events. Each test starts a fresh home and runtime, makes
 * reminders, moves the clock by hand and then compares what is due, shown and reported. `home`
 * outlives a restart while `runtime` is replaced, so stored reminders can be checked across runs.
 * Work in the background must be awaited after the clock moves, through `pass` or `settle`.
 * Troubles collected in `home` have to be emptied by the test that expects them.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { filesWith } from '../../../test/harness/filesWith.ts';
import { holdDatabase, ReminderHome, type ReminderRuntime, remind } from '../../../test/harness/reminderHome.ts';
import type { ReminderDeliveryEvent, ReminderEvent } from '../../shared/reminders.ts';

const minute = 60_000;
const hour = 60 * minute;

let home: ReminderHome;
let runtime: ReminderRuntime;
beforeEach(async () => {
  home = new ReminderHome();
  runtime = await home.start();
});
// Shutdown comes first, so that trouble reported while closing still counts. The folder is deleted
// before the check, so a failing check leaves nothing behind. A test that provokes troubles takes
// them out with `splice(0)`, or it fails here.
afterEach(async () => {
  await runtime.shutdown();
  home.delete();
  expect(home.troubles).toEqual([]);
});

/**
 * Moves the clock and waits for a pass that was asked for directly, so the result does not depend
 * on a timer having fired. Tests about the timers themselves use `settle` instead.
 */
async function pass(milliseconds: number) {
  home.clock.advance(milliseconds);
  await runtime.delivery.notifyDataChanged();
}

/** Lets the timers do their work, and nothing else. */
async function settle() {
  // One turn is not enough: a pass gives up its turn between planning and storing, and again after
  // each delivery.
  for (let turn = 0; turn < 30; turn++) await nextTurn();
}

/**
 * Reassigns `runtime`, so later helpers and the final shutdown use the new one.
 */
async function restart() {
  await runtime.shutdown();
  runtime = await home.start();
}

async function due() {
  const answer = await runtime.delivery.listDeliveries();
  // A refused answer throws, so that a failure cannot pass for an empty list.
  if (!answer.ok) throw new Error(answer.error.code);
  return answer.items;
}

test('a reminder comes at its time, leads to the pet and waits for an answer, also over a restart', async () => {
  const events: (ReminderEvent | ReminderDeliveryEvent)[] = [];
  runtime.service.subscribeReminderEvents((event) => events.push(event));
  runtime.delivery.subscribeDeliveryEvents((event) => events.push(event));
  expect(existsSync(join(home.folder, 'reminders'))).toBe(false);

  const { id } = await remind(runtime, 'remind me in 30 minutes to water the marker-plant');
  await pass(29 * minute);
  expect([await due(), home.notifications.shown]).toEqual([[], []]);
  await pass(minute);
  expect(await due()).toMatchObject([{ reminderId: id, text: 'water the marker-plant', reminderStatus: 'completed' }]);
  const [notification] = home.notifications.shown;
  expect(notification).toMatchObject({
    title: 'Momo has a reminder',
    body: 'You have a personal reminder. Open Vantrel Pal to view it.',
  });
  notification?.emit('click');
  expect(home.petCalls).toBe(1);
  // Built from the reminder's id, its revision 1 and the due time. The clock starts at 01:00 UTC,
  // so 30 minutes lead to 01:30.
  const occurrenceId = `occ:${id}:1:2027-03-10T01:30:00.000Z`;
  // The two subscriptions share one count of revisions, which is why the numbers run on from 1 to
  // 3 across both kinds of event.
  expect(events).toEqual([
    { revision: 1, type: 'changed', change: 'created', reminderId: id },
    { revision: 2, type: 'queue-changed', occurrenceId },
    { revision: 3, type: 'focus', occurrenceId },
  ]);

  await restart();
  expect(await due()).toMatchObject([{ occurrenceId }]);
  expect(await runtime.delivery.snoozeDelivery(occurrenceId)).toEqual({ ok: true, status: 'snoozed' });
  expect(await due()).toEqual([]);
  // The snooze is counted from the answer at 01:30, which gives 01:40 for the new occurrence.
  await pass(10 * minute);
  const [again] = await due();
  expect(again).toMatchObject({ snoozedFromOccurrenceId: occurrenceId, scheduledForUtc: '2027-03-10T01:40:00.000Z' });
  expect(home.notifications.shown).toHaveLength(2);
  expect(await runtime.delivery.completeDelivery(again!.occurrenceId)).toEqual({ ok: true, status: 'completed' });
  expect(await runtime.delivery.completeDelivery(again!.occurrenceId)).toEqual({
    ok: false,
    error: { code: 'REMINDER_REVISION_CONFLICT' },
  });
  // The word from the reminder must not be readable in any stored file.
  expect(filesWith('marker-plant', home.folder)).toEqual([]);
  await pass(3 * hour);
  expect(await due()).toEqual([]);
});

test('what the system shows to everybody says what it is about only if the user wants that', async () => {
  await remind(runtime, 'remind me in 1 minute to call the doctor');
  home.showsWords = true;
  await pass(minute);
  expect(home.notifications.shown.map(({ body }) => body)).toEqual(['call the doctor']);
  expect(home.petShows).toBe(0);
});

test('where no notification can be shown, the pet itself comes', async () => {
  await remind(runtime, 'remind me in 1 minute to call the doctor');
  await remind(runtime, 'remind me in 2 minutes to call the nurse');
  await pass(minute);
  home.notifications.shown[0]?.emit('failed', 'no server');
  expect([home.petShows, home.troubles.splice(0).length]).toEqual([1, 1]);
  // Unlike a failed notification, an unsupported one is no trouble: nothing is spliced after this,
  // so the check after the test would catch a report.
  home.notifications.supported = false;
  await pass(minute);
  expect(home.petShows).toBe(2);
});

test('reminders of a keyring that was locked at the start come once it is open, and who was not told reads so', async () => {
  await remind(runtime, 'remind me in 10 minutes to stretch');
  await remind(runtime, 'remind me in 3 hours to drink');
  home.secrets.available = false;
  await restart();
  expect(home.troubles.splice(0).map(([event]) => event)).toEqual(['reminders.storageLocked']);
  const list = async () => {
    const answer = await runtime.service.listReminders();
    return answer.ok ? answer.page.items.map(({ text, wasMissed }) => [text, wasMissed]) : [[answer.error.code]];
  };
  home.clock.advance(150 * minute);
  await settle();
  expect(await list()).toEqual([['REMINDER_STORAGE_LOCKED']]);

  home.secrets.available = true;
  // This makes 165 minutes since the start. "stretch" was due at 10 and is 155 minutes late,
  // beyond the limit of 120, so it is missed. "drink" is due at 180, after the next step.
  home.clock.advance(15 * minute);
  await settle();
  expect(await due()).toEqual([]);
  home.clock.advance(15 * minute);
  await settle();
  expect(await due()).toMatchObject([{ text: 'drink' }]);
  // Both were made in the same moment, so neither comes first.
  expect(new Set([await list()].flat())).toEqual(
    new Set([
      ['stretch', true],
      ['drink', false],
    ]),
  );

  // The clock stands still in both rounds, so only the wake-up itself can bring back "drink",
  // which is still unanswered.
  for (const wakeUp of [
    () => home.power.emit('unlock-screen'),
    () => remind(runtime, 'remind me in 1 minute to eat'),
  ]) {
    home.secrets.available = false;
    await restart();
    expect(home.troubles.splice(0).map(([event]) => event)).toEqual(['reminders.storageLocked']);
    home.secrets.available = true;
    await wakeUp();
    await settle();
    expect(await due()).toMatchObject([{ text: 'drink' }]);
  }
});

test('while the database is held, what was stored counts as stored, and what is due comes a minute after', async () => {
  await remind(runtime, 'remind me in 5 minutes to stretch');
  await remind(runtime, 'remind me in 30 minutes to drink');
  await pass(5 * minute);
  const { occurrenceId } = (await due())[0]!;
  const events: ReminderDeliveryEvent[] = [];
  runtime.delivery.subscribeDeliveryEvents((event) => events.push(event));

  let release = holdDatabase(1);
  expect(await runtime.delivery.snoozeDelivery(occurrenceId)).toEqual({ ok: true, status: 'snoozed' });
  release();
  expect(events).toMatchObject([{ type: 'queue-changed', occurrenceId }]);
  // Lets the retry succeed. Only the first retry after a success comes within a minute; without
  // this step the second failure would wait 15 minutes for the next one.
  home.clock.advance(minute);
  await settle();

  release = holdDatabase();
  home.clock.advance(25 * minute);
  await settle();
  release();
  expect(await due()).toEqual([]);
  // "stretch" was snoozed from minute 5 to 15 and "drink" is due at 30. The failed pass at 31
  // claimed neither, so the retry at 32 delivers both, the earlier first.
  home.clock.advance(minute);
  await settle();
  expect(await due()).toMatchObject([{ text: 'stretch' }, { text: 'drink' }]);
  expect(home.troubles.splice(0).map(([event, , details]) => [event, details])).toEqual([
    ['reminders.deliveryFailed', { scope: 'scheduler:data-change' }],
    ['reminders.deliveryFailed', { scope: 'scheduler:timer' }],
  ]);
});

test('a text that asks for a reminder goes out as chat only when its user says so, once', async () => {
  const { service } = runtime;
  const text = 'remind me in 5 minutes to stretch';
  const propose = async () => {
    const read = await service.interpret(text, 'pet');
    if (!read.ok || read.interpretation.kind !== 'proposal') throw new Error('no proposal');
    return read.interpretation.proposal;
  };
  expect([service.authorizeChatSend('hello', 'pet'), service.authorizeChatSend(text, 'pet')]).toEqual([true, false]);
  const allow = async () => {
    const granted = await service.grantBypass((await propose()).proposalId, 'pet');
    return granted.ok ? granted.grant.token : '';
  };
  const token = await allow();
  expect([1, 2].map(() => service.authorizeChatSend(text, 'pet', token))).toEqual([true, false]);
  // Each refusal gets a fresh token, so it comes from the other window or text and not from a
  // spent token.
  expect(service.authorizeChatSend(text, 'chat', await allow())).toBe(false);
  expect(service.authorizeChatSend('another text', 'pet', await allow())).toBe(false);

  const { proposalId, expiresAt } = await propose();
  const fields = { text: 'run', recurrence: 'daily', date: null, time: '07:00' } as const;
  expect(await service.confirm(proposalId, 'chat')).toMatchObject({ error: { code: 'REMINDER_INVALID_REQUEST' } });
  expect(await service.updateProposal({ proposalId, expectedRevision: 2, fields }, 'pet')).toMatchObject({
    error: { code: 'REMINDER_REVISION_CONFLICT' },
  });
  // The refused attempts above used nothing up. An edit raises the revision but keeps `expiresAt`,
  // so editing does not prolong a proposal.
  expect(await service.updateProposal({ proposalId, expectedRevision: 1, fields }, 'pet')).toMatchObject({
    interpretation: { proposal: { proposalId, revision: 2, expiresAt, text: 'run' } },
  });
  // Both calls start before either is awaited, and just one may create a reminder. The local time
  // is eight hours ahead of UTC: at 09:00 today's 07:00 is over, and tomorrow's is 23:00 UTC
  // today.
  expect(await Promise.all([service.confirm(proposalId, 'pet'), service.confirm(proposalId, 'pet')])).toMatchObject([
    { reminder: { text: 'run', nextFireAtUtc: '2027-03-10T23:00:00.000Z' } },
    { error: { code: 'REMINDER_INVALID_REQUEST' } },
  ]);
  const late = await propose();
  home.clock.advance(10 * minute);
  expect(await service.confirm(late.proposalId, 'pet')).toMatchObject({ error: { code: 'REMINDER_PROPOSAL_EXPIRED' } });
});
