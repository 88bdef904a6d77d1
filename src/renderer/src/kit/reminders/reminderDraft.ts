import type { ReminderEditableFields, ReminderInterpretation } from '../../../../shared/reminders.ts';

const two = (number: number) => String(number).padStart(2, '0');

/** YYYY-MM-DD, where the user is. */
export const localDate = (time: Date): string =>
  `${time.getFullYear()}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;

const localTime = (time: Date): string => `${two(time.getHours())}:${two(time.getMinutes())}`;

function isCalendarDate(text: string): boolean {
  const date = new Date(`${text}T00:00:00Z`);
  return /^\d{4}-\d{2}-\d{2}$/.test(text) && !Number.isNaN(date.getTime()) && date.toISOString().startsWith(text);
}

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
