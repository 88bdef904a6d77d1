import { systemClock } from '../../shared/clock.ts';
import { contentServer } from '../base/releaseSettings.ts';
import { createProactiveBundle } from '../companion/proactiveBundle.ts';
import { ProactiveCompanionAdapter } from '../companion/proactiveCompanionAdapter.ts';
import type { Application } from './application.ts';

/** The pet speaks first only while nobody and nothing else wants its attention. */
export function connectProactiveCompanion(application: Application): ProactiveCompanionAdapter {
  const { desktop, log, config, pet, getLanguage, features, push, resources } = application;
  const { app, powerMonitor } = desktop;
  const { conversation, personalReminders, restScreen } = features;
  return new ProactiveCompanionAdapter({
    createBundle: (isHandBusy) =>
      createProactiveBundle({
        contentRoot: resources.contentRoot,
        userDataDirectory: app.getPath('userData'),
        locale: app.getLocale(),
        version: app.getVersion(),
        contentServer,
        clock: systemClock,
        getTimeZone: () => app.getSystemTimeZone(),
        getLanguage,
        isOccupied: () =>
          isHandBusy() || conversation.isBusy() || restScreen.isUp() || personalReminders.hasPersonalReminderConflict(),
        pet,
        checkInSwitch: config,
        powerEvents: powerMonitor,
        push: (prompt) => push('pet:proactivePrompt', prompt),
        log,
      }),
  });
}
