import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { filesWith } from '../../../test/harness/filesWith.ts';
import { ReminderHome, type ReminderRuntime } from '../../../test/harness/reminderHome.ts';
import type { ReminderDeliveryEvent, ReminderEvent } from '../../shared/reminders.ts';

const minute = 60_000;
const hour = 60 * minute;

let home: ReminderHome;
let runtime: ReminderRuntime;
beforeEach(async () => {
  home = new ReminderHome();
  runtime = await home.start();
});
afterEach(async () => {
  await runtime.shutdown();
  home.delete();
  expect(home.troubles).toEqual([]);
});

async function pass(milliseconds: number) {
  home.clock.advance(milliseconds);
  await runtime.delivery.notifyDataChanged();
}

async function restart() {
  await runtime.shutdown();
  runtime = await home.start();
}

async function remind(text: string) {
  const read = await runtime.service.interpret(text, 'pet');
  if (!read.ok || read.interpretation.kind !== 'proposal') throw new Error(JSON.stringify(read));
  const confirmed = await runtime.service.confirm(read.interpretation.proposal.proposalId, 'pet');
  if (!confirmed.ok) throw new Error(confirmed.error.code);
  return confirmed.reminder;
}

async function due() {
  const answer = await runtime.delivery.listDeliveries();
  return answer.ok ? answer.items : answer;
}

test('a reminder comes at its time, leads to the pet and waits for an answer, also over a restart', async () => {
  const events: (ReminderEvent | ReminderDeliveryEvent)[] = [];
  runtime.service.subscribeReminderEvents((event) => events.push(event));
  runtime.delivery.subscribeDeliveryEvents((event) => events.push(event));
  expect(existsSync(join(home.folder, 'reminders'))).toBe(false);

  const { id } = await remind('remind me in 30 minutes to water the marker-plant');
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
  const occurrenceId = `occ:${id}:1:2027-03-10T01:30:00.000Z`;
  expect(events).toEqual([
    { revision: 1, type: 'changed', change: 'created', reminderId: id },
    { revision: 2, type: 'queue-changed', occurrenceId },
    { revision: 3, type: 'focus', occurrenceId },
  ]);

  await restart();
  expect(await due()).toMatchObject([{ occurrenceId }]);
  expect(await runtime.delivery.snoozeDelivery(occurrenceId)).toEqual({ ok: true, status: 'snoozed' });
  expect(await due()).toEqual([]);
  await pass(10 * minute);
  const [again] = (await due()) as { occurrenceId: string }[];
  expect(again).toMatchObject({ snoozedFromOccurrenceId: occurrenceId, scheduledForUtc: '2027-03-10T01:40:00.000Z' });
  expect(home.notifications.shown).toHaveLength(2);
  expect(await runtime.delivery.completeDelivery(again!.occurrenceId)).toEqual({ ok: true, status: 'completed' });
  expect(await runtime.delivery.completeDelivery(again!.occurrenceId)).toEqual({
    ok: false,
    error: { code: 'REMINDER_REVISION_CONFLICT' },
  });
  expect(filesWith('marker-plant', home.folder)).toEqual([]);
  await pass(3 * hour);
  expect(await due()).toEqual([]);
});
