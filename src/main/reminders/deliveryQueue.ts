import type { Clock } from '../../shared/clock.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import { AppError } from '../../shared/errors.ts';
import type { ReminderDelivery, ReminderDeliveryEvent, ReminderResult } from '../../shared/reminders.ts';
import type { Port } from '../ports/table.ts';
import type { ReminderNotificationPresenter } from './notificationPresenter.ts';
import { ReminderScheduler, type WakeUps } from './scheduler.ts';
import type { ReminderOccurrence } from './store/records.ts';
import type { ReminderRepository } from './store/reminderRepository.ts';
import type { ReminderStorage } from './store/reminderStorage.ts';

/** The pet speaks of nothing else when a reminder comes within this time. */
const nearMs = 300_000;

export interface ReminderDeliveryQueueOptions {
  storage: Pick<ReminderStorage, 'getStatus' | 'getRepository'>;
  notification: Pick<ReminderNotificationPresenter, 'show' | 'shutdown'>;
  /** Brings the pet, wherever it is. */
  focusPet: () => void;
  /** Shows a pet that is hidden, and leaves the keyboard to whoever has it. */
  showPet: () => void;
  powerEvents: WakeUps;
  clock: Clock;
  timeZone: () => string;
  onError: (scope: string, error: unknown, occurrenceId?: string) => void;
}

/** Due reminders, from the moment they come until the user has answered, whatever happens to the application. */
export class ReminderDeliveryQueue implements Partial<Port<'personalReminders'>> {
  readonly #options: ReminderDeliveryQueueOptions;
  readonly #listeners = new Emitter<{ event: [ReminderDeliveryEvent] }>();
  #revision = 0;
  #scheduler: ReminderScheduler | undefined;
  #isStopped = false;

  constructor(options: ReminderDeliveryQueueOptions) {
    this.#options = options;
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
      const { storage } = this.#options;
      if (storage.getStatus().state === 'missing') return { items: [] };
      return { items: waitingIn(this.#existing()) };
    });
  }

  completeDelivery(occurrenceId: string): Promise<ReminderResult<{ status: 'completed' }>> {
    return this.#answer('complete', () => {
      if (!this.#existing().closeOccurrencePresentation(occurrenceId, this.#now())) throw answeredBefore();
      this.#emit('queue-changed', occurrenceId);
      return { status: 'completed' };
    });
  }

  snoozeDelivery(occurrenceId: string): Promise<ReminderResult<{ status: 'snoozed' }>> {
    return this.#answer('snooze', async () => {
      const occurrence = this.#waiting(occurrenceId);
      await this.#ensureScheduler()?.snoozeOccurrence(occurrence);
      this.#emit('queue-changed', occurrenceId);
      return { status: 'snoozed' };
    });
  }

  /** Not only this time: the reminder is over. */
  cancelDelivery(occurrenceId: string): Promise<ReminderResult<{ status: 'cancelled' }>> {
    return this.#answer('cancel', async () => {
      const { reminderId } = this.#waiting(occurrenceId);
      const repository = this.#existing();
      const { revision } = repository.getReminder(reminderId) ?? { revision: 0 };
      repository.cancelReminder(reminderId, revision, this.#now());
      await this.notifyDataChanged();
      this.#emit('queue-changed', occurrenceId);
      return { status: 'cancelled' };
    });
  }

  hasPersonalReminderConflict(): boolean {
    const { storage, clock, onError } = this.#options;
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
    this.#options.notification.shutdown();
  }

  /** There is none as long as nobody ever made a reminder. */
  #ensureScheduler(): ReminderScheduler | undefined {
    const { storage, clock, timeZone, powerEvents, onError } = this.#options;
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

  /** It is in the queue for good before anybody hears of it. */
  #deliver(occurrence: ReminderOccurrence, repository: ReminderRepository): void {
    const { notification, focusPet, showPet, onError } = this.#options;
    const { occurrenceId, claimedAt } = occurrence;
    repository.queueOccurrencePresentation(occurrenceId, claimedAt!, this.#now());
    const queued = repository.getOccurrence(occurrenceId);
    // The user may have changed the reminder since, or answered after an attempt that did not come to its end.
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
    const occurrence = this.#existing().getOccurrence(occurrenceId);
    if (occurrence?.presentationState !== 'pending') throw answeredBefore();
    return occurrence;
  }

  #existing(): ReminderRepository {
    const { storage } = this.#options;
    const repository = storage.getRepository();
    if (repository) return repository;
    throw new AppError(storage.getStatus().state === 'locked' ? 'REMINDER_STORAGE_LOCKED' : 'REMINDER_NOT_FOUND');
  }

  #now(): string {
    return new Date(this.#options.clock.now()).toISOString();
  }

  #emit(type: ReminderDeliveryEvent['type'], occurrenceId?: string): void {
    this.#revision++;
    this.#listeners.emit('event', { revision: this.#revision, type, ...(occurrenceId && { occurrenceId }) });
  }

  async #answer<Success>(scope: string, act: () => Success | Promise<Success>): Promise<ReminderResult<Success>> {
    try {
      return { ok: true, ...(await act()) };
    } catch (error) {
      if (error instanceof AppError) return { ok: false, error: { code: error.code } };
      this.#options.onError(scope, error);
      return { ok: false, error: { code: 'UNKNOWN' } };
    }
  }
}

const answeredBefore = () => new AppError('REMINDER_REVISION_CONFLICT');

const waitingIn = (repository: ReminderRepository): ReminderDelivery[] =>
  repository.listPendingPresentations().flatMap((occurrence) => toDelivery(occurrence, repository) ?? []);

/** None for a reminder that is damaged. */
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
