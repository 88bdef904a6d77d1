import type { ReminderEditableFields, ReminderInterpretation } from '../../../../shared/reminders.ts';
import { isCalendarDate, localDate, localTime } from './reminderTime.ts';

/** What stands in the fields of the card before the user changes them. */
export function reminderDraftFromInterpretation(
  interpretation: Exclude<ReminderInterpretation, { kind: 'no_match' }>,
  today: string,
): ReminderEditableFields {
  if (interpretation.kind === 'needs_input') {
    const { text, recurrence, date, time } = interpretation.fields;
    const day = date !== null && isCalendarDate(date) ? date : today;
    return { text, recurrence, date: recurrence === 'once' ? day : null, time };
  }
  const { text, schedule, nextFireAtUtc } = interpretation.proposal;
  if (schedule.kind === 'daily') return { text, recurrence: 'daily', date: null, time: schedule.localTime };
  const due = new Date(nextFireAtUtc);
  return { text, recurrence: 'once', date: localDate(due), time: localTime(due) };
}
