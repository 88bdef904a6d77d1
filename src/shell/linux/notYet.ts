/** Facilities that the host does not offer yet. */

import { Emitter } from '../../shared/emitter.ts';
import type { AutoUpdaterEvents, Desktop, NotificationEvents, PowerEvents, TrayEvents } from '../desktop.ts';

/**
 * Stands in where no harmless answer exists. The return type `never` lets it fit methods of any
 * result.
 */
const absent = (): never => {
  throw new Error('This part of the desktop is not there yet');
};

/**
 * Accepts the calls of a tray and shows nothing. Listeners can be attached, but nothing here emits
 * an event.
 */
class NoTray extends Emitter<TrayEvents> {
  setToolTip(): void {}
  setTitle(): void {}
  setContextMenu(): void {}
  destroy(): void {}
}

class NoNotification extends Emitter<NotificationEvents> {
  close(): void {}
}

class NoUpdates extends Emitter<AutoUpdaterEvents> {
  autoDownload = false;
  autoInstallOnAppQuit = false;
  async checkForUpdates(): Promise<void> {}
  quitAndInstall(): void {}
}

/**
 * `satisfies` checks the members against `Desktop` and keeps their own types, so a user of this
 * object still sees which parts it has.
 */
export const notYet = {
  dialog: {
    // Answers as if the user had cancelled: with `cancelId` 2 it resolves to 2, without one to 0.
    showMessageBox: async (_, { cancelId = 0 }) => cancelId,
    showSaveDialog: async () => null,
    showOpenFolderDialog: async () => null,
  },
  tray: { create: () => new NoTray() },
  clipboard: { writeText() {} },
  shell: { openExternal: async () => {}, openPath: async () => '', showItemInFolder() {} },
  safeStorage: {
    // Both questions about encryption are answered with no, so a caller that asks first never runs
    // into the errors of `absent`.
    isEncryptionAvailable: () => false,
    encryptString: absent,
    decryptString: absent,
    isAsyncEncryptionAvailable: async () => false,
    encryptStringAsync: absent,
    decryptStringAsync: absent,
  },
  powerMonitor: new Emitter<PowerEvents>(),
  globalShortcut: { register: () => false, unregister() {} },
  notifications: { isSupported: () => false, show: () => new NoNotification() },
  utilityProcess: { fork: absent },
  autoUpdater: new NoUpdates(),
} satisfies Partial<Desktop>;
