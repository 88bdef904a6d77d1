/*
 * Turns rows of the store into checked records. The selects rename the columns to the field names
 * of the records, and the schemas then check one raw row piece by piece: plain fields, schedule,
 * encrypted text. A plain field or schedule that does not fit fails the whole row with
 * `integrity-failed`, while an unreadable text costs the reminder nothing but its text.
 */
import type { SQLOutputValue } from 'node:sqlite';
import { z } from 'zod';
import { type ReminderRecord, type ReminderSchedule, reminderStatuses } from '../../../shared/reminders.ts';
import { encryptedField, orUnreadable } from '../../base/fieldCipher.ts';
import { isValidTimeZone } from '../../base/zonedTime.ts';
import {
  occurrenceStatuses,
  presentationStates,
  type ReminderOccurrence,
  ReminderRepositoryError,
  type SchedulingReminder,
} from './records.ts';
import type { ReminderTextCipher } from './reminderTextCipher.ts';

/** How stored rows become records. Each select names its columns as the record does. */

export type Row = Record<string, SQLOutputValue>;

const selectPlain = `id, schedule_kind AS kind, due_at_utc AS dueAtUtc, source_time_zone AS sourceTimeZone,
    local_time AS localTime, timezone_mode AS timezoneMode, next_fire_at_utc AS nextFireAtUtc, status, revision,
    created_at AS createdAt, updated_at AS updatedAt`;

/**
 * Leaves out the encrypted columns, so planning needs no cipher.
 */
export const selectScheduling = `SELECT ${selectPlain} FROM reminders`;

export const selectReminders = `
  SELECT ${selectPlain}, text_cipher AS ciphertext, text_iv AS iv, text_tag AS tag, crypto_version AS cryptoVersion
  FROM reminders`;

/**
 * `status` carries its table's name because `reminders` has a column of that name too, and a join
 * would make it ambiguous.
 */
export const occurrenceColumns = `occurrence_id AS occurrenceId, reminder_id AS reminderId,
    reminder_revision AS reminderRevision, scheduled_for_utc AS scheduledForUtc, reminder_occurrences.status AS status,
    claimed_at AS claimedAt, snoozed_from_occurrence_id AS snoozedFromOccurrenceId,
    presentation_state AS presentationState, queued_at AS queuedAt`;

/**
 * Accepts just the form that `toISOString` writes, on which sorting and comparing as text rely.
 * `2027-03-14T07:30:00Z` is a valid date but comes back with `.000`, so it is refused. The NaN
 * test must come first, because `toISOString` throws for an invalid date.
 */
const instant = z.string().refine((text) => {
  const moment = new Date(text);
  return !Number.isNaN(moment.getTime()) && moment.toISOString() === text;
}, 'Not an instant');

/**
 * Checks new input in the repository as well as stored rows. `09:30` passes as a local time,
 * `9:30` and `24:00` do not.
 */
export const schedule: z.ZodType<ReminderSchedule> = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('one_time'),
    dueAtUtc: instant,
    sourceTimeZone: z.string().refine(isValidTimeZone, 'Unknown time zone'),
  }),
  z.object({
    kind: z.literal('daily'),
    localTime: z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/),
    timezoneMode: z.literal('floating_local'),
  }),
]);

const plainReminder = z.object({
  id: z.string(),
  nextFireAtUtc: instant.nullable(),
  status: z.enum(reminderStatuses),
  revision: z.int().min(1),
  createdAt: instant,
  updatedAt: instant,
});

/**
 * Planning needs a next time, so null is refused here although `plainReminder` allows it.
 */
const scheduledReminder = plainReminder.omit({ status: true }).extend({ nextFireAtUtc: instant });

const occurrence: z.ZodType<ReminderOccurrence> = z.object({
  occurrenceId: z.string(),
  reminderId: z.string(),
  reminderRevision: z.int().min(1),
  scheduledForUtc: instant,
  status: z.enum(occurrenceStatuses),
  claimedAt: instant.nullable(),
  snoozedFromOccurrenceId: z.string().nullable(),
  presentationState: z.enum(presentationStates),
  queuedAt: instant.nullable(),
});

export function readReminder(raw: Row, cipher: ReminderTextCipher): ReminderRecord {
  const record = readRow(plainReminder, raw);
  // The check of the encrypted fields runs inside the callback too, so that it is covered by
  // `orUnreadable` like the decryption. Null marks the text as unreadable, and the reminder still
  // has its schedule.
  const text = orUnreadable(() => cipher.decryptText(record.id, readRow(encryptedField, raw)));
  return { ...record, schedule: readRow(schedule, raw), text, textUnreadable: text === null };
}

export const readScheduling = (raw: Row): SchedulingReminder => ({
  ...readRow(scheduledReminder, raw),
  schedule: readRow(schedule, raw),
});

export const readOccurrence = (raw: Row): ReminderOccurrence => readRow(occurrence, raw);

/**
 * Zod's plain objects drop keys they do not know, which is why a full row can go through several
 * small schemas. The error keeps Zod's findings as its cause.
 */
function readRow<Schema extends z.ZodType>(schema: Schema, raw: Row): z.output<Schema> {
  const result = schema.safeParse(raw);
  if (!result.success) throw new ReminderRepositoryError('integrity-failed', result.error);
  return result.data;
}
