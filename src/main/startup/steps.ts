import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { together } from '../../shared/emitter.ts';
import { systemDisk } from '../base/disk.ts';
import { pluginAssetScheme } from '../characterImages/pluginAssetProtocolHandler.ts';
import { TrayMenu } from '../menus/trayMenu.ts';
import { answerWindows, letPagesIn } from './answerWindows.ts';
import type { Application } from './application.ts';
import { featureSteps } from './featureSteps.ts';
import { featureRows } from './features.ts';
import { goThroughProxy } from './proxy.ts';
import type { StartSequence, StartStep } from './startSequence.ts';

/** Before anything is asked of the internet, and until the very end. */
const findTheWayOut: StartStep<Application> = ({ run }) => {
  goThroughProxy(run.environment);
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
  // Somebody may be typing elsewhere.
  pet.showPetInactive();
  return together(...ends);
};

/** Nobody holds the pet while the machine sleeps. */
const putPetDownForSleep: StartStep<Application> = ({ desktop: { powerMonitor }, pet }) => {
  return together(
    powerMonitor.on('suspend', () => pet.cancelPetLift()),
    powerMonitor.on('lock-screen', () => pet.cancelPetLift()),
  );
};

/** `whenStarted`: waits for a feature that is on its way. */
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

const bringFetchedPluginsBack: StartStep<Application> = (application) => {
  void application.platform.complete();
};

/** The user data of earlier versions could be listed by everybody. A folder that somebody has chosen stays as it is. */
const closeUserData: StartStep<Application> = ({ desktop, run }) => {
  if (!run.environment.VANTREL_USER_DATA_DIR) systemDisk.setMode(desktop.app.getPath('userData'), 0o700);
};

const tellOfMissingSandbox: StartStep<Application> = ({ desktop, log }) => {
  if (desktop.app.hasSandbox()) return;
  console.error('This system does not let pages and plugins run in a sandbox.');
  log.logInfo('app.withoutSandbox');
};

const lookForUpdates: StartStep<Application> = ({ updater }) => updater.setupUpdater();

/**
 * The start, in its order. The pet comes as early as it can: whatever takes
 * its time or fails after it, the pet and the tray are there. All of them end
 * at the same time.
 */
export function startSteps(sequence: StartSequence): StartStep<Application>[] {
  const features = featureSteps(featureRows, sequence);
  return [
    findTheWayOut,
    closeUserData,
    serveCharacterImages,
    answerWindows,
    // Its page takes longer to load than the features to connect.
    showPet,
    features.connectFeatures,
    letPagesIn,
    putPetDownForSleep,
    trayStep(features),
    tellOfMissingSandbox,
    lookForUpdates,
    bringFetchedPluginsBack,
    features.startFeatures,
  ];
}
