import type { ReminderRecord } from '../../../shared/reminders.ts';
import { StoreError } from '../../base/database.ts';

type ReminderRepositoryErrorCode =
  | 'invalid-input'
  | 'not-found'
  | 'revision-conflict'
  | 'already-exists'
  | 'integrity-failed'
  | 'storage-failed'
  | 'unsupported-schema'
  | 'closed';

export class ReminderRepositoryError extends StoreError<ReminderRepositoryErrorCode> {
  override readonly name = 'ReminderRepositoryError';

  constructor(code: ReminderRepositoryErrorCode, cause?: unknown) {
    super('提醒存储错误：', code, cause);
  }
}

/** A reminder without its text: all that planning needs. */
export type SchedulingReminder = Omit<ReminderRecord, 'text' | 'textUnreadable' | 'status' | 'nextFireAtUtc'> & {
  nextFireAtUtc: string;
};

export const occurrenceStatuses = ['pending', 'claimed', 'delivered', 'missed', 'cancelled'] as const;
export const presentationStates = ['none', 'pending', 'closed'] as const;

/** One time at which a reminder comes. */
export interface ReminderOccurrence {
  occurrenceId: string;
  reminderId: string;
  reminderRevision: number;
  scheduledForUtc: string;
  /** `claimed`: it is being delivered, and is tried again if that fails. */
  status: (typeof occurrenceStatuses)[number];
  claimedAt: string | null;
  snoozedFromOccurrenceId: string | null;
  /** Whether it waits for an answer in the pet's bubble. */
  presentationState: (typeof presentationStates)[number];
  queuedAt: string | null;
}

export const occurrenceIdFor = (reminderId: string, revision: number, scheduledForUtc: string): string =>
  `occ:${reminderId}:${revision}:${scheduledForUtc}`;

/** What a pass does with one reminder, unless somebody has changed it since the plan was made. */
export interface ReconcilePlan {
  reminder: SchedulingReminder;
  /** The due time, or null when none has come. */
  dueAtUtc: string | null;
  /** Null when the reminder is over. */
  nextFireAtUtc: string | null;
}
