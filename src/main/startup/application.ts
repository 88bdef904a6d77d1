import { join } from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { Emitter } from '../../shared/emitter.ts';
import type { Language } from '../../shared/values.ts';
import type { Desktop } from '../../shell/desktop.ts';
import { initConfigStore } from '../config/configStore.ts';
import type { DiagnosticLog } from '../diagnosticLog/diagnosticLog.ts';
import { providerPresets } from '../modelProviders/presets.ts';
import { PetWindowController } from '../petWindow/petWindowController.ts';
import { createFeatureHandles } from '../ports/handles.ts';
import { Updater } from '../updater/updater.ts';
import { FramedWindows } from '../windows/framedWindows.ts';
import { OpenWindows } from '../windows/openWindows.ts';
import { FeatureResources } from './featureResources.ts';
import { petIsDrawn } from './petIsDrawn.ts';
import { choosePlatform, type FetchingPlugins } from './plugins.ts';
import { patrolDurationMs, type Run } from './run.ts';

/** For animations and delays: setting the system's time does not change it. */
export const steadyClock: Clock = { ...systemClock, now: () => performance.now() };

/** Makes the objects that the steps of the start share. Nothing runs yet. */
export function composeApplication(given: {
  desktop: Desktop;
  run: Run;
  log: DiagnosticLog;
  /** Whether the pet ran on this machine before. */
  hasPriorLaunch: boolean;
  /** The module that fetches plugins. Undefined when all plugins come with the application. */
  fetching: FetchingPlugins | undefined;
}) {
  const { desktop, run, log, hasPriorLaunch, fetching } = given;
  const { app, screen, safeStorage } = desktop;

  const config = initConfigStore({
    userDataDirectory: app.getPath('userData'),
    hasPriorLaunch,
    presets: providerPresets,
    safeStorage,
    system: app,
  });
  const getLanguage = () => config.resolveEffectiveLanguage();
  const languageChanges = new Emitter<{ changed: [Language] }>();

  const windows = new OpenWindows({
    desktop,
    log,
    bridgeFolder: join(app.getAppPath(), 'out/bridges'),
    developmentServer: run.developmentServer,
  });
  const { push } = windows;
  const framedWindows = new FramedWindows({ windows, getLanguage, log });
  languageChanges.on('changed', (language) => {
    framedWindows.retitleSettingsWindow(language);
    framedWindows.retitleConversationWindow(language);
  });
  const pet = new PetWindowController({
    screen,
    windows,
    push,
    positions: config,
    log,
    clock: steadyClock,
    random: Math.random,
    patrolDurationMs: patrolDurationMs(run.environment),
  });

  const updater = new Updater({
    app,
    autoUpdater: desktop.autoUpdater,
    clock: steadyClock,
    log,
    publish: (status) => push('update:status', status),
  });

  const { platform, resources } = choosePlatform({
    ...{ desktop, run, log, hasPriorLaunch, fetching },
    petIsDrawn: () => petIsDrawn({ pet }),
    resources: new FeatureResources({ app, run, areFetched: fetching !== undefined }),
  });

  return {
    desktop,
    run,
    log,
    config,
    getLanguage,
    languageChanges,
    windows,
    push,
    framedWindows,
    pet,
    updater,
    resources,
    platform,
    /** Resolves when all features are connected and can be called, whether they run yet or not. */
    connected: Promise.withResolvers<void>(),
    features: createFeatureHandles(platform.answering),
  };
}

export type Application = ReturnType<typeof composeApplication>;
