/** Wall clocks and calendars of any place, also on the days on which a clock jumps. Instants are milliseconds since the epoch. */

const minuteMs = 60_000;
const dayMs = 24 * 60 * minuteMs;
/** No clock was ever further away from UTC. */
const farthestOffsetMs = 16 * 60 * minuteMs;

export interface ZonedParts {
  /** YYYY-MM-DD */
  date: string;
  /** HH:mm, 24 hours */
  time: string;
  year: number;
  month: number;
  day: number;
  hour: number;
  minute: number;
}

export interface LocalDateTimeResolution {
  instant: number;
  requestedLocalDate: string;
  requestedLocalTime: string;
  resolvedLocalDate: string;
  resolvedLocalTime: string;
  /** The clock jumped over the requested time: this is the first minute after it, which may be that of the next date. */
  adjustedForDstGap: boolean;
}

const formatters = new Map<string, Intl.DateTimeFormat>();

/** Cached, since creating one takes a hundred times as long as using it. */
function formatterOf(timeZone: string): Intl.DateTimeFormat {
  let formatter = formatters.get(timeZone);
  if (!formatter) {
    formatter = new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
    });
    formatters.set(timeZone, formatter);
  }
  return formatter;
}

export function isValidTimeZone(timeZone: string): boolean {
  try {
    formatterOf(timeZone);
    return true;
  } catch {
    return false;
  }
}

export function toZonedParts(instant: number, timeZone: string): ZonedParts {
  const wall = wallClockAt(instant, timeZone);
  const shown = new Date(wall);
  return {
    ...describe(wall),
    year: shown.getUTCFullYear(),
    month: shown.getUTCMonth() + 1,
    day: shown.getUTCDate(),
    hour: shown.getUTCHours(),
    minute: shown.getUTCMinutes(),
  };
}

export function parseLocalDate(text: string): { year: number; month: number; day: number } {
  const date = new Date(/^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T00:00Z` : Number.NaN);
  if (Number.isNaN(date.getTime()) || describe(date.getTime()).date !== text) {
    throw new RangeError(`Invalid local date: ${text}`);
  }
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate() };
}

export function parseLocalTime(text: string): { hour: number; minute: number } {
  const [, hour, minute] = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(text) ?? [];
  if (hour === undefined) throw new RangeError(`Invalid local time: ${text}`);
  return { hour: Number(hour), minute: Number(minute) };
}

export function shiftLocalDate(date: string, days: number): string {
  if (!Number.isInteger(days)) throw new RangeError('Day offset must be an integer');
  return describe(readWallClock(date, '00:00') + days * dayMs).date;
}

/** The first instant at which a clock there shows this date and time, or has just jumped over it. */
export function resolveLocalDateTime(date: string, time: string, timeZone: string): LocalDateTimeResolution {
  const wall = readWallClock(date, time);
  const offsetAt = (instant: number) => wallClockAt(instant, timeZone) - instant;
  let before = wall - farthestOffsetMs;
  let after = wall + farthestOffsetMs;
  const offset = offsetAt(before);
  const matches = [wall - offset, wall - offsetAt(after)].filter((instant) => wallClockAt(instant, timeZone) === wall);
  while (matches.length === 0 && after - before > minuteMs) {
    const middle = before + Math.floor((after - before) / minuteMs / 2) * minuteMs;
    if (offsetAt(middle) === offset) before = middle;
    else after = middle;
  }
  const instant = matches.length > 0 ? Math.min(...matches) : after;
  const resolved = toZonedParts(instant, timeZone);
  return {
    instant,
    requestedLocalDate: date,
    requestedLocalTime: time,
    resolvedLocalDate: resolved.date,
    resolvedLocalTime: resolved.time,
    adjustedForDstGap: matches.length === 0,
  };
}

export function oneTimeScheduleAt(date: string, time: string, timeZone: string) {
  const resolution = resolveLocalDateTime(date, time, timeZone);
  const dueAtUtc = new Date(resolution.instant).toISOString();
  return { schedule: { kind: 'one_time' as const, dueAtUtc, sourceTimeZone: timeZone }, resolution };
}

/** The first time after `instant` at which something that happens daily at `time` is due. */
export function nextDailyFire(time: string, instant: number, timeZone: string): number {
  for (let { date } = toZonedParts(instant, timeZone); ; date = shiftLocalDate(date, 1)) {
    const next = resolveLocalDateTime(date, time, timeZone).instant;
    if (next > instant) return next;
  }
}

// A wall clock's date and time are kept as the instant at which a clock in UTC shows the same.

function wallClockAt(instant: number, timeZone: string): number {
  if (Number.isNaN(new Date(instant).getTime())) throw new RangeError('Invalid instant');
  if (!isValidTimeZone(timeZone)) throw new RangeError(`Invalid time zone: ${timeZone}`);
  const shown: Partial<Record<Intl.DateTimeFormatPartTypes, number>> = {};
  for (const { type, value } of formatterOf(timeZone).formatToParts(instant)) shown[type] = Number(value);
  const { year = 0, month = 0, day = 0, hour = 0, minute = 0 } = shown;
  return Date.UTC(year, month - 1, day, hour, minute);
}

function readWallClock(date: string, time: string): number {
  parseLocalDate(date);
  parseLocalTime(time);
  return Date.parse(`${date}T${time}Z`);
}

function describe(wall: number): { date: string; time: string } {
  const text = new Date(wall).toISOString();
  return { date: text.slice(0, 10), time: text.slice(11, 16) };
}
