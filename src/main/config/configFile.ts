import { readFileSync } from 'node:fs';
import type { Clock } from '../../shared/clock.ts';
import type { ProviderPreset } from '../../shared/config.ts';
import { failures } from '../../shared/i18n/failures.ts';
import type { Disk } from '../base/disk.ts';
import { writePrivateFile } from '../base/privateFile.ts';
import { StateFile, type StateFileTrouble, StateStore } from '../base/stateFile.ts';
import { type AppConfig, createDefaultConfig, createUpgradeDefaultConfig } from './appConfig.ts';
import { type ConfigDocument, createDocument, parseConfig } from './storedConfig.ts';

interface ConfigFileGiven {
  path: string;
  /** Whether the pet ran on this machine before. */
  hasPriorLaunch: boolean;
  presets: readonly ProviderPreset[];
  clock: Clock;
  disk: Disk;
}

const complaints: Record<StateFileTrouble, string> = {
  unreadable: '[store] 读取配置失败，尝试恢复备份：',
  'backup unreadable': '[store] 读取备份失败，使用默认值：',
  'not put aside': '[store] 隔离损坏配置失败：',
  'not written': '[store] 写入配置失败：',
  'not flushed': '[store] 写入配置失败：',
};

function report(trouble: StateFileTrouble, error: unknown): void {
  console.error(complaints[trouble], error);
  if (trouble === 'not written') throw new Error(failures.settingsNotSaved.said, { cause: error });
}

/** Never throws: an unreadable file is renamed, and the backup or the default settings are used. */
export function openConfigFile(given: ConfigFileGiven): StateStore<ConfigDocument> {
  const { path, hasPriorLaunch, presets, clock, disk } = given;
  for (const file of [path, `${path}.bak`]) removePlainKeys(file, disk);
  const file = new StateFile({ path, parse: (text) => parseConfig(text, presets), report, clock, disk });
  const isNew = !file.exists();
  const stored = file.load();
  if (stored?.isBackup) console.error('[store] 已从备份恢复配置');
  const createConfig = isNew && hasPriorLaunch ? createUpgradeDefaultConfig : createDefaultConfig;
  const { config, revision, migrated } = stored?.content ?? { config: createConfig(presets), revision: 0 };
  const state = new StateStore({ file, clock, state: createDocument(config, revision), mustForget: hasLostKey });
  if (isNew || stored?.isBackup || migrated) writeBack(state);
  return state;
}

function writeBack(state: StateStore<ConfigDocument>): void {
  try {
    state.update(() => {});
  } catch (error) {
    console.error('[store] 持久化迁移配置失败：', error);
  }
}

/** A key that was removed, perhaps because it leaked, must not stay in the backup. */
function hasLostKey(before: ConfigDocument, after: ConfigDocument): boolean {
  const kept = sealedKeys(after.config);
  return sealedKeys(before.config).some((key) => !kept.includes(key));
}

const sealedKeys = ({ providers }: AppConfig) => providers.flatMap(({ apiKeyEnc }) => apiKeyEnc ?? []);

/** Some early versions stored API keys in the clear. */
const plainKey = /("apiKeyEnc"\s*:\s*)"raw:(?:[^"\\]|\\.)*"?/g;

/** Such keys are no longer used. They are removed at once, also from a damaged file. */
function removePlainKeys(path: string, disk: Disk): void {
  if (!disk.exists(path)) return;
  try {
    const text = readFileSync(path, 'utf8');
    const clean = text.replace(plainKey, '$1"raw:"');
    if (clean !== text) writePrivateFile(path, clean, { disk });
  } catch (error) {
    console.error('[store] 写入配置失败：', error);
  }
}
