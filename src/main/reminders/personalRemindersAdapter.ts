import { join } from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { Emitter, together } from '../../shared/emitter.ts';
import type { ReminderDeliveryEvent, ReminderEvent } from '../../shared/reminders.ts';
import { asOne } from '../base/asOne.ts';
import type { Disk } from '../base/disk.ts';
import type { Log } from '../base/log.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import type { Port } from '../ports/table.ts';
import { ReminderDeliveryQueue } from './deliveryQueue.ts';
import { ReminderNotificationPresenter, type ReminderNotificationPresenterGiven } from './notificationPresenter.ts';
import { ReminderService } from './reminderService.ts';
import type { WakeUps } from './scheduler.ts';
import { ReminderStorage, type ReminderStorageGiven } from './store/reminderStorage.ts';

/** How often a store that was locked at the start is tried again. */
const lateOpeningMs = 15 * 60_000;

type ReminderPort = Port<'personalReminders'>;

export interface ReminderRuntimeGiven extends Omit<ReminderNotificationPresenterGiven, 'onError'> {
  userDataDirectory: string;
  /** The system's secret storage. */
  secrets: ReminderStorageGiven['secrets'];
  /** The zone of the machine at this moment. */
  timeZone: () => string;
  powerEvents: WakeUps;
  /** Shows the pet and gives it the keyboard focus. */
  focusPet: () => void;
  /** Shows a hidden pet without taking the keyboard focus. */
  showPet: () => void;
  log: Log;
  clock?: Clock;
  disk?: Disk;
}

/** Opens the store and builds the service and the delivery on it. */
export async function createReminderRuntime(given: ReminderRuntimeGiven) {
  const { log, clock = systemClock, timeZone, powerEvents, focusPet, showPet } = given;
  const storage = await ReminderStorage.initialize({
    directory: join(given.userDataDirectory, 'reminders'),
    secrets: given.secrets,
    now: () => clock.now(),
    disk: given.disk,
    onLocked: (error) => log.logError('reminders.storageLocked', error),
    onUnlocked: () => delivery.start(),
    onDamage: (error, id) => log.logError('reminders.damaged', error, { id }),
    onLateFailure: (error) => log.logError('reminders.upkeepFailed', error),
  });
  const notification = new ReminderNotificationPresenter({
    ...given,
    onError: (error, occurrenceId) => log.logError('reminders.notificationFailed', error, { occurrenceId }),
  });
  const delivery = new ReminderDeliveryQueue({
    ...{ storage, notification, focusPet, showPet, powerEvents, clock, timeZone },
    onError: (scope, error, occurrenceId) =>
      log.logError('reminders.deliveryFailed', error, { scope, ...(occurrenceId && { occurrenceId }) }),
  });
  const service = new ReminderService({
    ...{ storage, clock, timeZone },
    onDataChanged: () => delivery.notifyDataChanged(),
    onError: (error) => log.logError('reminders.changeFailed', error),
  });
  const openLate = () => void storage.openLate();
  const stopTrying = together(
    powerEvents.on('resume', openLate),
    powerEvents.on('unlock-screen', openLate),
    clock.every(lateOpeningMs, openLate),
  );
  return {
    service,
    delivery,
    start: () => delivery.start(),
    async shutdown() {
      stopTrying();
      try {
        await delivery.shutdown();
      } finally {
        service.shutdown();
        storage.shutdown();
      }
    },
  };
}

/** Personal reminders as a feature that can be switched off. Listeners stay subscribed meanwhile. */
export class PersonalRemindersAdapter extends SwitchableFeature<ReminderPort & { end(): Promise<void> }> {
  constructor(given: {
    createRuntime: () => ReturnType<typeof createReminderRuntime>;
    storeNotificationPreviewEnabled: (enabled: boolean) => void;
  }) {
    const listeners = new Emitter<{ reminder: [ReminderEvent]; delivery: [ReminderDeliveryEvent] }>();
    const always: Pick<ReminderPort, 'subscribeReminderEvents' | 'subscribeDeliveryEvents'> = {
      subscribeReminderEvents: (listener) => listeners.on('reminder', listener),
      subscribeDeliveryEvents: (listener) => listeners.on('delivery', listener),
    };
    super({
      always,
      async start() {
        const { service, delivery, start, shutdown } = await given.createRuntime();
        const unsubscribe = together(
          service.subscribeReminderEvents((event) => listeners.emit('reminder', event)),
          delivery.subscribeDeliveryEvents((event) => listeners.emit('delivery', event)),
        );
        start();
        const here = {
          ...always,
          isAvailable: () => true,
          setNotificationPreviewEnabled: async (enabled: boolean) => given.storeNotificationPreviewEnabled(enabled),
          end() {
            unsubscribe();
            return shutdown();
          },
        };
        return asOne(here, service, delivery);
      },
      stop: (running) => running.end(),
    });
  }
}
