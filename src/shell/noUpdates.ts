import { Emitter } from '../shared/emitter.ts';
import type { AutoUpdater, AutoUpdaterEvents } from './desktop.ts';

/** For installations without an update server: every check finds nothing new. */
export class NoUpdates extends Emitter<AutoUpdaterEvents> implements AutoUpdater {
  autoDownload = false;
  autoInstallOnAppQuit = false;
  readonly #version: string;

  constructor(version: string) {
    super();
    this.#version = version;
  }

  async checkForUpdates(): Promise<void> {
    this.emit('checking-for-update');
    this.emit('update-not-available', { version: this.#version });
  }

  quitAndInstall(): void {
    throw new Error('There is no update to install');
  }
}
