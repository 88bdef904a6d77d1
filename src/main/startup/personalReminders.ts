import { createReminderRuntime, PersonalRemindersAdapter } from '../reminders/personalRemindersAdapter.ts';
import type { Application } from './application.ts';

/** Connects the reminders with the system's notifications, which lead to the pet. */
export function connectPersonalReminders(application: Application): PersonalRemindersAdapter {
  const { desktop, log, config, pet, features, getLanguage } = application;
  const { app, safeStorage, powerMonitor, notifications } = desktop;
  return new PersonalRemindersAdapter({
    createRuntime: () =>
      createReminderRuntime({
        userDataDirectory: app.getPath('userData'),
        secrets: safeStorage,
        timeZone: () => app.getSystemTimeZone(),
        powerEvents: powerMonitor,
        notifications,
        focusPet: () => pet.createPetWindow(),
        showPet() {
          // The rest screen brings the pet back itself when the break ends.
          if (!features.restScreen.isUp() && !pet.getPetWindow()?.isVisible()) pet.showPetInactive();
        },
        getLanguage,
        getPetName: () => config.getShownPetName(),
        getPreviewEnabled: () => config.getPublicConfig().reminderNotificationPreviewEnabled,
        log,
      }),
    storeNotificationPreviewEnabled: (enabled) => config.storeNotificationPreviewEnabled(enabled),
  });
}
