import type { Clock } from '../../shared/clock.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import { AppError } from '../../shared/errors.ts';
import type { ReminderDelivery, ReminderDeliveryEvent, ReminderResult } from '../../shared/reminders.ts';
import type { Port } from '../ports/table.ts';
import type { ReminderNotificationPresenter } from './notificationPresenter.ts';
import { reminderResult } from './reminderResult.ts';
import { ReminderScheduler, type WakeUps } from './scheduler.ts';
import type { ReminderOccurrence } from './store/records.ts';
import type { ReminderRepository } from './store/reminderRepository.ts';
import type { ReminderStorage } from './store/reminderStorage.ts';

/** The pet starts no conversation of its own when a reminder is due within this time. */
const nearMs = 300_000;
const snoozeMs = 600_000;

export interface ReminderDeliveryQueueGiven {
  storage: Pick<ReminderStorage, 'getStatus' | 'getRepository' | 'requireRepository'>;
  notification: Pick<ReminderNotificationPresenter, 'show' | 'shutdown'>;
  /** Shows the pet and gives it the keyboard focus. */
  focusPet: () => void;
  /** Shows a hidden pet without taking the keyboard focus. */
  showPet: () => void;
  powerEvents: WakeUps;
  clock: Clock;
  timeZone: () => string;
  onError: (scope: string, error: unknown, occurrenceId?: string) => void;
}

/** Keeps each due reminder until the user has answered it, also across restarts and crashes. */
export class ReminderDeliveryQueue implements Partial<Port<'personalReminders'>> {
  readonly #given: ReminderDeliveryQueueGiven;
  readonly #listeners = new Emitter<{ event: [ReminderDeliveryEvent] }>();
  #revision = 0;
  #scheduler: ReminderScheduler | undefined;
  #isStopped = false;

  constructor(given: ReminderDeliveryQueueGiven) {
    this.#given = given;
  }

  subscribeDeliveryEvents(listener: (event: ReminderDeliveryEvent) => void): Off {
    return this.#listeners.on('event', listener);
  }

  start(): void {
    this.#ensureScheduler();
    this.#emit('queue-changed');
  }

  async notifyDataChanged(): Promise<void> {
    await this.#ensureScheduler()?.notifyDataChanged();
  }

  listDeliveries(): Promise<ReminderResult<{ items: ReminderDelivery[] }>> {
    return this.#answer('list', () => {
      const { storage } = this.#given;
      if (storage.getStatus().state === 'missing') return { items: [] };
      return { items: waitingIn(this.#given.storage.requireRepository()) };
    });
  }

  completeDelivery(occurrenceId: string): Promise<ReminderResult<{ status: 'completed' }>> {
    return this.#answer('complete', () => {
      if (!this.#given.storage.requireRepository().closeOccurrencePresentation(occurrenceId, this.#now()))
        throw answeredBefore();
      this.#emit('queue-changed', occurrenceId);
      return { status: 'completed' };
    });
  }

  snoozeDelivery(occurrenceId: string): Promise<ReminderResult<{ status: 'snoozed' }>> {
    return this.#answer('snooze', async () => {
      const now = this.#given.clock.now();
      this.#given.storage.requireRepository().createSnoozeOccurrence(this.#waiting(occurrenceId), now + snoozeMs, now);
      await this.notifyDataChanged();
      this.#emit('queue-changed', occurrenceId);
      return { status: 'snoozed' };
    });
  }

  /** Cancels the whole reminder, not only this occurrence. */
  cancelDelivery(occurrenceId: string): Promise<ReminderResult<{ status: 'cancelled' }>> {
    return this.#answer('cancel', async () => {
      const { reminderId } = this.#waiting(occurrenceId);
      const repository = this.#given.storage.requireRepository();
      const { revision } = repository.getReminder(reminderId) ?? { revision: 0 };
      repository.cancelReminder(reminderId, revision, this.#now());
      await this.notifyDataChanged();
      this.#emit('queue-changed', occurrenceId);
      return { status: 'cancelled' };
    });
  }

  hasPersonalReminderConflict(): boolean {
    const { storage, clock, onError } = this.#given;
    try {
      const repository = storage.getRepository();
      if (!repository) return false;
      if (waitingIn(repository).length > 0) return true;
      const [next] = repository.listSchedulingReminders();
      return next !== undefined && Date.parse(next.nextFireAtUtc) <= clock.now() + nearMs;
    } catch (error) {
      onError('conflict-check', error);
      return false;
    }
  }

  async shutdown(): Promise<void> {
    this.#isStopped = true;
    this.#scheduler?.stop();
    await this.#scheduler?.whenIdle();
    this.#given.notification.shutdown();
  }

  /** Undefined while there is no open store. */
  #ensureScheduler(): ReminderScheduler | undefined {
    const { storage, clock, timeZone, powerEvents, onError } = this.#given;
    const repository = storage.getRepository();
    if (this.#isStopped || !repository) return undefined;
    if (!this.#scheduler) {
      this.#scheduler = new ReminderScheduler({
        repository,
        clock,
        timeZone,
        powerEvents,
        onOccurrence: (occurrence) => this.#deliver(occurrence, repository),
        onError: (scope, error, occurrenceId) => onError(`scheduler:${scope}`, error, occurrenceId),
      });
      this.#scheduler.start();
    }
    return this.#scheduler;
  }

  /** Stores the delivery before it shows anything, so that a crash cannot lose it. */
  #deliver(occurrence: ReminderOccurrence, repository: ReminderRepository): void {
    const { notification, focusPet, showPet, onError } = this.#given;
    const { occurrenceId, claimedAt } = occurrence;
    repository.queueOccurrencePresentation(occurrenceId, claimedAt!, this.#now());
    const queued = repository.getOccurrence(occurrenceId);
    // The user may have changed the reminder since, or answered it after an earlier attempt that failed halfway.
    const delivery = queued?.presentationState === 'pending' && toDelivery(queued, repository);
    if (!delivery) return;
    try {
      const bringPet = () => {
        focusPet();
        this.#emit('focus', occurrenceId);
      };
      notification.show(delivery, bringPet, showPet);
    } catch (error) {
      onError('notification', error, occurrenceId);
      showPet();
    }
    this.#emit('queue-changed', occurrenceId);
  }

  #waiting(occurrenceId: string): ReminderOccurrence {
    const occurrence = this.#given.storage.requireRepository().getOccurrence(occurrenceId);
    if (occurrence?.presentationState !== 'pending') throw answeredBefore();
    return occurrence;
  }

  #now(): string {
    return new Date(this.#given.clock.now()).toISOString();
  }

  #emit(type: ReminderDeliveryEvent['type'], occurrenceId?: string): void {
    this.#revision++;
    this.#listeners.emit('event', { revision: this.#revision, type, ...(occurrenceId && { occurrenceId }) });
  }

  #answer<Success>(scope: string, act: () => Success | Promise<Success>): Promise<ReminderResult<Success>> {
    return reminderResult(act, (error) => {
      this.#given.onError(scope, error);
      return 'UNKNOWN';
    });
  }
}

const answeredBefore = () => new AppError('REMINDER_REVISION_CONFLICT');

const waitingIn = (repository: ReminderRepository): ReminderDelivery[] =>
  repository.listPendingPresentations().flatMap((occurrence) => toDelivery(occurrence, repository) ?? []);

/** Undefined for a damaged reminder. */
function toDelivery(occurrence: ReminderOccurrence, repository: ReminderRepository): ReminderDelivery | undefined {
  const reminder = repository.getReminder(occurrence.reminderId);
  if (!reminder) return undefined;
  const { occurrenceId, reminderId, reminderRevision, scheduledForUtc, snoozedFromOccurrenceId } = occurrence;
  const { text, textUnreadable, schedule, status: reminderStatus } = reminder;
  return {
    ...{ occurrenceId, reminderId, reminderRevision, scheduledForUtc, snoozedFromOccurrenceId },
    ...{ text, textUnreadable, schedule, reminderStatus },
    queuedAt: occurrence.queuedAt ?? scheduledForUtc,
  };
}
