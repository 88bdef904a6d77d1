import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { together } from '../../shared/emitter.ts';
import { systemDisk } from '../base/disk.ts';
import { pluginAssetScheme } from '../characterImages/pluginAssetProtocolHandler.ts';
import { TrayMenu } from '../menus/trayMenu.ts';
import type { Application } from './application.ts';
import { featureSteps } from './featureSteps.ts';
import { featureRows } from './features.ts';
import { answerPageCalls, registerPageCalls } from './pageCalls.ts';
import { setProxyFromEnvironment } from './proxy.ts';
import type { StartSequence, StartStep } from './startSequence.ts';

/** Comes before any request. Stays in force during the shutdown, which may make requests too. */
const setProxy: StartStep<Application> = ({ run }) => {
  setProxyFromEnvironment(run.environment);
};

const serveCharacterImages: StartStep<Application> = (application) => {
  application.desktop.protocol.handle(pluginAssetScheme, (request) => application.resources.images.handle(request));
};

const showPet: StartStep<Application> = ({ desktop, pet, windows }) => {
  const ends = [
    desktop.app.on('second-instance', () => pet.createPetWindow()),
    desktop.app.on('activate', () => {
      if (windows.count() === 0) pet.createPetWindow();
    }),
  ];
  // Without the keyboard's focus: somebody may be typing elsewhere.
  pet.showPetInactive();
  return together(...ends);
};

/** The pet is put down when the machine sleeps or is locked: nobody holds it then. */
const putPetDownForSleep: StartStep<Application> = ({ desktop: { powerMonitor }, pet }) => {
  return together(
    powerMonitor.on('suspend', () => pet.cancelPetLift()),
    powerMonitor.on('lock-screen', () => pet.cancelPetLift()),
  );
};

/** `whenStarted` resolves when a feature runs, or is known not to. */
const trayStep = ({ whenStarted }: ReturnType<typeof featureSteps>): StartStep<Application> =>
  async function showTray(application) {
    const { desktop, features, pet, framedWindows, updater, getLanguage, log } = application;
    const tray = new TrayMenu({
      desktop,
      icon: await readFile(join(desktop.app.getAppPath(), 'resources/icons/tray-32.png')),
      features,
      actions: {
        togglePetWindow: () => pet.togglePetWindow(),
        openSettingsWindow: (target) => framedWindows.openSettingsWindow(target),
        requestUpdateCheck: () => updater.requestUpdateCheck(),
      },
      whenStarted: (name) => whenStarted(application, name),
      log,
      language: getLanguage(),
    });
    const off = application.languageChanges.on('changed', (language) => tray.rebuildTrayMenu(language));
    return () => {
      off();
      tray.dispose();
    };
  };

const startFetchedPlugins: StartStep<Application> = (application) => {
  void application.platform.complete();
};

/** Earlier versions left the folder readable for other users. A folder that somebody has chosen stays as it is. */
const restrictUserData: StartStep<Application> = ({ desktop, run }) => {
  if (!run.environment.VANTREL_USER_DATA_DIR) systemDisk.setMode(desktop.app.getPath('userData'), 0o700);
};

const logMissingSandbox: StartStep<Application> = ({ desktop, log }) => {
  if (desktop.app.hasSandbox()) return;
  console.error('This system does not let pages and plugins run in a sandbox.');
  log.logInfo('app.withoutSandbox');
};

const lookForUpdates: StartStep<Application> = ({ updater }) => updater.setupUpdater();

/**
 * The steps of the start, in order. The pet comes as early as possible: what is slow or fails after it does not keep
 * pet and tray away.
 */
export function startSteps(sequence: StartSequence): StartStep<Application>[] {
  const features = featureSteps(featureRows, sequence);
  return [
    setProxy,
    restrictUserData,
    serveCharacterImages,
    registerPageCalls,
    // Before the features: the page loads while they are connected.
    showPet,
    features.connectFeatures,
    answerPageCalls,
    putPetDownForSleep,
    trayStep(features),
    logMissingSandbox,
    lookForUpdates,
    startFetchedPlugins,
    features.startFeatures,
  ];
}
