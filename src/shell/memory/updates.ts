/*
 * Simulates checking, downloading and installing an update, with events in a fixed order. A check
 * ends in an error, in no update or in an offer, which is downloaded at once if `autoDownload` is
 * on. Installing means setting `installed` when the app emits `will-quit`.
 */
import { Emitter } from '../../shared/emitter.ts';
import type { App, AutoUpdater, AutoUpdaterEvents, UpdateInfo } from '../desktop.ts';

/** Plays the update service: a test says which version it has, and what goes wrong. */
export class MemoryUpdates extends Emitter<AutoUpdaterEvents> implements AutoUpdater {
  autoDownload = true;
  autoInstallOnAppQuit = true;
  /** What the service offers, if anything. */
  offered: UpdateInfo | undefined;
  /** Set when the service cannot be reached. */
  failure: Error | undefined;
  checks = 0;
  installed: UpdateInfo | undefined;
  readonly #app: App;
  #downloaded: UpdateInfo | undefined;

  constructor(app: App) {
    super();
    this.#app = app;
    app.on('will-quit', () => {
      if (this.autoInstallOnAppQuit) this.installed ??= this.#downloaded;
    });
  }

  async checkForUpdates(): Promise<void> {
    this.checks++;
    this.emit('checking-for-update');
    await undefined;
    if (this.failure) {
      this.emit('error', this.failure);
      // The failure reaches callers twice, as an event and as a rejected promise.
      throw this.failure;
    }
    if (!this.offered) {
      this.emit('update-not-available', { version: this.#app.getVersion() });
      return;
    }
    this.emit('update-available', this.offered);
    if (this.autoDownload) this.download(this.offered);
  }

  quitAndInstall(): void {
    // Installation happens in the `will-quit` listener, so the flag must be on before quitting. If
    // a `before-quit` listener holds the quit, nothing is installed yet.
    this.autoInstallOnAppQuit = true;
    this.#app.quit();
  }

  download(update: UpdateInfo): void {
    for (const percent of [50, 100]) {
      this.emit('download-progress', { percent, transferred: percent * 10, total: 1000, bytesPerSecond: 1000 });
    }
    this.#downloaded = update;
    this.emit('update-downloaded', update);
  }
}
