import { autoUpdater } from 'electron-updater';
import type { AutoUpdater } from '../desktop.ts';

const events: NodeJS.EventEmitter = autoUpdater;

/** Updates from the server that the package names. electron-updater verifies what it downloads. */
export const packageUpdates: AutoUpdater = {
  on(event, listener) {
    events.on(event, listener);
    return () => void events.off(event, listener);
  },
  set autoDownload(on: boolean) {
    autoUpdater.autoDownload = on;
  },
  set autoInstallOnAppQuit(on: boolean) {
    autoUpdater.autoInstallOnAppQuit = on;
  },
  checkForUpdates: async () => void (await autoUpdater.checkForUpdates()),
  quitAndInstall: () => autoUpdater.quitAndInstall(),
};
