/** Types of the user's reminders, as pages get them. */

import type { AppErrorPayload } from './errors.ts';
import type { Language } from './values.ts';

/** In characters as users see them: an emoji counts as one. */
export const reminderTextMaxChars = 280;

/** Fields named "...Utc" and "...At" are ISO 8601 in UTC, with milliseconds. */
export type ReminderSchedule =
  /** `sourceTimeZone` is the IANA time zone in which the reminder was set. */
  | { kind: 'one_time'; dueAtUtc: string; sourceTimeZone: string }
  /** Fires at this local time, in whatever time zone the machine is. */
  | { kind: 'daily'; localTime: string; timezoneMode: 'floating_local' };

export const reminderStatuses = ['scheduled', 'completed', 'cancelled'] as const;
export type ReminderStatus = (typeof reminderStatuses)[number];

export interface ReminderRecord {
  id: string;
  /** Null when it cannot be decrypted. */
  text: string | null;
  textUnreadable: boolean;
  schedule: ReminderSchedule;
  status: ReminderStatus;
  nextFireAtUtc: string | null;
  createdAt: string;
  updatedAt: string;
  revision: number;
}

export interface ReminderListItem extends ReminderRecord {
  /** Set while the reminder is due and waits for the user's answer: the time at which it became due. */
  pendingDeliveryAtUtc: string | null;
  pendingSnoozeAtUtc: string | null;
  /** Never shown, because it was noticed too late: the pet was off, or the machine slept. */
  wasMissed: boolean;
}

export interface ReminderStorageStatus {
  state: 'missing' | 'ready' | 'locked';
}

export interface ReminderListPage {
  items: ReminderListItem[];
  nextCursor: string | null;
  storage: ReminderStorageStatus;
}

// ------------------------------------------------------- from a sentence to a reminder

export const reminderRecurrences = ['once', 'daily'] as const;
export type ReminderRecurrence = (typeof reminderRecurrences)[number];

export interface ReminderEditableFields {
  text: string;
  recurrence: ReminderRecurrence;
  /** YYYY-MM-DD */
  date: string | null;
  /** HH:mm, 24 hours */
  time: string | null;
}

export type ReminderIssue =
  | 'missing_text'
  | 'text_out_of_range'
  | 'time_ambiguous'
  | 'time_in_past'
  | 'time_out_of_range'
  | 'invalid_date'
  | 'invalid_time';

export interface ReminderProposalFields extends ReminderEditableFields {
  locale: Language;
  issue: ReminderIssue;
  missingFields: ('text' | 'date' | 'time')[];
}

export interface ReminderProposal {
  proposalId: string;
  revision: number;
  text: string;
  schedule: ReminderSchedule;
  nextFireAtUtc: string;
  locale: Language;
  createdAt: string;
  expiresAt: string;
}

export type ReminderInterpretation =
  /** The text is ordinary chat. */
  | { kind: 'no_match' }
  | { kind: 'needs_input'; proposalId: string; revision: number; expiresAt: string; fields: ReminderProposalFields }
  | { kind: 'proposal'; proposal: ReminderProposal };

/** Allows sending a text as chat once, although it reads like a reminder. */
export interface ReminderBypassGrant {
  token: string;
  text: string;
  expiresAt: string;
}

// ------------------------------------------------------------------------ due reminders

export interface ReminderDelivery {
  occurrenceId: string;
  reminderId: string;
  reminderRevision: number;
  text: string | null;
  textUnreadable: boolean;
  schedule: ReminderSchedule;
  reminderStatus: ReminderStatus;
  scheduledForUtc: string;
  queuedAt: string;
  snoozedFromOccurrenceId: string | null;
}

/** The revision grows by one with each event. */
export interface ReminderEvent {
  revision: number;
  type: 'changed';
  change: 'created' | 'updated' | 'cancelled' | 'deleted';
  reminderId: string;
}

export interface ReminderDeliveryEvent {
  revision: number;
  /** "focus" asks the pet's page to show this occurrence first. */
  type: 'queue-changed' | 'focus';
  occurrenceId?: string;
}

// ------------------------------------------------------------------------------ answers

export type ReminderResult<Success> = ({ ok: true } & Success) | { ok: false; error: AppErrorPayload };
