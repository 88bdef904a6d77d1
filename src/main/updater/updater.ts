import type { Clock } from '../../shared/clock.ts';
import type { UpdateStatus } from '../../shared/config.ts';
import { type Off, together } from '../../shared/emitter.ts';
import { failures } from '../../shared/i18n/failures.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { App, AutoUpdater, UpdateInfo } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import { UpdaterStatusMachine } from './updaterStatusMachine.ts';

const firstCheckMs = 30_000;
const updateCheckIntervalMs = 30 * 60 * 1000;

export interface UpdaterGiven {
  app: Pick<App, 'isPackaged' | 'getVersion'>;
  autoUpdater: AutoUpdater;
  clock: Clock;
  log: Log;
  /** Tells every window. */
  publish: (status: UpdateStatus) => void;
}

/** Looks for a newer version, lets it download, and installs it when the user asks for it or quits. */
export class Updater {
  readonly #given: UpdaterGiven;
  readonly #status = new UpdaterStatusMachine();

  constructor(given: UpdaterGiven) {
    this.#given = given;
  }

  /** Starts the regular checks, unless the application runs from its source folder. */
  setupUpdater(): Off {
    const { app, autoUpdater, clock } = this.#given;
    autoUpdater.autoDownload = true;
    autoUpdater.autoInstallOnAppQuit = true;
    const ends = this.#listen(autoUpdater);
    const check = () => void this.requestUpdateCheck();
    if (app.isPackaged) ends.push(clock.after(firstCheckMs, check), clock.every(updateCheckIntervalMs, check));
    return together(...ends);
  }

  getStatus(): UpdateStatus {
    return this.#status.current;
  }

  /** Resolves when the check is over. Does nothing while an update is being downloaded or waits to be installed. */
  async requestUpdateCheck(): Promise<void> {
    if (!this.#status.canCheck) return;
    const { app, autoUpdater, log } = this.#given;
    this.#publishUpdateStatus({ state: 'checking' });
    if (!app.isPackaged) return this.#publishUpdateStatus({ state: 'not-available', version: app.getVersion() });
    try {
      await autoUpdater.checkForUpdates();
    } catch (error) {
      log.logError('updater.checkFailed', error);
      this.#publishUpdateStatus({ state: 'error', message: messageOf(error) });
    }
  }

  /** Quits the application and installs the update. */
  install(): void {
    if (!this.#status.canInstall) throw new Error(failures.updateNotDownloaded.said);
    this.#given.autoUpdater.quitAndInstall();
  }

  #listen(autoUpdater: AutoUpdater): Off[] {
    const publish = (status: UpdateStatus) => this.#publishUpdateStatus(status);
    return [
      autoUpdater.on('checking-for-update', () => {
        if (this.#status.current.state !== 'checking') publish({ state: 'checking' });
      }),
      autoUpdater.on('update-available', (info) => publish({ state: 'available', ...describe(info) })),
      autoUpdater.on('update-not-available', ({ version }) => publish({ state: 'not-available', version })),
      autoUpdater.on('download-progress', ({ percent, transferred, total, bytesPerSecond }) =>
        publish({ state: 'downloading', percent, transferred, total, bytesPerSecond }),
      ),
      autoUpdater.on('update-downloaded', (info) => publish({ state: 'downloaded', ...describe(info) })),
      autoUpdater.on('error', (error) => {
        this.#given.log.logError('updater.error', error);
        publish({ state: 'error', message: messageOf(error) });
      }),
    ];
  }

  #publishUpdateStatus(next: UpdateStatus): void {
    const { state } = this.#status.current;
    if (!this.#status.transition(next)) {
      console.warn(`[updater] 忽略非法状态转换：${state} -> ${next.state}`);
      return;
    }
    this.#given.log.logInfo('updater.state', {
      state: next.state,
      ...('version' in next && { version: next.version }),
    });
    this.#given.publish(next);
  }
}

function describe({ version, releaseNotes }: UpdateInfo): { version: string; notes?: string } {
  const notes = releaseNotesText(releaseNotes);
  return notes === undefined ? { version } : { version, notes };
}

function releaseNotesText(notes: UpdateInfo['releaseNotes']): string | undefined {
  if (!Array.isArray(notes)) return notes ?? undefined;
  return notes
    .map(({ note }) => note)
    .filter(Boolean)
    .join('\n');
}
