/** Decides which reminders are due and when the next one will be. Pure functions. */

import { nextDailyFire } from '../base/zonedTime.ts';
import type { ReconcilePlan, ReminderOccurrence, SchedulingReminder } from './store/records.ts';

const hourMs = 3_600_000;
const dayMs = 24 * hourMs;
const shortestDayMs = 23 * hourMs;
/** Longer than any time between two daily reminders, also when the clock is changed. */
const lookBackMs = 36 * hourMs;

interface PlanningMoment {
  now: number;
  timeZone: string;
  /** Whether daily reminders were last planned for another zone. */
  isNewZone: boolean;
}

export function buildReconcilePlans(reminders: readonly SchedulingReminder[], moment: PlanningMoment): ReconcilePlan[] {
  const { now, timeZone, isNewZone } = moment;
  const known = new Map<string, number>();
  const nextAt = (localTime: string): number => {
    const next = known.get(localTime) ?? nextDailyFire(localTime, now, timeZone);
    known.set(localTime, next);
    return next;
  };
  return reminders.flatMap((reminder): ReconcilePlan[] => {
    const planned = Date.parse(reminder.nextFireAtUtc);
    if (reminder.schedule.kind === 'one_time') {
      return planned > now ? [] : [{ reminder, dueAtUtc: iso(planned), nextFireAtUtc: null }];
    }
    const { localTime } = reminder.schedule;
    // A time more than a day ahead was usually planned before the clock was set back.
    if (isNewZone || planned > now + dayMs) {
      const next = nextAt(localTime);
      return next === planned ? [] : [{ reminder, dueAtUtc: null, nextFireAtUtc: iso(next) }];
    }
    if (planned > now) return [];
    const latest = latestDueDailyFire(localTime, planned, moment);
    return [{ reminder, dueAtUtc: iso(latest), nextFireAtUtc: iso(nextAt(localTime)) }];
  });
}

/** After a long sleep of the machine a daily reminder comes once, for the latest of its times. */
function latestDueDailyFire(localTime: string, planned: number, { now, timeZone }: PlanningMoment): number {
  if (planned > now - shortestDayMs) return planned;
  let latest = planned;
  let candidate = nextDailyFire(localTime, now - lookBackMs, timeZone);
  while (candidate <= now) {
    latest = Math.max(latest, candidate);
    candidate = nextDailyFire(localTime, candidate, timeZone);
  }
  return latest;
}

/** When the scheduler has to run again after the plans are carried out. */
export function nextWakeUp(given: {
  reminders: readonly SchedulingReminder[];
  plans: readonly ReconcilePlan[];
  openOccurrences: readonly ReminderOccurrence[];
  claimLeaseMs: number;
}): number {
  const planned = new Map(given.plans.map(({ reminder, nextFireAtUtc }) => [reminder, nextFireAtUtc]));
  const fires = given.reminders.map((reminder) =>
    planned.has(reminder) ? planned.get(reminder)! : reminder.nextFireAtUtc,
  );
  const times = fires.map((fire) => (fire ? Date.parse(fire) : Number.POSITIVE_INFINITY));
  for (const { claimedAt, scheduledForUtc } of given.openOccurrences) {
    times.push(claimedAt ? Date.parse(claimedAt) + given.claimLeaseMs : Date.parse(scheduledForUtc));
  }
  return times.reduce((earliest, time) => Math.min(earliest, time), Number.POSITIVE_INFINITY);
}

const iso = (instant: number) => new Date(instant).toISOString();
