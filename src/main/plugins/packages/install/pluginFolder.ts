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
  type PluginRecoveryOutcome,
} from './installFormat.ts';

export interface Recovered {
  readonly outcome: PluginRecoveryOutcome['outcome'];
  /** None when nothing is installed. */
  readonly snapshot: InstalledPluginSnapshot | null;
}

/** What a step that was cut short leaves behind. */
const transient = /^\.(staging-[0-9a-f-]{36}|(state|transaction)-[0-9a-f-]{36}\.tmp)$/;
const isExpected = (name: string) => ['state.json', 'transaction.json', 'versions'].includes(name);

/**
 * All that is installed of one plugin. A version is complete before the state names it, and the state changes by a single
 * renaming; `recover` brings everything else in line with the state, after each change and after each interruption.
 */
export class PluginFolder {
  readonly #id: string;
  readonly #path: string;
  readonly #versions: string;
  readonly #journal: string;
  readonly #trustedKeys: TrustedSigningKeys;
  readonly #disk: PatientDisk;

  constructor(path: string, id: string, given: { trustedKeys: TrustedSigningKeys; disk: PatientDisk }) {
    this.#id = id;
    this.#path = path;
    this.#versions = join(path, 'versions');
    this.#journal = join(path, 'transaction.json');
    this.#trustedKeys = given.trustedKeys;
    this.#disk = given.disk;
  }

  async recover(): Promise<Recovered> {
    if (!statusOf(this.#path)) return { outcome: 'clean', snapshot: null };
    await this.#ensureFolders();
    const journal = readCanonicalStateFile(this.#journal, installTransactionSchema, 'RECOVERY_FAILED');
    const code = journal ? 'RECOVERY_FAILED' : 'INSTALLED_STATE_INVALID';
    const state = readCanonicalStateFile(join(this.#path, 'state.json'), installStateSchema, code);
    const outcome = journal ? this.#judge(journal, state) : 'clean';
    const snapshot = state && (await this.#readSnapshot(state));
    const leftovers = this.#findLeftovers(state);
    if (!state) {
      await this.#disk.removeFolder(this.#path);
      await this.#disk.flushFolder(dirname(this.#path));
    } else if (journal || leftovers.length) await this.#clean(leftovers);
    return { outcome, snapshot };
  }

  /** Puts in a version, up to the moment from which it counts. */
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

  /** `id` is new for each change. */
  writeState(state: PluginInstallState, id: string): Promise<void> {
    return writeInstallStateFile(this.#path, 'state', state, { id, disk: this.#disk });
  }

  async #ensureFolders(): Promise<void> {
    for (const path of [this.#path, this.#versions]) await ensurePrivateInstallDirectory(path, this.#disk);
  }

  #judge(journal: PluginInstallTransaction, state: PluginInstallState | null): Recovered['outcome'] {
    const { pluginId, transactionId, stagingName, targetInstallId, oldState, newState } = journal;
    const refusal = (message: string) => new PluginInstallV1Error('RECOVERY_FAILED', message, { path: this.#journal });
    const isSound =
      [pluginId, newState.pluginId, oldState?.pluginId ?? pluginId].every((id) => id === this.#id) &&
      [targetInstallId, newState.currentInstallId].every((id) => id === transactionId) &&
      stagingName === `.staging-${transactionId}`;
    if (!isSound) throw refusal('插件安装事务位置合同无效');
    if (isSameJson(state, newState)) return 'committed';
    if (isSameJson(state, oldState)) return 'rolled-back';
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
    return deepFreeze({
      schemaVersion: installerSchemaVersion,
      pluginId: this.#id,
      generation,
      current: await read(currentInstallId),
      previous: previousInstallId === null ? null : await read(previousInstallId),
    });
  }

  /** Whatever could be somebody else's stops everything, before anything is removed. */
  #findLeftovers(state: PluginInstallState | null): string[] {
    const names = readdirSync(this.#path).filter((name) => !isExpected(name));
    const stranger = names.find((name) => !transient.test(name));
    if (stranger) throw this.#invalid(`插件安装目录包含未知条目：${stranger}`, stranger);
    const versions = readdirSync(this.#versions, { withFileTypes: true });
    const odd = versions.find((entry) => !entry.isDirectory() || !uuidV4Pattern.test(entry.name));
    if (odd) throw this.#invalid(`插件versions目录包含未知条目：${odd.name}`, 'versions', odd.name);
    const kept = [state?.currentInstallId, state?.previousInstallId];
    const unnamed = versions.filter(({ name }) => !kept.includes(name));
    return [...names.map((name) => join(this.#path, name)), ...unnamed.map(({ name }) => join(this.#versions, name))];
  }

  async #clean(leftovers: readonly string[]): Promise<void> {
    // First the state is there to stay: one that came back after a power cut would name what goes now.
    await this.#disk.flushFolder(this.#path);
    for (const leftover of leftovers) await this.#disk.removeFolder(leftover);
    await this.#disk.flushFolder(this.#versions);
    await this.#disk.remove(this.#journal);
    await this.#disk.flushFolder(this.#path);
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
