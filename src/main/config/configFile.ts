import { readFileSync } from 'node:fs';
import type { Clock } from '../../shared/clock.ts';
import type { ProviderPreset } from '../../shared/config.ts';
import type { Disk } from '../base/disk.ts';
import { putAside, writePrivateFile } from '../base/privateFile.ts';
import { type AppConfig, createDefaultConfig, createUpgradeDefaultConfig } from './appConfig.ts';
import { currentSchemaVersion, type ParsedConfig, parseConfig } from './storedConfig.ts';

export interface ConfigFileNeeds {
  path: string;
  presets: readonly ProviderPreset[];
  clock: Clock;
  disk: Disk;
}

/** Some early versions stored API keys in the clear. */
const plainKey = /("apiKeyEnc"\s*:\s*)"raw:(?:[^"\\]|\\.)*"?/g;

interface LoadedConfig {
  config: AppConfig;
  mustBeWritten: boolean;
}

/** `config.json` and its backup. */
export class ConfigFile {
  readonly #needs: ConfigFileNeeds;
  readonly #backupPath: string;
  #revision = 0;
  /** An unreadable file must not take the place of the backup. */
  #isReadable = true;

  constructor(needs: ConfigFileNeeds) {
    this.#needs = needs;
    this.#backupPath = `${needs.path}.bak`;
  }

  /** Never fails: what cannot be read is put aside, and the backup or fresh settings take its place. */
  loadConfig(hasPriorLaunch: boolean): LoadedConfig {
    const { path, presets, disk } = this.#needs;
    for (const file of [path, this.#backupPath]) this.#removePlainKeys(file);
    if (!disk.exists(path)) {
      const config = hasPriorLaunch ? createUpgradeDefaultConfig(presets) : createDefaultConfig(presets);
      return { config, mustBeWritten: true };
    }
    try {
      const { config, migrated } = this.#parseConfigFile(path);
      return { config, mustBeWritten: migrated };
    } catch (error) {
      console.error('[store] 读取配置失败，尝试恢复备份：', error);
      this.#isReadable = false;
      return this.#recover();
    }
  }

  saveConfig(config: AppConfig): void {
    const { path, presets, clock, disk } = this.#needs;
    const revision = (this.#revision % Number.MAX_SAFE_INTEGER) + 1;
    const updatedAt = new Date(clock.now()).toISOString();
    const text = JSON.stringify({ schemaVersion: currentSchemaVersion, revision, updatedAt, config }, null, 2);
    // Throws for settings that the next start would refuse to read.
    parseConfig(text, presets);
    const complain = (error: unknown) => console.error('[store] 写入配置失败：', error);
    try {
      // Once the file has its new content, memory must follow it.
      writePrivateFile(path, text, { backup: this.#isReadable, onLateFailure: complain, disk });
    } catch (error) {
      complain(error);
      throw new Error('保存配置失败，请检查磁盘空间和目录权限', { cause: error });
    }
    this.#revision = revision;
    this.#isReadable = true;
  }

  /** Such a key counts no more, and must not lie around until the file is next replaced. Also works on a damaged file. */
  #removePlainKeys(path: string): void {
    const { disk } = this.#needs;
    if (!disk.exists(path)) return;
    try {
      const text = readFileSync(path, 'utf8');
      const clean = text.replace(plainKey, '$1"raw:"');
      if (clean !== text) writePrivateFile(path, clean, { disk });
    } catch (error) {
      console.error('[store] 写入配置失败：', error);
    }
  }

  #parseConfigFile(path: string): ParsedConfig {
    const parsed = parseConfig(readFileSync(path, 'utf8'), this.#needs.presets);
    this.#revision = parsed.revision;
    return parsed;
  }

  #recover(): LoadedConfig {
    const backup = this.#readBackup();
    // Until the recovered settings are written over it, the file keeps its place: without it the next start would begin anew.
    this.#quarantineCorruptConfig(backup !== undefined);
    if (!backup) return { config: createDefaultConfig(this.#needs.presets), mustBeWritten: false };
    console.error('[store] 已从备份恢复配置');
    return { config: backup, mustBeWritten: true };
  }

  #readBackup(): AppConfig | undefined {
    if (!this.#needs.disk.exists(this.#backupPath)) return undefined;
    try {
      return this.#parseConfigFile(this.#backupPath).config;
    } catch (error) {
      console.error('[store] 读取备份失败，使用默认值：', error);
      return undefined;
    }
  }

  #quarantineCorruptConfig(keep: boolean): void {
    const { path, clock, disk } = this.#needs;
    try {
      putAside(path, { now: () => clock.now(), keep, disk });
    } catch (error) {
      console.error('[store] 隔离损坏配置失败：', error);
    }
  }
}
