/** Interprets what the user typed as a reminder. Pure: clock, zone and ids are handed in. */

import {
  type ReminderEditableFields,
  type ReminderInterpretation,
  type ReminderIssue,
  type ReminderProposalFields,
  type ReminderSchedule,
  reminderTextMaxChars,
} from '../../../shared/reminders.ts';
import type { Language } from '../../../shared/values.ts';
import {
  isValidTimeZone,
  nextDailyFire,
  oneTimeScheduleAt,
  shiftLocalDate,
  toZonedParts,
} from '../../base/zonedTime.ts';
import { interpretChineseReminder, interpretEnglishReminder } from './sentences.ts';

const minuteMs = 60_000;
const reminderProposalTtlMs = 10 * minuteMs;
const reminderHorizonMs = 365 * 24 * 60 * minuteMs;

export interface ReadingMoment {
  /** Milliseconds since the epoch. */
  now: number;
  /** The IANA zone of the user's machine. */
  timeZone: string;
}

interface Context extends ReadingMoment {
  createId(): string;
  revision: number;
  createdAt?: string;
  expiresAt?: string;
}

type Understood = Exclude<ReminderInterpretation, { kind: 'no_match' }>;

export function interpretReminderText(
  text: string,
  given: ReadingMoment & { createId(): string },
): ReminderInterpretation {
  const typed = text.trim();
  if (!typed) return { kind: 'no_match' };
  checkMoment(given);
  const context = { ...given, revision: 1 };
  const wish = interpretChineseReminder(typed) ?? interpretEnglishReminder(typed);
  if (!wish) return { kind: 'no_match' };

  const { locale, words, recurrence, time, issue } = wish;
  if (wish.afterMs !== undefined) return buildRelativeReminder(context, locale, wish.afterMs, words);
  const date = typeof wish.date === 'number' ? localDateWithOffset(context, wish.date) : wish.date;
  if (issue || time === null) {
    const fields = { text: cleanReminderText(words), recurrence, date, time, locale };
    return buildNeedsInputInterpretation(context, {
      ...fields,
      issue: issue ?? (fields.text ? 'time_ambiguous' : 'missing_text'),
    });
  }
  if (date === null) return buildDailyReminder(context, locale, time, words);
  return buildOnceReminder(context, locale, date, time, words);
}

/** Interprets edited fields. The result keeps the proposal's id, creation and expiry. */
export function reinterpretReminderFields(
  fields: ReminderEditableFields & { locale: Language },
  given: ReadingMoment & { proposalId: string; revision: number; createdAt: string; expiresAt: string },
): Understood {
  checkMoment(given);
  const { proposalId, ...moment } = given;
  const context = { ...moment, createId: () => proposalId };
  const { locale, recurrence, date, time } = fields;
  const text = fields.text.trim();
  const issue = reminderTextIssue(text);
  if (issue) return buildNeedsInputInterpretation(context, { text, recurrence, date, time, locale, issue });
  if (time === null)
    return buildNeedsInputInterpretation(context, { text, recurrence, date, time, locale, issue: 'time_ambiguous' });
  if (recurrence === 'daily') return buildDailyReminder(context, locale, time, text);
  if (date === null)
    return buildNeedsInputInterpretation(context, { text, recurrence, date, time, locale, issue: 'time_ambiguous' });
  return buildOnceReminder(context, locale, date, time, text);
}

function checkMoment({ now, timeZone }: ReadingMoment): void {
  if (Number.isNaN(new Date(now).getTime())) throw new Error('Invalid current time');
  if (!isValidTimeZone(timeZone)) throw new Error(`Invalid time zone: ${timeZone}`);
}

function buildRelativeReminder(context: Context, locale: Language, afterMs: number, words: string): Understood {
  const text = cleanReminderText(words);
  const fields = { text, recurrence: 'once', locale } as const;
  if (afterMs < minuteMs || afterMs > reminderHorizonMs) {
    return buildNeedsInputInterpretation(context, { ...fields, date: null, time: null, issue: 'time_out_of_range' });
  }
  const due = context.now + afterMs;
  const { date, time } = toZonedParts(due, context.timeZone);
  const issue = reminderTextIssue(text);
  if (issue) return buildNeedsInputInterpretation(context, { ...fields, date, time, issue });
  const dueAtUtc = isoOf(due);
  return buildProposalInterpretation(
    context,
    locale,
    text,
    { kind: 'one_time', dueAtUtc, sourceTimeZone: context.timeZone },
    dueAtUtc,
  );
}

function buildOnceReminder(context: Context, locale: Language, date: string, time: string, words: string): Understood {
  const text = cleanReminderText(words);
  const because = (issue: ReminderIssue) =>
    buildNeedsInputInterpretation(context, { text, recurrence: 'once', date, time, locale, issue });
  const issue = reminderTextIssue(text);
  if (issue) return because(issue);
  if (!succeeds(() => shiftLocalDate(date, 0))) return because('invalid_date');
  const resolved = succeeds(() => oneTimeScheduleAt(date, time, context.timeZone));
  if (!resolved) return because('invalid_time');
  const ahead = resolved.resolution.instant - context.now;
  if (ahead <= 0) return because('time_in_past');
  if (ahead > reminderHorizonMs) return because('time_out_of_range');
  return buildProposalInterpretation(context, locale, text, resolved.schedule, resolved.schedule.dueAtUtc);
}

function buildDailyReminder(context: Context, locale: Language, time: string, words: string): Understood {
  const text = cleanReminderText(words);
  const because = (issue: ReminderIssue) =>
    buildNeedsInputInterpretation(context, { text, recurrence: 'daily', date: null, time, locale, issue });
  const issue = reminderTextIssue(text);
  if (issue) return because(issue);
  const next = succeeds(() => nextDailyFire(time, context.now, context.timeZone));
  if (next === undefined) return because('invalid_time');
  const schedule = { kind: 'daily', localTime: time, timezoneMode: 'floating_local' } as const;
  return buildProposalInterpretation(context, locale, text, schedule, isoOf(next));
}

function buildProposalInterpretation(
  context: Context,
  locale: Language,
  text: string,
  schedule: ReminderSchedule,
  nextFireAtUtc: string,
): Understood {
  return {
    kind: 'proposal',
    proposal: {
      proposalId: context.createId(),
      revision: context.revision,
      text,
      schedule,
      nextFireAtUtc,
      locale,
      createdAt: context.createdAt ?? isoOf(context.now),
      expiresAt: expiryOf(context),
    },
  };
}

function buildNeedsInputInterpretation(
  context: Context,
  fields: Omit<ReminderProposalFields, 'missingFields'>,
): Understood {
  return {
    kind: 'needs_input',
    proposalId: context.createId(),
    revision: context.revision,
    expiresAt: expiryOf(context),
    fields: { ...fields, missingFields: missingReminderFields(fields) },
  };
}

function missingReminderFields({ issue, text, recurrence, date, time }: Omit<ReminderProposalFields, 'missingFields'>) {
  const missing = new Set<'text' | 'date' | 'time'>();
  if (!text || issue === 'text_out_of_range') missing.add('text');
  if (issue === 'invalid_date') missing.add('date');
  if (issue === 'invalid_time' || issue === 'time_ambiguous') missing.add('time');
  if (issue === 'time_in_past' || issue === 'time_out_of_range') missing.add('date').add('time');
  if (recurrence === 'once' && date === null) missing.add('date');
  if (time === null) missing.add('time');
  return [...missing];
}

function cleanReminderText(words: string): string {
  return words.replace(/^[\s,，:：]+/, '').trim();
}

function reminderTextIssue(text: string): ReminderIssue | undefined {
  if (!text) return 'missing_text';
  return [...text].length > reminderTextMaxChars ? 'text_out_of_range' : undefined;
}

/** A date where the user is: 0 is today's. */
const localDateWithOffset = ({ now, timeZone }: ReadingMoment, days: number) =>
  shiftLocalDate(toZonedParts(now, timeZone).date, days);
const isoOf = (instant: number) => new Date(instant).toISOString();
const expiryOf = ({ expiresAt, now }: Context) => expiresAt ?? isoOf(now + reminderProposalTtlMs);

function succeeds<Answer>(resolve: () => Answer): Answer | undefined {
  try {
    return resolve();
  } catch {
    return undefined;
  }
}
