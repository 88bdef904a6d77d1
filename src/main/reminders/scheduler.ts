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
/** A timer takes no longer delay. */
const longestDelayMs = 2 ** 31 - 1;
const plansAtOnce = 1_000;

type ReconcileReason = 'startup' | 'data-change' | 'timer' | 'watchdog' | 'resume' | 'unlock-screen' | 'retry';

/** Events after which timers may be late, since they stand still while the machine sleeps. */
export interface WakeUps {
  on(event: 'resume' | 'unlock-screen', listener: () => void): Off;
}

export interface ReminderSchedulerGiven {
  repository: ReminderRepository;
  clock: Clock;
  /** The zone of the machine at this moment. */
  timeZone: () => string;
  powerEvents: WakeUps;
  /** Called for each due occurrence. When it throws, the occurrence comes again later. */
  onOccurrence: (occurrence: ReminderOccurrence) => void;
  onError: (scope: ReconcileReason | 'delivery', error: unknown, occurrenceId?: string) => void;
}

/** Delivers reminders when they are due. It keeps no plan in memory: each pass reads the store. */
export class ReminderScheduler {
  readonly #given: ReminderSchedulerGiven;
  readonly #passes = new SerialQueue();
  readonly #alarms = new Set<Off>();
  #powerEvents: Off[] = [];
  #isStarted = false;
  /** Number of the newest request for a pass. Older ones are skipped. */
  #ticket = 0;
  #hasFailed = false;
  /** 0 for the first pass, since claims of an earlier run of the application are void. */
  #claimLeaseMs = 0;

  constructor(given: ReminderSchedulerGiven) {
    this.#given = given;
  }

  start(): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    const { powerEvents } = this.#given;
    this.#powerEvents = (['resume', 'unlock-screen'] as const).map((event) =>
      powerEvents.on(event, () => void this.#requestReconcile(event)),
    );
    void this.#requestReconcile('startup');
  }

  /** A running pass still delivers what it has claimed. */
  stop(): void {
    this.#isStarted = false;
    this.#ticket++;
    this.#clearAlarms();
    for (const off of this.#powerEvents.splice(0)) off();
  }

  /** Resolves when a pass has seen the change. */
  notifyDataChanged(): Promise<void> {
    return this.#requestReconcile('data-change');
  }

  whenIdle(): Promise<void> {
    return this.#passes.run(() => {});
  }

  /** Never rejects: a failed pass is reported and tried again. */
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
        this.#given.onError(reason, error);
        // The first retry comes soon, later ones with the watchdog.
        wakeUpIn = this.#hasFailed ? watchdogMs : minuteMs;
        this.#hasFailed = true;
      }
      if (ticket !== this.#ticket) return;
      this.#setAlarm(wakeUpIn, this.#hasFailed ? 'retry' : 'timer');
      this.#setAlarm(watchdogMs, 'watchdog');
    });
  }

  async #performReconcile(): Promise<number> {
    const { repository, clock, timeZone: readTimeZone } = this.#given;
    const now = clock.now();
    const timeZone = readTimeZone();
    repository.recallMissedOccurrences(now, maxLatenessMs);
    const plannedZone = repository.getPlannedTimeZone();
    const reminders = repository.listSchedulingReminders();
    const isNewZone = plannedZone !== null && plannedZone !== timeZone;
    const plans = buildReconcilePlans(reminders, { now, timeZone, isNewZone });
    // Other work runs in between. A plan is skipped when its reminder changes meanwhile.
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
    const { repository, clock, onOccurrence, onError } = this.#given;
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
    this.#alarms.add(this.#given.clock.after(delay, () => void this.#requestReconcile(reason)));
  }

  #clearAlarms(): void {
    for (const off of this.#alarms) off();
    this.#alarms.clear();
  }
}
