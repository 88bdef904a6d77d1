import { z } from 'zod';
import {
  type ReminderBypassGrant,
  type ReminderDelivery,
  type ReminderDeliveryEvent,
  type ReminderEvent,
  type ReminderInterpretation,
  type ReminderListItem,
  type ReminderListPage,
  type ReminderResult,
  reminderRecurrences,
  reminderStatuses,
} from '../../../shared/reminders.ts';
import { uuid } from '../../../shared/schemas.ts';
import { supportedLanguages } from '../../../shared/values.ts';
import { checks, failure, longText, ok, revision, time } from './check.ts';

const reminderText = z.string().max(2048).nullable();

const schedule = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('one_time'), dueAtUtc: time, sourceTimeZone: z.string() }),
  z.strictObject({ kind: z.literal('daily'), localTime: z.string(), timezoneMode: z.literal('floating_local') }),
]);

const reminder = z.strictObject({
  id: uuid,
  text: reminderText,
  textUnreadable: z.boolean(),
  schedule,
  status: z.enum(reminderStatuses),
  nextFireAtUtc: time.nullable(),
  pendingDeliveryAtUtc: time.nullable(),
  pendingSnoozeAtUtc: time.nullable(),
  wasMissed: z.boolean(),
  createdAt: time,
  updatedAt: time,
  revision,
});

const interpretation = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('no_match') }),
  z.strictObject({
    kind: z.literal('needs_input'),
    proposalId: uuid,
    revision,
    expiresAt: time,
    fields: z.strictObject({
      text: z.string(),
      recurrence: z.enum(reminderRecurrences),
      date: z.string().nullable(),
      time: z.string().nullable(),
      locale: z.enum(supportedLanguages),
      issue: z.enum([
        'missing_text',
        'text_out_of_range',
        'time_ambiguous',
        'time_in_past',
        'time_out_of_range',
        'invalid_date',
        'invalid_time',
      ]),
      missingFields: z.array(z.enum(['text', 'date', 'time'])),
    }),
  }),
  z.strictObject({
    kind: z.literal('proposal'),
    proposal: z.strictObject({
      proposalId: uuid,
      revision,
      text: z.string(),
      schedule,
      nextFireAtUtc: time,
      locale: z.enum(supportedLanguages),
      createdAt: time,
      expiresAt: time,
    }),
  }),
]);

export const reminderInterpretationResult = checks<ReminderResult<{ interpretation: ReminderInterpretation }>>()(
  z.union([z.strictObject({ ok, interpretation }), failure]),
);

export const reminderResult = checks<ReminderResult<{ reminder: ReminderListItem }>>()(
  z.union([z.strictObject({ ok, reminder }), failure]),
);

export const reminderBypassResult = checks<ReminderResult<{ grant: ReminderBypassGrant }>>()(
  z.union([
    z.strictObject({ ok, grant: z.strictObject({ token: uuid, text: longText.min(1), expiresAt: time }) }),
    failure,
  ]),
);

export const reminderPageResult = checks<ReminderResult<{ page: ReminderListPage }>>()(
  z.union([
    z.strictObject({
      ok,
      page: z.strictObject({
        items: z.array(reminder),
        nextCursor: z.string().min(1).max(512).nullable(),
        storage: z.strictObject({ state: z.enum(['missing', 'ready', 'locked']) }),
      }),
    }),
    failure,
  ]),
);

export const reminderDeleteResult = checks<ReminderResult<{ reminderId: string }>>()(
  z.union([z.strictObject({ ok, reminderId: uuid }), failure]),
);

const occurrenceId = z.string().min(1).max(512);

export const reminderDeliveriesResult = checks<ReminderResult<{ items: ReminderDelivery[] }>>()(
  z.union([
    z.strictObject({
      ok,
      items: z.array(
        z.strictObject({
          occurrenceId,
          reminderId: uuid,
          reminderRevision: revision,
          text: reminderText,
          textUnreadable: z.boolean(),
          schedule,
          reminderStatus: z.enum(reminderStatuses),
          scheduledForUtc: time,
          queuedAt: time,
          snoozedFromOccurrenceId: occurrenceId.nullable(),
        }),
      ),
    }),
    failure,
  ]),
);

export const deliveryActionResult = <const Status extends string>(status: Status) =>
  z.union([z.strictObject({ ok, status: z.literal(status) }), failure]);

export const reminderEvent = checks<ReminderEvent>()(
  z.strictObject({
    revision,
    type: z.literal('changed'),
    change: z.enum(['created', 'updated', 'cancelled', 'deleted']),
    reminderId: uuid,
  }),
);

export const reminderDeliveryEvent = checks<ReminderDeliveryEvent>()(
  z.strictObject({
    revision,
    type: z.enum(['queue-changed', 'focus']),
    occurrenceId: occurrenceId.optional(),
  }),
);
