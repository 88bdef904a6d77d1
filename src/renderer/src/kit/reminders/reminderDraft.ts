import type { ReminderEditableFields, ReminderInterpretation, ReminderRecord } from '../../../../shared/reminders.ts';
import { isCalendarDate, localDate, localTime } from './reminderTime.ts';

/** The initial values of the card's fields. */
export function reminderDraftFromInterpretation(
  interpretation: Exclude<ReminderInterpretation, { kind: 'no_match' }>,
): ReminderEditableFields {
  if (interpretation.kind === 'needs_input') {
    const { text, recurrence, date, time } = interpretation.fields;
    // A date that could not be parsed stays empty, so that the user is asked. A default would remind on the wrong day.
    const isDated = recurrence === 'once' && date !== null && isCalendarDate(date);
    return { text, recurrence, date: isDated ? date : null, time };
  }
  return editableFields(interpretation.proposal);
}

type Scheduled = Pick<ReminderRecord, 'schedule' | 'nextFireAtUtc'> & { text: string };

/** The fields of a known reminder, with date and time in the local time zone. */
export function editableFields({ text, schedule, nextFireAtUtc }: Scheduled): ReminderEditableFields {
  if (schedule.kind === 'daily') return { text, recurrence: 'daily', date: null, time: schedule.localTime };
  const due = new Date(nextFireAtUtc ?? schedule.dueAtUtc);
  return { text, recurrence: 'once', date: localDate(due), time: localTime(due) };
}
