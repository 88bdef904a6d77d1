/*
 * Checks conversions between local times and instants, mainly against a slow reference that reads
 * a zone's clock minute by minute. Random moments are drawn close to clock changes, where mistakes
 * are likeliest, and fixed cases pin down the known oddities. The reference itself relies on
 * toZonedParts, so an error there could escape the comparison.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import {
  isValidTimeZone,
  nextDailyFire,
  oneTimeScheduleAt,
  parseLocalDate,
  parseLocalTime,
  resolveLocalDateTime,
  shiftLocalDate,
  toZonedParts,
} from './zonedTime.ts';

const minute = 60_000;
const hour = 60 * minute;

/** `MOMENTS=5000` for a thorough run. */
const runs = Number(process.env.MOMENTS ?? 60);

/** Finds the instant minute by minute. Where the clock jumps over the time, the next minute that it shows. */
function watchClock(date: string, time: string, timeZone: string): { instant: number; isExact: boolean } {
  // Midnight in UTC, only an anchor. At UTC+14 the local date begins 14 hours earlier, at UTC-12
  // it ends 36 hours later, so the window from -18 to +42 hours holds it whole.
  const midnight = Date.parse(`${date}T00:00Z`);
  for (let instant = midnight - 18 * hour; instant <= midnight + 42 * hour; instant += minute) {
    const shown = toZonedParts(instant, timeZone);
    // Going upwards, this finds the earlier of two instants that show the same time.
    if (shown.date === date && shown.time === time) return { instant, isExact: true };
  }
  for (let instant = midnight - 18 * hour; ; instant += minute) {
    const shown = toZonedParts(instant, timeZone);
    // Padded dates and times sort as text in the order of time. The date alone decides when the
    // gap reaches past midnight.
    if (shown.date > date || (shown.date === date && shown.time > time)) return { instant, isExact: false };
  }
}

/** The dates of a year on which the clock there is changed, or 1 January when it never is. */
function restlessDates(year: number, timeZone: string): string[] {
  const noons = Array.from({ length: 365 }, (_, day) => Date.UTC(year, 0, day + 1, 12));
  // A changed offset gives another local time 24 hours later. A shift by exactly 24 hours stays
  // unnoticed, which is why the lost day in Apia has a fixed case below.
  const isRestless = (noon: number) =>
    toZonedParts(noon, timeZone).time !== toZonedParts(noon - 24 * hour, timeZone).time;
  const dates = noons.filter(isRestless).map((noon) => toZonedParts(noon, timeZone).date);
  // Never empty, since the caller takes a remainder by the length.
  return dates.length > 0 ? dates : [`${year}-01-01`];
}

const restlessZones = [
  ...['Europe/Berlin', 'America/Nuuk', 'America/Havana', 'America/St_Johns', 'Australia/Lord_Howe'],
  ...['Africa/Casablanca', 'Africa/Cairo', 'Asia/Gaza', 'Pacific/Apia', 'Antarctica/Troll'],
];
/**
 * Half of the zones come from the restless list. The extra ranges for the minute favour the first
 * four and the last two hours of a day, where a gap can also cross midnight.
 */
const moment = fc.record({
  timeZone: fc.oneof(fc.constantFrom(...restlessZones), fc.constantFrom(...Intl.supportedValuesOf('timeZone'))),
  year: fc.integer({ min: 1970, max: 2040 }),
  pick: fc.nat(9),
  daysLater: fc.integer({ min: -1, max: 1 }),
  minuteOfDay: fc.oneof(fc.nat(1439), fc.nat(4 * 60), fc.integer({ min: 22 * 60, max: 1439 })),
});

test('each time on each date is found where somebody who watches the clock there would see it', () => {
  fc.assert(
    fc.property(moment, ({ timeZone, year, pick, daysLater, minuteOfDay }) => {
      const dates = restlessDates(year, timeZone);
      // The change may lie on the local date before the noon that revealed it, so the neighbouring
      // days are tried too. With two dates, a pick of 7 takes the second.
      const date = shiftLocalDate(dates[pick % dates.length]!, daysLater);
      // Minute 150 becomes 1970-01-01T02:30:00.000Z, of which "02:30" is kept.
      const time = new Date(minuteOfDay * minute).toISOString().slice(11, 16);
      const { instant, adjustedForDstGap } = resolveLocalDateTime(date, time, timeZone);
      expect({ instant, isExact: !adjustedForDstGap }).toEqual(watchClock(date, time, timeZone));
    }),
    { numRuns: runs },
  );
}, 600_000);

// In a gap the first minute after it counts: 02:30 in Berlin becomes 03:00, and 23:30 in Nuuk
// moves to the next date. Of two equal times the first counts, here 00:30 UTC while summer time
// still holds.
test.each([
  ['a skipped hour', '2024-03-31 02:30', 'Europe/Berlin', '2024-03-31T01:00:00.000Z', '2024-03-31 03:00', true],
  [
    'an hour that comes twice',
    '2024-10-27 02:30',
    'Europe/Berlin',
    '2024-10-27T00:30:00.000Z',
    '2024-10-27 02:30',
    false,
  ],
  [
    'a day without its last hour',
    '2025-03-29 23:30',
    'America/Nuuk',
    '2025-03-30T01:00:00.000Z',
    '2025-03-30 00:00',
    true,
  ],
  ['a day that never was', '2011-12-30 12:00', 'Pacific/Apia', '2011-12-30T10:00:00.000Z', '2011-12-31 00:00', true],
])('%s', (_name, asked, timeZone, dueAtUtc, resolved, adjustedForDstGap) => {
  const [date = '', time = ''] = asked.split(' ');
  const { schedule, resolution } = oneTimeScheduleAt(date, time, timeZone);
  expect(schedule).toEqual({ kind: 'one_time', dueAtUtc, sourceTimeZone: timeZone });
  expect(resolution).toMatchObject({ requestedLocalDate: date, requestedLocalTime: time, adjustedForDstGap });
  expect(`${resolution.resolvedLocalDate} ${resolution.resolvedLocalTime}`).toBe(resolved);
});

test('what happens every day happens once on each date, whatever the clock does', () => {
  const next = (time: string, instant: string, timeZone: string) =>
    new Date(nextDailyFire(time, Date.parse(instant), timeZone)).toISOString();
  expect(next('08:00', '2025-06-01T23:59:59.999Z', 'Asia/Shanghai')).toBe('2025-06-02T00:00:00.000Z');
  // Asked at the very moment of a fire, it gives the next day's, so a caller can pass in the last
  // fire without getting it again.
  expect(next('08:00', '2025-06-02T00:00:00Z', 'Asia/Shanghai')).toBe('2025-06-03T00:00:00.000Z');
  expect(next('00:00', '2025-06-01T15:59Z', 'Asia/Shanghai')).toBe('2025-06-01T16:00:00.000Z');
  for (const timeZone of ['Europe/Berlin', 'America/Nuuk', 'America/Havana']) {
    for (const time of ['00:00', '00:30', '02:30', '23:30']) {
      let instant = nextDailyFire(time, Date.UTC(2025, 0, 1, 12), timeZone);
      const { date } = toZonedParts(instant, timeZone);
      // A date served twice would end this chain too early, a date left out too late. The time
      // must also return to the one asked for after a day on which a gap moved it.
      for (let day = 0; day < 365; day++) instant = nextDailyFire(time, instant, timeZone);
      expect([timeZone, toZonedParts(instant, timeZone)]).toMatchObject([
        timeZone,
        { date: shiftLocalDate(date, 365), time },
      ]);
    }
  }
});

test('dates, times and places that do not exist are refused', () => {
  expect([parseLocalDate('2024-02-29'), parseLocalTime('23:59')]).toEqual([
    { year: 2024, month: 2, day: 29 },
    { hour: 23, minute: 59 },
  ]);
  // From 31 December, 59 days lead to 28 February 2025 and the 60th to 1 March.
  expect([shiftLocalDate('2024-12-31', 60), shiftLocalDate('2024-03-01', -1)]).toEqual(['2025-03-01', '2024-02-29']);
  expect(['Asia/Shanghai', 'Mars/Olympus', ''].map(isValidTimeZone)).toEqual([true, false, false]);
  // Refused are days missing from the calendar as well as forms without the fixed width.
  for (const date of ['2023-02-29', '2025-13-01', '2025-1-1', '+02025-01-01', '']) {
    expect(() => parseLocalDate(date)).toThrow(`Invalid local date: ${date}`);
  }
  for (const time of ['24:00', '12:60', '9:30', '']) {
    expect(() => resolveLocalDateTime('2025-01-01', time, 'UTC')).toThrow(`Invalid local time: ${time}`);
  }
  expect(() => shiftLocalDate('2025-01-01', 0.5)).toThrow('Day offset must be an integer');
  expect(() => toZonedParts(Number.NaN, 'UTC')).toThrow('Invalid instant');
  expect(() => toZonedParts(0, 'Mars/Olympus')).toThrow('Invalid time zone: Mars/Olympus');
});
