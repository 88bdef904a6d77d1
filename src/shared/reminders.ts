/** What the user asked to be reminded of, as the windows see it. */

import type { AppErrorPayload } from './errors.ts';
import type { Language } from './values.ts';

/** Counted as a reader counts: an emoji is one. */
export const reminderTextMaxChars = 280;

/** Times named "...Utc" and "...At" are ISO texts in UTC with milliseconds. */
export type ReminderSchedule =
  | { kind: 'one_time'; dueAtUtc: string /** The IANA zone in which it was set. */; sourceTimeZone: string }
  /** Fires at that time of day in whatever zone the machine is. */
  | { kind: 'daily'; localTime: string; timezoneMode: 'floating_local' };

export const reminderStatuses = ['scheduled', 'completed', 'cancelled'] as const;
export type ReminderStatus = (typeof reminderStatuses)[number];

export interface ReminderRecord {
  id: string;
  /** None when it cannot be read. */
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
  /** Since when it waits for the user, if it does. */
  pendingDeliveryAtUtc: string | null;
  pendingSnoozeAtUtc: string | null;
  /** It came too late to be shown, and is over without anybody having heard of it. */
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
  /** Ordinary chat. */
  | { kind: 'no_match' }
  | { kind: 'needs_input'; proposalId: string; revision: number; expiresAt: string; fields: ReminderProposalFields }
  | { kind: 'proposal'; proposal: ReminderProposal };

/** Lets one text that reads like a reminder go out as chat, once. */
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

/** Revisions rise by one with every event. */
export interface ReminderEvent {
  revision: number;
  type: 'changed';
  change: 'created' | 'updated' | 'cancelled' | 'deleted';
  reminderId: string;
}

export interface ReminderDeliveryEvent {
  revision: number;
  /** "focus": the pet brings this occurrence to the front. */
  type: 'queue-changed' | 'focus';
  occurrenceId?: string;
}

// ------------------------------------------------------------------------------ answers

export type ReminderResult<Success> = ({ ok: true } & Success) | { ok: false; error: AppErrorPayload };
