/*
 * Turns stored reminders into rows for the page and sorts them into upcoming and past ones. Each
 * row's state and allowed actions are worked out first, and the grouping then relies on
 * `isHistory`. Sorting compares the time strings as text, which needs them in one common format.
 */
import type { ReminderListItem, ReminderStatus } from '../../../../shared/reminders.ts';

export interface ReminderRow {
  item: ReminderListItem;
  status: ReminderStatus | 'pending' | 'snoozed' | 'missed';
  isSnoozed: boolean;
  isHistory: boolean;
  canEdit: boolean;
  canCancel: boolean;
  canDelete: boolean;
}

/** A reminder's state, and the actions that it allows. */
export function reminderRowState(item: ReminderListItem): ReminderRow {
  const { status } = item;
  // Cancelling outweighs a leftover delivery or snooze time, whereas a completed reminder with one
  // still counts as upcoming.
  const isPendingDelivery = status !== 'cancelled' && item.pendingDeliveryAtUtc !== null;
  const isSnoozed = status !== 'cancelled' && item.pendingSnoozeAtUtc !== null;
  const isHistory = !isPendingDelivery && !isSnoozed && status !== 'scheduled';
  // Unreadable reminders can be neither edited nor cancelled, but can be deleted once they are
  // history.
  const isReadable = item.text !== null;
  return {
    item,
    status: isPendingDelivery ? 'pending' : isSnoozed ? 'snoozed' : item.wasMissed ? 'missed' : status,
    isSnoozed,
    isHistory,
    canEdit: isReadable && !isPendingDelivery && status === 'scheduled',
    canCancel: isReadable && !isPendingDelivery && (status === 'scheduled' || isSnoozed),
    canDelete: isHistory,
  };
}

/**
 * The first time that is set wins, in the same order as the row's status: pending delivery before
 * snooze.
 */
const comingAt = (item: ReminderListItem): string =>
  item.pendingDeliveryAtUtc ?? item.pendingSnoozeAtUtc ?? item.nextFireAtUtc ?? item.updatedAt;
const pastAt = ({ schedule, updatedAt }: ReminderListItem): string =>
  schedule.kind === 'one_time' ? schedule.dueAtUtc : updatedAt;
const compare = (one: string, other: string): number => (one < other ? -1 : one > other ? 1 : 0);

/** Upcoming ones by time, past ones newest first. */
export function groupReminders(items: readonly ReminderListItem[]): {
  upcoming: ReminderRow[];
  history: ReminderRow[];
} {
  // Later sorts are stable, so reminders with equal times stay in order of creation.
  const rows = items.map(reminderRowState).sort((one, other) => compare(one.item.createdAt, other.item.createdAt));
  return {
    upcoming: rows
      .filter(({ isHistory }) => !isHistory)
      .sort((one, other) => compare(comingAt(one.item), comingAt(other.item))),
    history: rows
      .filter(({ isHistory }) => isHistory)
      .sort((one, other) => compare(pastAt(other.item), pastAt(one.item))),
  };
}
