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

export interface InstallRootOptions {
  readonly rootDirectory: string;
  readonly trustedKeys: TrustedSigningKeys;
  readonly log: Pick<Log, 'logError'>;
  readonly disk: PatientDisk;
}

/** A plugin that was moved out of the way, or a lock that nobody got. */
const discarded = /^\.(uninstall|install-lock)-[0-9a-f-]{36}$/;

/** The folder of all installed plugins. What is damaged or strange in it costs its own plugin at most, and the log names it. */
export class InstallRoot {
  readonly #given: InstallRootOptions;
  readonly #plugins: string;
  /** The lock refuses whoever comes second. That is for other programs, not for our own parts. */
  readonly #queue = new SerialQueue();
  /** Each is logged once a run. */
  readonly #told = new Set<string>();

  constructor(given: InstallRootOptions) {
    this.#given = given;
    this.#plugins = join(given.rootDirectory, 'plugins');
  }

  folderOf(pluginId: string): PluginFolder {
    const { trustedKeys, disk } = this.#given;
    return new PluginFolder(join(this.#plugins, pluginId), pluginId, { trustedKeys, disk, tell: this.#tell });
  }

  /** Fails for a damaged plugin. Needs neither the lock nor room on the disk: tidying up may fail. */
  async read(pluginId: string): Promise<InstalledPluginSnapshot | null> {
    return this.#queue.run(async () => {
      const found = await this.#look(pluginId);
      if (found.leftovers.length || this.#findDiscarded().length) {
        await this.#whileLocked(() => this.folderOf(pluginId).recover()).catch(this.#tell);
      }
      return found.snapshot;
    });
  }

  /**
   * Nobody else changes anything meanwhile, and what was cut short before is finished or undone. `replacesDamaged`: a
   * damaged plugin is removed, instead of keeping the change from happening.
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
        const found = await this.#look(pluginId).catch(async (damage) => {
          if (!replacesDamaged) throw damage;
          await this.remove(pluginId);
          return nothingFound;
        });
        await this.folderOf(pluginId).clean(found);
        return change(found);
      });
    });
  }

  /** From the renaming on the plugin is gone, whole. */
  async remove(pluginId: string): Promise<void> {
    const { rootDirectory, disk } = this.#given;
    await disk.rename(join(this.#plugins, pluginId), join(rootDirectory, `.uninstall-${randomUUID()}`));
    await this.#removeDiscarded();
  }

  async #look(pluginId: string): Promise<FoundPlugin> {
    this.#nameStrangers();
    try {
      return await this.folderOf(pluginId).look();
    } catch (cause) {
      const path = join(this.#plugins, pluginId);
      const damage =
        cause instanceof PluginInstallV1Error
          ? cause
          : new PluginInstallV1Error('INSTALLED_STATE_INVALID', '已安装插件不可读', { cause, path });
      this.#tell(damage);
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

  /** What cannot be removed now is in nobody's way, and goes next time. */
  async #removeDiscarded(): Promise<void> {
    const { rootDirectory, disk } = this.#given;
    try {
      const names = this.#findDiscarded();
      if (!names.length) return;
      // After a power cut a plugin must not be back in its place with half of its files.
      await disk.flushFolder(this.#plugins);
      await disk.flushFolder(rootDirectory);
      for (const name of names) await disk.removeFolder(join(rootDirectory, name));
      await disk.flushFolder(rootDirectory);
    } catch (error) {
      this.#given.log.logError('plugins.uninstalledFilesStay', error);
    }
  }

  #nameStrangers(): void {
    if (!statusOf(this.#plugins)) return;
    for (const entry of readdirSync(this.#plugins, { withFileTypes: true })) {
      if (entry.isDirectory() && dottedNamePattern.test(entry.name)) continue;
      const path = join(this.#plugins, entry.name);
      this.#tell(new PluginInstallV1Error('INSTALLED_STATE_INVALID', '插件安装根目录包含未知条目', { path }));
    }
  }

  readonly #tell = (error: unknown): void => {
    const { path, message, cause } = error as { path?: string; message?: string; cause?: unknown };
    const what = `${message} ${path}`;
    if (this.#told.has(what)) return;
    this.#told.add(what);
    this.#given.log.logError('plugins.installFolderDamaged', error, { path, reason: cause });
  };
}
