/**
 * The sentences that ask for a reminder. Every chat message is matched against them, some with 32,000 characters. So no
 * pattern has two adjacent parts that take the same characters, which would make it slow.
 */

import type { ReminderIssue, ReminderRecurrence } from '../../../shared/reminders.ts';
import type { Language } from '../../../shared/values.ts';

/** A reminder as the sentence says it, before dates are resolved. */
export interface ReminderWish {
  locale: Language;
  /** What to be reminded of, not trimmed yet. */
  words: string;
  recurrence: ReminderRecurrence;
  /** Time from now. `date` and `time` are null then. */
  afterMs?: number;
  /** YYYY-MM-DD, or days from today. */
  date: string | number | null;
  /** HH:mm */
  time: string | null;
  issue?: ReminderIssue;
}

const hour = String.raw`(?<hour>\d{1,2})`;
const clock = String.raw`${hour}[:：](?<minute>\d\d)`;
const plainClock = String.raw`${hour}:(?<minute>\d\d)`;
const ofThePeriod = String.raw`(?<period>上午|下午|晚上)\s*${hour}\s*点(?:(?<half>半)|(?<minute>\d{1,2})(?:\s*分)?)?`;
const date = String.raw`(?<day>\d{4}-\d\d-\d\d)`;

const chinese = [
  String.raw`(?<amount>\d+)\s*(?<unit>分钟|小时)后`,
  String.raw`(?<day>每天)\s*${ofThePeriod}`,
  String.raw`(?<day>每天)\s*${clock}`,
  String.raw`${date}\s+${clock}`,
  String.raw`(?<day>今天|明天)\s*${clock}`,
  String.raw`(?<day>今天|明天)\s*${ofThePeriod}`,
].map((when) => new RegExp(String.raw`^${when}\s*提醒我(?<words>.*)$`));

const english = [
  String.raw`in\s+(?<amount>\d+)\s+(?<unit>minute|hour)s?`,
  String.raw`(?<day>every\s+day)\s+at\s+${plainClock}`,
  String.raw`on\s+${date}\s+at\s+${plainClock}`,
  String.raw`(?<day>today|tomorrow)\s+at\s+${plainClock}`,
].map((when) => new RegExp(String.raw`^remind\s+me\s+${when}(?:\s+to\b(?<words>.*))?$`, 'i'));

const unitMs: Readonly<Record<string, number>> = { 分钟: 60_000, minute: 60_000, 小时: 3_600_000, hour: 3_600_000 };
const daysAhead: Readonly<Record<string, number>> = { 今天: 0, today: 0, 明天: 1, tomorrow: 1 };

export function interpretChineseReminder(text: string): ReminderWish | undefined {
  const [before = '', ...after] = text.split('提醒我');
  if (!after.length) return undefined;
  return (
    readWhole(chinese, text, 'zh') ?? {
      locale: 'zh',
      words: after.join('提醒我'),
      recurrence: text.includes('每天') ? 'daily' : 'once',
      date: dateIn(before, text),
      time: null,
    }
  );
}

export function interpretEnglishReminder(text: string): ReminderWish | undefined {
  if (!/^remind\s+me\b/i.test(text)) return undefined;
  const [before = ''] = text.split(/\b(?:to|about)\s/i, 1);
  const words = /\bto\s(.*)/is.exec(text)?.[1]?.trim() ?? '';
  return (
    readWhole(english, text, 'en') ?? {
      locale: 'en',
      words: /[\n\r\u2028\u2029]/.test(words) ? '' : words,
      recurrence: /every day/i.test(text) ? 'daily' : 'once',
      date: dateIn(before, text),
      time: null,
    }
  );
}

/** Days that are not known here, like "the day after tomorrow" and "a week from today". */
const farDay = /后天|天后|[年月周后]的?今天|after[\s-]+tomorrow|from\s+(?:today|tomorrow)/i;
const anyDay = /后|周|月|星期|\d[日号]|\b(?:in|on|next)\b|day|week/i;

/**
 * Days from today, or null: then the user is asked for the date. `when` is what stands before the words of the reminder,
 * which may name another day: "remind me today to pack for tomorrow".
 */
const dateIn = (when: string, text: string): number | null =>
  nearDay(when) ?? (anyDay.test(when) ? null : nearDay(text));

function nearDay(text: string): number | null {
  if (farDay.test(text)) return null;
  if (/明天|明早|tomorrow/i.test(text)) return 1;
  return /今天|今晚|today|tonight/i.test(text) ? 0 : null;
}

function readWhole(sentences: readonly RegExp[], text: string, locale: Language): ReminderWish | undefined {
  for (const sentence of sentences) {
    const said = sentence.exec(text)?.groups;
    if (!said) continue;
    const { amount, unit = '', day = '', words = '' } = said;
    if (amount !== undefined) {
      const afterMs = Number(amount) * (unitMs[unit.toLowerCase()] ?? 0);
      return { locale, words, recurrence: 'once', afterMs, date: null, time: null };
    }
    const time = said.period
      ? chinesePeriodClockTime(said)
      : normalizeClockTime(Number(said.hour), Number(said.minute));
    const shared = { locale, words, time, ...(!time && { issue: 'invalid_time' as const }) };
    if (/^(每天|every)/i.test(day)) return { ...shared, recurrence: 'daily', date: null };
    const ahead = daysAhead[day.toLowerCase()];
    // The midnight that ends an evening has the next date.
    const isNextDate = said.period === '晚上' && time?.startsWith('00');
    return { ...shared, recurrence: 'once', date: ahead === undefined ? day : ahead + (isNextDate ? 1 : 0) };
  }
  return undefined;
}

const normalizeClockTime = (hour: number, minute: number): string | null =>
  hour < 24 && minute < 60 ? [hour, minute].map((part) => String(part).padStart(2, '0')).join(':') : null;

/** An evening goes from five to midnight. From one to four it may be the afternoon or the night: nobody can tell. */
function chinesePeriodClockTime({ period, hour, half, minute = '0' }: Record<string, string | undefined>) {
  const said = Number(hour);
  const isEvening = period === '晚上';
  if (said < 1 || said > 12 || (isEvening && said < 5)) return null;
  const startsAtNoon = period === '下午' || (isEvening && said < 12);
  return normalizeClockTime((said % 12) + (startsAtNoon ? 12 : 0), half ? 30 : Number(minute));
}
