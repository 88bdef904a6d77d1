import type { Language } from '../../../../shared/values.ts';

const two = (number: number) => String(number).padStart(2, '0');

/** YYYY-MM-DD in the local time zone. */
export const localDate = (time: Date): string =>
  `${time.getFullYear()}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;

/** HH:mm in the local time zone. */
export const localTime = (time: Date): string => `${two(time.getHours())}:${two(time.getMinutes())}`;

/** Parses a typed time of day, also without a colon ("730") or with full-width characters. */
export function parseTime(typed: string): string | null {
  const [, hour, minute = '00'] = /^(\d{1,2})(?::?(\d\d))?$/.exec(typed.normalize('NFKC').trim()) ?? [];
  return Number(hour) < 24 && Number(minute) < 60 ? `${two(Number(hour))}:${minute}` : null;
}

/** Parses a typed date: year, month and day, with any separators or none. */
export function parseDate(typed: string): string | null {
  const text = typed.normalize('NFKC').trim();
  const parts = /^(\d{4})(\d\d)(\d\d)$/.exec(text) ?? /^(\d{4})\D(\d{1,2})\D(\d{1,2})\D?$/.exec(text);
  if (!parts) return null;
  const [, year, month, day] = parts.map(Number);
  const date = `${year}-${two(month!)}-${two(day!)}`;
  return isCalendarDate(date) ? date : null;
}

export function isCalendarDate(text: string): boolean {
  const date = new Date(`${text}T00:00:00Z`);
  return /^\d{4}-\d{2}-\d{2}$/.test(text) && !Number.isNaN(date.getTime()) && date.toISOString().startsWith(text);
}

const locales: Readonly<Record<Language, string>> = { zh: 'zh-CN', en: 'en' };

/** Date and time in the user's language and time zone. */
export const momentText = (instant: string, language: Language): string =>
  new Intl.DateTimeFormat(locales[language], { dateStyle: 'medium', timeStyle: 'short' }).format(new Date(instant));
