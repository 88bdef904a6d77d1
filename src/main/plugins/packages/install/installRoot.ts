import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { PatientDisk } from '../../../base/disk.ts';
import type { Log } from '../../../base/log.ts';
import { SerialQueue } from '../../../base/serialQueue.ts';
import { dottedNamePattern } from '../../base/dottedName.ts';
import type { TrustedSigningKeys } from '../packageFormat.ts';
import { ensurePrivateInstallDirectory } from './installFiles.ts';
import { PluginInstallV1Error } from './installFormat.ts';
import { withInstallLock } from './installLock.ts';
import { PluginFolder, type Recovered } from './pluginFolder.ts';

export interface InstallRootOptions {
  readonly rootDirectory: string;
  readonly trustedKeys: TrustedSigningKeys;
  readonly log: Pick<Log, 'logError'>;
  readonly disk: PatientDisk;
}

/** A plugin that was moved out of the way. Only its files are still there. */
const uninstalled = /^\.uninstall-[0-9a-f-]{36}$/;

/** The folder of all installed plugins. One file in it that is damaged or strange stops everything, and the log names it. */
export class InstallRoot {
  readonly #given: InstallRootOptions;
  readonly #plugins: string;
  /** The lock refuses whoever comes second. That is for other programs, not for our own parts. */
  readonly #queue = new SerialQueue();

  constructor(given: InstallRootOptions) {
    this.#given = given;
    this.#plugins = join(given.rootDirectory, 'plugins');
  }

  folderOf(pluginId: string): PluginFolder {
    return new PluginFolder(join(this.#plugins, pluginId), pluginId, this.#given);
  }

  /** Nobody else changes anything meanwhile, and what was cut short before is finished or undone. */
  async whileInOrder<Result>(
    operation: (installed: ReadonlyMap<string, Recovered>) => Promise<Result>,
  ): Promise<Result> {
    const { rootDirectory, disk } = this.#given;
    return this.#queue.run(async () => {
      await ensurePrivateInstallDirectory(rootDirectory, disk);
      await ensurePrivateInstallDirectory(this.#plugins, disk);
      return withInstallLock(rootDirectory, disk, async () => {
        await this.#removeUninstalled();
        return operation(await this.#recoverAll());
      });
    });
  }

  async recover(pluginId: string): Promise<Recovered> {
    try {
      return await this.folderOf(pluginId).recover();
    } catch (error) {
      this.#tell(error);
      throw error;
    }
  }

  /** From the renaming on the plugin is gone, whole. */
  async remove(pluginId: string): Promise<void> {
    const { rootDirectory, disk } = this.#given;
    await disk.rename(join(this.#plugins, pluginId), join(rootDirectory, `.uninstall-${randomUUID()}`));
    await this.#removeUninstalled();
  }

  async #recoverAll(): Promise<ReadonlyMap<string, Recovered>> {
    const installed = new Map<string, Recovered>();
    for (const entry of readdirSync(this.#plugins, { withFileTypes: true })) {
      if (!entry.isDirectory() || !dottedNamePattern.test(entry.name)) {
        const path = join(this.#plugins, entry.name);
        const stranger = new PluginInstallV1Error(
          'INSTALLED_STATE_INVALID',
          `插件安装根目录包含未知条目：${entry.name}`,
          { path },
        );
        this.#tell(stranger);
        throw stranger;
      }
      installed.set(entry.name, await this.recover(entry.name));
    }
    return installed;
  }

  /** What cannot be removed now is in nobody's way, and goes next time. */
  async #removeUninstalled(): Promise<void> {
    const { rootDirectory, disk, log } = this.#given;
    try {
      const names = readdirSync(rootDirectory).filter((name) => uninstalled.test(name));
      if (!names.length) return;
      // After a power cut a plugin must not be back in its place with half of its files.
      await disk.flushFolder(this.#plugins);
      await disk.flushFolder(rootDirectory);
      for (const name of names) await disk.removeFolder(join(rootDirectory, name));
      await disk.flushFolder(rootDirectory);
    } catch (error) {
      log.logError('plugins.uninstalledFilesStay', error);
    }
  }

  #tell(error: unknown): void {
    const { path, cause } = error as { path?: string; cause?: unknown };
    this.#given.log.logError('plugins.installFolderDamaged', error, { path, reason: cause });
  }
}
