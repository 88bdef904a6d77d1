import { readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { deepFreeze } from '../../../../shared/json.ts';
import { canonicalizeJcs } from '../../../base/canonicalJson.ts';
import type { PatientDisk } from '../../../base/disk.ts';
import { statusOf } from '../../../base/realFile.ts';
import { type InstalledPluginSnapshot, uuidV4Pattern } from '../../base/installedPlugin.ts';
import { compareCodeUnits } from '../digests.ts';
import type { PluginPackageFile, TrustedSigningKeys } from '../packageFormat.ts';
import { readVersionDirectory } from './installedVersion.ts';
import {
  assertRealFolder,
  ensurePrivateInstallDirectory,
  isSameJson,
  readCanonicalStateFile,
  writeInstallStateFile,
  writeNewFile,
} from './installFiles.ts';
import {
  installerSchemaVersion,
  installStateSchema,
  installTransactionSchema,
  type PluginInstallRecord,
  type PluginInstallState,
  type PluginInstallTransaction,
  PluginInstallV1Error,
} from './installFormat.ts';

export interface FoundPlugin {
  /** Null when nothing is installed. */
  readonly state: PluginInstallState | null;
  readonly snapshot: InstalledPluginSnapshot | null;
  /** Paths that an interrupted change has left behind. */
  readonly leftovers: readonly string[];
}

export const nothingFound: FoundPlugin = { state: null, snapshot: null, leftovers: [] };

interface Given {
  trustedKeys: TrustedSigningKeys;
  disk: PatientDisk;
  /** Logs damaged and unknown files that do not stop the operation. */
  report(error: PluginInstallV1Error): void;
}

const transient = /^\.(staging-[0-9a-f-]{36}|(state|transaction)-[0-9a-f-]{36}\.tmp)$/;
const isExpected = (name: string) => ['state.json', 'transaction.json', 'versions'].includes(name);

/**
 * The folder of one plugin. A version is complete before `state.json` names it, and that file is replaced by a single
 * renaming. `recover` removes what an interrupted change has left, and runs after each change too. Unknown files stay
 * where they are.
 */
export class PluginFolder {
  readonly #id: string;
  readonly #path: string;
  readonly #versions: string;
  readonly #journal: string;
  readonly #trustedKeys: TrustedSigningKeys;
  readonly #disk: PatientDisk;
  readonly #report: Given['report'];

  constructor(path: string, id: string, given: Given) {
    this.#id = id;
    this.#path = path;
    this.#versions = join(path, 'versions');
    this.#journal = join(path, 'transaction.json');
    this.#trustedKeys = given.trustedKeys;
    this.#disk = given.disk;
    this.#report = given.report;
  }

  /** Changes nothing. Throws when the version in use is damaged. */
  async inspect(): Promise<FoundPlugin> {
    if (!statusOf(this.#path)) return nothingFound;
    assertRealFolder(this.#path);
    const journal = readCanonicalStateFile(this.#journal, installTransactionSchema, 'RECOVERY_FAILED');
    const code = journal ? 'RECOVERY_FAILED' : 'INSTALLED_STATE_INVALID';
    const state = readCanonicalStateFile(join(this.#path, 'state.json'), installStateSchema, code);
    if (journal) this.#assertJournal(journal, state);
    const snapshot = state && (await this.#readSnapshot(state));
    return { state, snapshot, leftovers: this.#findLeftovers(state) };
  }

  async clean({ leftovers }: FoundPlugin): Promise<void> {
    if (!leftovers.length) return;
    // The state is flushed first: after a power cut an older one could be back, and would name what is removed now.
    await this.#disk.flushFolder(this.#path);
    for (const leftover of leftovers) await this.#disk.removeFolder(leftover);
    for (const folder of new Set(leftovers.map(dirname))) await this.#disk.flushFolder(folder);
  }

  async recover(): Promise<FoundPlugin> {
    const found = await this.inspect();
    await this.clean(found);
    return found;
  }

  /** Writes a version, and then the state that names it. */
  async add(
    files: readonly PluginPackageFile[],
    record: PluginInstallRecord,
    oldState: PluginInstallState | null,
  ): Promise<void> {
    const { installId: id } = record;
    await this.#ensureFolders();
    const stagingName = `.staging-${id}`;
    const staging = join(this.#path, stagingName);
    await this.#writeStagingDirectory(staging, files, record);
    await readVersionDirectory(staging, this.#trustedKeys, record);
    const newState: PluginInstallState = {
      schemaVersion: installerSchemaVersion,
      pluginId: this.#id,
      generation: (oldState?.generation ?? 0) + 1,
      currentInstallId: id,
      previousInstallId: oldState?.currentInstallId ?? null,
    };
    const journal: PluginInstallTransaction = {
      schemaVersion: installerSchemaVersion,
      transactionId: id,
      pluginId: this.#id,
      stagingName,
      targetInstallId: id,
      oldState,
      newState,
      createdAt: record.installedAt,
    };
    await writeInstallStateFile(this.#path, 'transaction', journal, { id, disk: this.#disk });
    await this.#disk.rename(staging, join(this.#versions, id));
    await this.#disk.flushFolder(this.#versions);
    await this.writeState(newState, id);
  }

  /** `id` is part of the temporary file's name, and new for each change. */
  writeState(state: PluginInstallState, id: string): Promise<void> {
    return writeInstallStateFile(this.#path, 'state', state, { id, disk: this.#disk });
  }

  async #ensureFolders(): Promise<void> {
    for (const path of [this.#path, this.#versions]) await ensurePrivateInstallDirectory(path, this.#disk);
  }

  /** The state must be the one before or the one after the interrupted change. Any other cannot be trusted. */
  #assertJournal(journal: PluginInstallTransaction, state: PluginInstallState | null): void {
    const { pluginId, transactionId, stagingName, targetInstallId, oldState, newState } = journal;
    const refusal = (message: string) => new PluginInstallV1Error('RECOVERY_FAILED', message, { path: this.#journal });
    const isSound =
      [pluginId, newState.pluginId, oldState?.pluginId ?? pluginId].every((id) => id === this.#id) &&
      [targetInstallId, newState.currentInstallId].every((id) => id === transactionId) &&
      stagingName === `.staging-${transactionId}`;
    if (!isSound) throw refusal('插件安装事务位置合同无效');
    if (isSameJson(state, newState) || isSameJson(state, oldState)) return;
    throw refusal(`插件${this.#id}事务状态既不匹配旧指针也不匹配新指针`);
  }

  async #readSnapshot(state: PluginInstallState): Promise<InstalledPluginSnapshot> {
    const { generation, currentInstallId, previousInstallId } = state;
    if (state.pluginId !== this.#id) throw this.#invalid('插件安装状态ID与目录不一致', 'state.json');
    const read = async (id: string) => {
      const version = await readVersionDirectory(join(this.#versions, id), this.#trustedKeys);
      if (version.pluginId === this.#id) return version;
      throw this.#invalid('插件版本目录身份与状态不一致', 'versions', id);
    };
    const current = await read(currentInstallId);
    // A damaged previous version only makes the way back to it impossible.
    const previous =
      previousInstallId === null
        ? null
        : await read(previousInstallId).catch((error) => {
            this.#report(error);
            return null;
          });
    return deepFreeze({ schemaVersion: installerSchemaVersion, pluginId: this.#id, generation, current, previous });
  }

  #findLeftovers(state: PluginInstallState | null): string[] {
    const names = readdirSync(this.#path);
    const versions = statusOf(this.#versions) ? readdirSync(this.#versions) : [];
    const unknownEntries = [
      ...names.filter((name) => !isExpected(name) && !transient.test(name)).map((name) => [name]),
      ...versions.filter((name) => !uuidV4Pattern.test(name)).map((name) => ['versions', name]),
    ];
    for (const entry of unknownEntries) this.#report(this.#invalid('插件安装目录包含未知条目', ...entry));
    if (!state && !unknownEntries.length) return [this.#path];
    const kept = [state?.currentInstallId, state?.previousInstallId];
    return [
      ...names.filter((name) => transient.test(name)).map((name) => join(this.#path, name)),
      ...versions
        .filter((name) => uuidV4Pattern.test(name) && !kept.includes(name))
        .map((name) => join(this.#versions, name)),
      ...(names.includes('transaction.json') ? [this.#journal] : []),
    ];
  }

  async #writeStagingDirectory(
    folder: string,
    files: readonly PluginPackageFile[],
    record: PluginInstallRecord,
  ): Promise<void> {
    const inPackage = join(folder, 'package');
    const folders = new Set([folder, inPackage]);
    await this.#disk.claimFolder(folder);
    await this.#disk.claimFolder(inPackage);
    for (const { path, bytes } of files.toSorted((a, b) => compareCodeUnits(a.path, b.path))) {
      const file = join(inPackage, path);
      if (!folders.has(dirname(file))) await this.#disk.createFolder(dirname(file));
      for (let parent = dirname(file); !folders.has(parent); parent = dirname(parent)) folders.add(parent);
      await writeNewFile(file, bytes, this.#disk);
    }
    await writeNewFile(join(folder, 'install.json'), canonicalizeJcs(record), this.#disk);
    const deepestFirst = [...folders].sort((a, b) => b.length - a.length);
    for (const written of deepestFirst) await this.#disk.flushFolder(written);
  }

  #invalid(message: string, ...path: readonly string[]): PluginInstallV1Error {
    return new PluginInstallV1Error('INSTALLED_STATE_INVALID', message, { path: join(this.#path, ...path) });
  }
}
