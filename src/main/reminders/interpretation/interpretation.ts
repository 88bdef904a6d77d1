/** What the user typed, read as a wish to be reminded. Pure: clock, zone and ids are handed in. */

import type {
  ReminderEditableFields,
  ReminderInterpretation,
  ReminderIssue,
  ReminderProposalFields,
  ReminderSchedule,
} from '../../../shared/reminders.ts';
import type { Language } from '../../../shared/values.ts';
import {
  isValidTimeZone,
  nextDailyFire,
  oneTimeScheduleAt,
  shiftLocalDate,
  toZonedParts,
} from '../../base/zonedTime.ts';

const minuteMs = 60_000;
const hourMs = 60 * minuteMs;
const proposalLifetimeMs = 10 * minuteMs;
const horizonMs = 365 * 24 * hourMs;
const longestText = 280;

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
  const chinese = /^(\d+)\s*(分钟|小时)后\s*提醒我(.*)$/.exec(typed);
  if (chinese) {
    const [, amount, unit, words = ''] = chinese;
    return buildRelative(context, 'zh', Number(amount) * (unit === '小时' ? hourMs : minuteMs), words);
  }
  const english = /^remind\s+me\s+in\s+(\d+)\s+(minute|hour)s?\s+to\b(.*)$/i.exec(typed);
  if (english) {
    const [, amount, unit = '', words = ''] = english;
    return buildRelative(context, 'en', Number(amount) * (unit.toLowerCase() === 'hour' ? hourMs : minuteMs), words);
  }
  return { kind: 'no_match' };
}

/** Reads what the user has edited; the answer keeps its place in the proposal's life. */
export function reinterpretReminderFields(
  fields: ReminderEditableFields & { locale: Language },
  given: ReadingMoment & { proposalId: string; revision: number; createdAt: string; expiresAt: string },
): Understood {
  checkMoment(given);
  const { proposalId, ...moment } = given;
  const context = { ...moment, createId: () => proposalId };
  const { locale, recurrence, date, time } = fields;
  const text = fields.text.trim();
  const issue = textIssue(text);
  if (issue) return needsInput(context, { text, recurrence, date, time, locale, issue });
  if (time === null) return needsInput(context, { text, recurrence, date, time, locale, issue: 'time_ambiguous' });
  if (recurrence === 'daily') return buildDaily(context, locale, time, text);
  if (date === null) return needsInput(context, { text, recurrence, date, time, locale, issue: 'time_ambiguous' });
  return buildOnce(context, locale, date, time, text);
}

function checkMoment({ now, timeZone }: ReadingMoment): void {
  if (Number.isNaN(new Date(now).getTime())) throw new Error('Invalid current time');
  if (!isValidTimeZone(timeZone)) throw new Error(`Invalid time zone: ${timeZone}`);
}

function buildRelative(context: Context, locale: Language, afterMs: number, words: string): Understood {
  const text = cleanText(words);
  const fields = { text, recurrence: 'once', locale } as const;
  if (afterMs < minuteMs || afterMs > horizonMs) {
    return needsInput(context, { ...fields, date: null, time: null, issue: 'time_out_of_range' });
  }
  const due = context.now + afterMs;
  const { date, time } = toZonedParts(due, context.timeZone);
  const issue = textIssue(text);
  if (issue) return needsInput(context, { ...fields, date, time, issue });
  const dueAtUtc = isoOf(due);
  return proposal(context, locale, text, { kind: 'one_time', dueAtUtc, sourceTimeZone: context.timeZone }, dueAtUtc);
}

function buildOnce(context: Context, locale: Language, date: string, time: string, words: string): Understood {
  const text = cleanText(words);
  const because = (issue: ReminderIssue) =>
    needsInput(context, { text, recurrence: 'once', date, time, locale, issue });
  const issue = textIssue(text);
  if (issue) return because(issue);
  if (!succeeds(() => shiftLocalDate(date, 0))) return because('invalid_date');
  const resolved = succeeds(() => oneTimeScheduleAt(date, time, context.timeZone));
  if (!resolved) return because('invalid_time');
  const ahead = resolved.resolution.instant - context.now;
  if (ahead <= 0) return because('time_in_past');
  if (ahead > horizonMs) return because('time_out_of_range');
  return proposal(context, locale, text, resolved.schedule, resolved.schedule.dueAtUtc);
}

function buildDaily(context: Context, locale: Language, time: string, words: string): Understood {
  const text = cleanText(words);
  const because = (issue: ReminderIssue) =>
    needsInput(context, { text, recurrence: 'daily', date: null, time, locale, issue });
  const issue = textIssue(text);
  if (issue) return because(issue);
  const next = succeeds(() => nextDailyFire(time, context.now, context.timeZone));
  if (next === undefined) return because('invalid_time');
  const schedule = { kind: 'daily', localTime: time, timezoneMode: 'floating_local' } as const;
  return proposal(context, locale, text, schedule, isoOf(next));
}

function proposal(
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

function needsInput(context: Context, fields: Omit<ReminderProposalFields, 'missingFields'>): Understood {
  return {
    kind: 'needs_input',
    proposalId: context.createId(),
    revision: context.revision,
    expiresAt: expiryOf(context),
    fields: { ...fields, missingFields: missingFields(fields) },
  };
}

function missingFields({ issue, text, recurrence, date, time }: Omit<ReminderProposalFields, 'missingFields'>) {
  const missing = new Set<'text' | 'date' | 'time'>();
  if (!text || issue === 'text_out_of_range') missing.add('text');
  if (issue === 'invalid_date') missing.add('date');
  if (issue === 'invalid_time' || issue === 'time_ambiguous') missing.add('time');
  if (issue === 'time_in_past' || issue === 'time_out_of_range') missing.add('date').add('time');
  if (recurrence === 'once' && date === null) missing.add('date');
  if (time === null) missing.add('time');
  return [...missing];
}

function cleanText(words: string): string {
  return words.replace(/^[\s,，:：]+/, '').trim();
}

function textIssue(text: string): ReminderIssue | undefined {
  if (!text) return 'missing_text';
  return [...text].length > longestText ? 'text_out_of_range' : undefined;
}

const isoOf = (instant: number) => new Date(instant).toISOString();
const expiryOf = ({ expiresAt, now }: Context) => expiresAt ?? isoOf(now + proposalLifetimeMs);

function succeeds<Answer>(resolve: () => Answer): Answer | undefined {
  try {
    return resolve();
  } catch {
    return undefined;
  }
}
