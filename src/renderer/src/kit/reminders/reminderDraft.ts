import type { ReminderEditableFields, ReminderInterpretation } from '../../../../shared/reminders.ts';
import { isCalendarDate, localDate, localTime } from './reminderTime.ts';

/** What stands in the fields of the card before the user changes them. */
export function reminderDraftFromInterpretation(
  interpretation: Exclude<ReminderInterpretation, { kind: 'no_match' }>,
): ReminderEditableFields {
  if (interpretation.kind === 'needs_input') {
    const { text, recurrence, date, time } = interpretation.fields;
    // A day that was named and not understood is asked for, or the reminder would come on another one.
    const isDated = recurrence === 'once' && date !== null && isCalendarDate(date);
    return { text, recurrence, date: isDated ? date : null, time };
  }
  const { text, schedule, nextFireAtUtc } = interpretation.proposal;
  if (schedule.kind === 'daily') return { text, recurrence: 'daily', date: null, time: schedule.localTime };
  const due = new Date(nextFireAtUtc);
  return { text, recurrence: 'once', date: localDate(due), time: localTime(due) };
}
