/** Which reminders have come and when the next one will. Pure. */

import { nextDailyFire } from '../base/zonedTime.ts';
import type { ReconcilePlan, ReminderOccurrence, SchedulingReminder } from './store/records.ts';

const hourMs = 3_600_000;
/** Days have up to 25 hours, and a clock may stand anywhere in one. */
const lookBackMs = 36 * hourMs;
const dayMs = 24 * hourMs;

export interface PlanningMoment {
  now: number;
  timeZone: string;
  /** Whether daily reminders were last planned for another zone. */
  isNewZone: boolean;
}

export function buildReconcilePlans(reminders: readonly SchedulingReminder[], moment: PlanningMoment): ReconcilePlan[] {
  return reminders.flatMap((reminder) => {
    const next = Date.parse(reminder.nextFireAtUtc);
    const plan = (due: number | null, following: number | null): ReconcilePlan[] => [
      { reminder, dueAtUtc: iso(due), nextFireAtUtc: iso(following) },
    ];
    if (reminder.schedule.kind === 'one_time') return next > moment.now ? [] : plan(next, null);

    const { localTime } = reminder.schedule;
    // More than a day ahead, it was mostly planned before somebody set the clock back.
    if (moment.isNewZone || next > moment.now + dayMs) {
      const following = nextDailyFire(localTime, moment.now, moment.timeZone);
      return following === next ? [] : plan(null, following);
    }
    if (next > moment.now) return [];
    const following = nextDailyFire(localTime, moment.now, moment.timeZone);
    return plan(latestDueDailyFire(localTime, next, moment), following);
  });
}

/** After a long sleep a daily reminder comes for the last of its times only. */
function latestDueDailyFire(localTime: string, planned: number, { now, timeZone }: PlanningMoment): number {
  let latest = planned;
  let candidate = nextDailyFire(localTime, now - lookBackMs, timeZone);
  while (candidate <= now) {
    latest = Math.max(latest, candidate);
    candidate = nextDailyFire(localTime, candidate, timeZone);
  }
  return latest;
}

/** When there is something to do again, once the plans are carried out. */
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

function iso(instant: number): string;
function iso(instant: number | null): string | null;
function iso(instant: number | null): string | null {
  return instant === null ? null : new Date(instant).toISOString();
}
