import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { PatientDisk } from '../../../base/disk.ts';
import type { Log } from '../../../base/log.ts';
import { statusOf } from '../../../base/realFile.ts';
import { SerialQueue } from '../../../base/serialQueue.ts';
import { dottedNamePattern } from '../../base/dottedName.ts';
import type { InstalledPluginSnapshot } from '../../base/installedPlugin.ts';
import type { TrustedSigningKeys } from '../packageFormat.ts';
import { ensurePrivateInstallDirectory } from './installFiles.ts';
import { PluginInstallV1Error } from './installFormat.ts';
import { withInstallLock } from './installLock.ts';
import { type FoundPlugin, nothingFound, PluginFolder } from './pluginFolder.ts';

export interface InstallRootGiven {
  readonly rootDirectory: string;
  readonly trustedKeys: TrustedSigningKeys;
  readonly log: Pick<Log, 'logError'>;
  readonly disk: PatientDisk;
}

/** Folders that wait for their removal: uninstalled plugins, and locks that were never taken. */
const discarded = /^\.(uninstall|install-lock)-[0-9a-f-]{36}$/;

/** The folder of all installed plugins. Damaged and unknown files are logged, and affect no other plugin. */
export class InstallRoot {
  readonly #given: InstallRootGiven;
  readonly #plugins: string;
  /** Our own operations wait for each other here. The lock, which refuses instead, is for other processes. */
  readonly #queue = new SerialQueue();
  /** What was logged already: each problem is logged once a run. */
  readonly #reported = new Set<string>();

  constructor(given: InstallRootGiven) {
    this.#given = given;
    this.#plugins = join(given.rootDirectory, 'plugins');
  }

  folderOf(pluginId: string): PluginFolder {
    const { trustedKeys, disk } = this.#given;
    return new PluginFolder(join(this.#plugins, pluginId), pluginId, { trustedKeys, disk, report: this.#report });
  }

  /**
   * Throws for a damaged plugin. Needs neither the lock nor free disk space: errors while tidying up are only logged.
   */
  async read(pluginId: string): Promise<InstalledPluginSnapshot | null> {
    return this.#queue.run(async () => {
      const found = await this.#inspect(pluginId);
      if (found.leftovers.length || this.#findDiscarded().length) {
        await this.#whileLocked(() => this.folderOf(pluginId).recover()).catch(this.#report);
      }
      return found.snapshot;
    });
  }

  /**
   * Runs a change under the lock, after it has finished or undone an interrupted one. `replacesDamaged`: a damaged
   * plugin is removed, instead of making the change fail.
   */
  async whileChanging<Result>(
    pluginId: string,
    change: (found: FoundPlugin) => Promise<Result>,
    { replacesDamaged = false } = {},
  ): Promise<Result> {
    return this.#queue.run(async () => {
      await ensurePrivateInstallDirectory(this.#given.rootDirectory, this.#given.disk);
      await ensurePrivateInstallDirectory(this.#plugins, this.#given.disk);
      return this.#whileLocked(async () => {
        const found = await this.#inspect(pluginId).catch(async (damage) => {
          if (!replacesDamaged) throw damage;
          await this.remove(pluginId);
          return nothingFound;
        });
        await this.folderOf(pluginId).clean(found);
        return change(found);
      });
    });
  }

  /** Moves the plugin away by a single renaming, so it is never half there, and then deletes it. */
  async remove(pluginId: string): Promise<void> {
    const { rootDirectory, disk } = this.#given;
    await disk.rename(join(this.#plugins, pluginId), join(rootDirectory, `.uninstall-${randomUUID()}`));
    await this.#removeDiscarded();
  }

  async #inspect(pluginId: string): Promise<FoundPlugin> {
    this.#logUnknownEntries();
    try {
      return await this.folderOf(pluginId).inspect();
    } catch (cause) {
      const path = join(this.#plugins, pluginId);
      const damage =
        cause instanceof PluginInstallV1Error
          ? cause
          : new PluginInstallV1Error('INSTALLED_STATE_INVALID', '已安装插件不可读', { cause, path });
      this.#report(damage);
      throw damage;
    }
  }

  #whileLocked<Result>(operation: () => Promise<Result>): Promise<Result> {
    const { rootDirectory, disk } = this.#given;
    return withInstallLock(rootDirectory, disk, async () => {
      await this.#removeDiscarded();
      return operation();
    });
  }

  #findDiscarded(): string[] {
    const { rootDirectory } = this.#given;
    return statusOf(rootDirectory) ? readdirSync(rootDirectory).filter((name) => discarded.test(name)) : [];
  }

  /** Errors are only logged: what stays is removed the next time. */
  async #removeDiscarded(): Promise<void> {
    const { rootDirectory, disk } = this.#given;
    try {
      const names = this.#findDiscarded();
      if (!names.length) return;
      // The renaming is flushed first: a power cut must not bring a plugin back with half of its files.
      await disk.flushFolder(this.#plugins);
      await disk.flushFolder(rootDirectory);
      for (const name of names) await disk.removeFolder(join(rootDirectory, name));
      await disk.flushFolder(rootDirectory);
    } catch (error) {
      this.#given.log.logError('plugins.uninstalledFilesStay', error);
    }
  }

  #logUnknownEntries(): void {
    if (!statusOf(this.#plugins)) return;
    for (const entry of readdirSync(this.#plugins, { withFileTypes: true })) {
      if (entry.isDirectory() && dottedNamePattern.test(entry.name)) continue;
      const path = join(this.#plugins, entry.name);
      this.#report(new PluginInstallV1Error('INSTALLED_STATE_INVALID', '插件安装根目录包含未知条目', { path }));
    }
  }

  readonly #report = (error: unknown): void => {
    const { path, message, cause } = error as { path?: string; message?: string; cause?: unknown };
    const what = `${message} ${path}`;
    if (this.#reported.has(what)) return;
    this.#reported.add(what);
    this.#given.log.logError('plugins.installFolderDamaged', error, { path, reason: cause });
  };
}
