import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import { SerialQueue } from '../base/serialQueue.ts';
import { buildReconcilePlans, nextWakeUp } from './planning.ts';
import type { ReminderOccurrence } from './store/records.ts';
import type { ReminderRepository } from './store/reminderRepository.ts';

const minuteMs = 60_000;
const claimLeaseMs = 2 * minuteMs;
const maxLatenessMs = 120 * minuteMs;
const watchdogMs = 15 * minuteMs;
const snoozeMs = 10 * minuteMs;
/** No timer reaches further. */
const longestDelayMs = 2 ** 31 - 1;
const plansAtOnce = 1_000;

type ReconcileReason = 'startup' | 'data-change' | 'timer' | 'watchdog' | 'resume' | 'unlock-screen' | 'retry';

/** What may have changed the time without a timer noticing. */
export interface WakeUps {
  on(event: 'resume' | 'unlock-screen', listener: () => void): Off;
}

export interface ReminderSchedulerOptions {
  repository: ReminderRepository;
  clock: Clock;
  /** The zone of the machine at this moment. */
  timeZone: () => string;
  powerEvents: WakeUps;
  /** Hands over what has come. When it fails, the same comes again later. */
  onOccurrence: (occurrence: ReminderOccurrence) => void;
  onError: (scope: ReconcileReason | 'delivery', error: unknown, occurrenceId?: string) => void;
}

/** Wakes up when a reminder comes. It remembers nothing: each pass looks into the store. */
export class ReminderScheduler {
  readonly #options: ReminderSchedulerOptions;
  readonly #passes = new SerialQueue();
  readonly #alarms = new Set<Off>();
  #powerEvents: Off[] = [];
  #isStarted = false;
  /** Only the newest request plans, and sets the alarms. */
  #ticket = 0;
  #hasFailed = false;
  /** Nobody hands over any more what an earlier run of the application had claimed. */
  #claimLeaseMs = 0;

  constructor(options: ReminderSchedulerOptions) {
    this.#options = options;
  }

  start(): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    const { powerEvents } = this.#options;
    this.#powerEvents = (['resume', 'unlock-screen'] as const).map((event) =>
      powerEvents.on(event, () => void this.#requestReconcile(event)),
    );
    void this.#requestReconcile('startup');
  }

  /** A pass under way still hands over what it has claimed. */
  stop(): void {
    this.#isStarted = false;
    this.#ticket++;
    this.#clearAlarms();
    for (const off of this.#powerEvents.splice(0)) off();
  }

  /** Settles when everything known by now has had its turn. */
  notifyDataChanged(): Promise<void> {
    return this.#requestReconcile('data-change');
  }

  whenIdle(): Promise<void> {
    return this.#passes.run(() => {});
  }

  /** It comes again in ten minutes from now. */
  async snoozeOccurrence(occurrence: ReminderOccurrence): Promise<void> {
    const { repository, clock } = this.#options;
    const now = clock.now();
    repository.createSnoozeOccurrence(occurrence, now + snoozeMs, now);
    await this.notifyDataChanged();
  }

  /** Never rejects: who asked has done his own work, and a failed pass is tried again. */
  #requestReconcile(reason: ReconcileReason): Promise<void> {
    if (!this.#isStarted) return Promise.resolve();
    const ticket = ++this.#ticket;
    this.#clearAlarms();
    return this.#passes.run(async () => {
      if (ticket !== this.#ticket) return;
      let wakeUpIn: number;
      try {
        wakeUpIn = await this.#performReconcile();
        this.#hasFailed = false;
      } catch (error) {
        this.#options.onError(reason, error);
        // Soon once, then with the watchdog.
        wakeUpIn = this.#hasFailed ? watchdogMs : minuteMs;
        this.#hasFailed = true;
      }
      if (ticket !== this.#ticket) return;
      this.#setAlarm(wakeUpIn, this.#hasFailed ? 'retry' : 'timer');
      this.#setAlarm(watchdogMs, 'watchdog');
    });
  }

  async #performReconcile(): Promise<number> {
    const { repository, clock, timeZone: readTimeZone } = this.#options;
    const now = clock.now();
    const timeZone = readTimeZone();
    repository.recallMissedOccurrences(now, maxLatenessMs);
    const plannedZone = repository.getPlannedTimeZone();
    const reminders = repository.listSchedulingReminders();
    const isNewZone = plannedZone !== null && plannedZone !== timeZone;
    const plans = buildReconcilePlans(reminders, { now, timeZone, isNewZone });
    // Others have their turn in between. What they change makes its plan void.
    await nextTurn();
    for (let done = 0; done === 0 || done < plans.length; done += plansAtOnce) {
      const isLast = done + plansAtOnce >= plans.length;
      const occurrences = repository.reconcileOccurrences({
        now,
        claimLeaseMs: this.#claimLeaseMs,
        maxLatenessMs,
        plans: plans.slice(done, done + plansAtOnce),
        ...(isLast && plannedZone !== timeZone && { timeZone }),
      });
      this.#claimLeaseMs = claimLeaseMs;
      for (const occurrence of occurrences) {
        this.#deliver(occurrence);
        await nextTurn();
      }
    }
    const openOccurrences = repository.listOpenOccurrences();
    return nextWakeUp({ reminders, plans, openOccurrences, claimLeaseMs }) - clock.now();
  }

  #deliver(occurrence: ReminderOccurrence): void {
    const { repository, clock, onOccurrence, onError } = this.#options;
    const { occurrenceId, claimedAt } = occurrence;
    try {
      onOccurrence(occurrence);
      repository.markOccurrenceDelivered(occurrenceId, claimedAt!, new Date(clock.now()).toISOString());
    } catch (error) {
      onError('delivery', error, occurrenceId);
    }
  }

  #setAlarm(milliseconds: number, reason: ReconcileReason): void {
    const delay = Math.min(Math.max(0, Math.trunc(milliseconds)), longestDelayMs);
    this.#alarms.add(this.#options.clock.after(delay, () => void this.#requestReconcile(reason)));
  }

  #clearAlarms(): void {
    for (const off of this.#alarms) off();
    this.#alarms.clear();
  }
}
