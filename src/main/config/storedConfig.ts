/** Reads what this and every earlier version wrote. */

import { z } from 'zod';
import type { ProviderPreset } from '../../shared/config.ts';
import { asRecord } from '../../shared/json.ts';
import { defaultCharacterId, defaultPetNames, getDefaultPetName } from '../../shared/values.ts';
import type { Stamp } from '../base/stateFile.ts';
import { urlOrigin } from './apiKeys.ts';
import {
  type AppConfig,
  appConfig,
  createUpgradeDefaultConfig,
  managedPersona,
  maxProviders,
  type ProviderRecord,
} from './appConfig.ts';
import { knownShippedPersonas } from './personas.ts';

/** Models that a provider has renamed or replaced. */
const modelAliases = [
  { id: 'deepseek', model: 'deepseek-chat', becomes: 'deepseek-v4-flash' },
  { id: 'deepseek', model: 'deepseek-reasoner', becomes: 'deepseek-v4-pro' },
  { id: 'gemini', model: 'gemini-3.5-flash-lite', becomes: 'gemini-2.5-flash-lite' },
  { id: 'gemini', model: 'gemini-3.6-flash', becomes: 'gemini-2.5-flash' },
];

const historyFields = { chatHistoryMode: true, chatHistoryConsentVersion: true } as const;
const personaFields = { persona: true, personaMode: true, personaVersion: true } as const;
const characterFields = { activeCharacterId: true, petNames: true } as const;

/**
 * Every field is optional here, and the history fields are left out. It also reads files that have
 * no schemaVersion.
 */
const version2 = appConfig.partial().omit(historyFields);
/**
 * Each later version demands more fields: 3 the history, 4 also the persona, 5 also the character
 * and its names. The rest stays optional and is filled in by normalizeConfig.
 */
const version3 = appConfig.partial().required(historyFields);
const version4 = version3.required(personaFields);
const version5 = version4.required(characterFields);

type StoredConfig = Partial<AppConfig>;

/**
 * Both sides must agree: 'unasked' goes with null, and an answered mode with a consent version.
 * 'unasked' with version 1 gives true === false and is rejected.
 */
const hasConsistentHistory = ({ chatHistoryMode, chatHistoryConsentVersion }: StoredConfig) =>
  (chatHistoryMode === 'unasked') === (chatHistoryConsentVersion === null);

const withConsistentHistory = <Schema extends z.ZodType<StoredConfig>>(schema: Schema) =>
  schema.refine(hasConsistentHistory, 'chatHistoryMode 与 chatHistoryConsentVersion 不一致');

/**
 * Lookup in a Map is strict about type, so a schemaVersion of "5" as a string finds no schema.
 */
const schemas = new Map<unknown, z.ZodType<StoredConfig>>([
  [2, version2],
  [3, withConsistentHistory(version3)],
  [4, withConsistentHistory(version4)],
  [5, withConsistentHistory(version5)],
]);

const currentSchemaVersion = 5;

/** What stands in the file. */
export interface ConfigDocument extends Stamp {
  schemaVersion: number;
  config: AppConfig;
}

export const createDocument = (config: AppConfig, revision = 0): ConfigDocument => ({
  schemaVersion: currentSchemaVersion,
  revision,
  updatedAt: '',
  config,
});

/**
 * An unexpected key beside these four makes the file invalid. config stays unknown because its
 * schema depends on the version.
 */
const envelope = z.strictObject({
  schemaVersion: z.unknown(),
  revision: z.int().min(0),
  updatedAt: z.iso.datetime(),
  config: z.unknown(),
});

export interface ParsedConfig {
  config: AppConfig;
  revision: number;
  /** The file holds something that this version writes differently. */
  migrated: boolean;
}

/** Throws for an invalid configuration. */
export function parseConfig(text: string, presets: readonly ProviderPreset[]): ParsedConfig {
  const value: unknown = JSON.parse(text);
  // A file without a schemaVersion has its settings at the top level, not under `config`. A value
  // that is no object also comes this way and fails in version2.parse.
  const { schemaVersion } = asRecord(value) ?? {};
  if (schemaVersion === undefined) {
    const stored = version2.parse(value);
    // A damaged file of a later version would pass as settings that hold nothing.
    if (Object.keys(stored).length === 0) throw new Error('No settings in the file');
    return { config: normalizeConfig(stored, presets), revision: 0, migrated: true };
  }
  const schema = schemas.get(schemaVersion);
  if (!schema) throw new Error(`不支持的配置 schemaVersion：${schemaVersion}`);
  const { revision, config } = envelope.parse(value);
  const stored = schema.parse(config);
  const normalized = normalizeConfig(stored, presets);
  // An older version always counts as migrated; a current one only when normalizing changed
  // something that isOutdated looks at.
  const migrated = schemaVersion !== currentSchemaVersion || isOutdated(stored, normalized);
  return { config: normalized, revision, migrated };
}

/**
 * Compares what was read with what normalizing made of it. A custom persona is not compared, since
 * it is kept as it stands.
 */
function isOutdated(stored: StoredConfig, { personaMode, persona, personaVersion, petName }: AppConfig): boolean {
  return (
    (personaMode === 'managed' && (stored.personaVersion !== personaVersion || stored.persona !== persona)) ||
    stored.petName !== petName ||
    stored.desktopArchiveFolderName === undefined ||
    stored.onboardingVersion === undefined ||
    stored.brindelAnnouncementVersion === undefined
  );
}

/**
 * Later spreads win: defaults, then Chinese, then the stored settings, then the fields that are
 * worked out from several stored ones. Moving `...stored` down would bring back outdated personas
 * and names.
 */
export function normalizeConfig(stored: StoredConfig, presets: readonly ProviderPreset[]): AppConfig {
  const defaults = createUpgradeDefaultConfig(presets);
  const activeCharacterId = stored.activeCharacterId ?? defaultCharacterId;
  const petNames = normalizePetNames(stored);
  return {
    ...defaults,
    // Files without a language come from versions that spoke only Chinese.
    languagePreference: 'zh',
    ...stored,
    ...normalizePersona(stored),
    activeCharacterId,
    petNames,
    petName: petNames[activeCharacterId] || getDefaultPetName(activeCharacterId),
    providers: mergeProviders(defaults.providers, stored.providers ?? []),
  };
}

function normalizePersona({ persona, personaMode, personaVersion = 0 }: StoredConfig) {
  const isShipped = persona === undefined || knownShippedPersonas.includes(persona);
  // A stored mode decides by itself. Without one, a missing or shipped text means 'managed', and
  // any other text means 'legacy-custom'.
  if ((personaMode ?? (isShipped ? 'managed' : 'legacy-custom')) === 'managed') return managedPersona;
  return { persona: persona ?? '', personaMode: 'legacy-custom', personaVersion } as const;
}

/** There was one name for the pet before each character had its own. */
function normalizePetNames({ petName, petNames, activeCharacterId }: StoredConfig): AppConfig['petNames'] {
  const names = { ...defaultPetNames, ...petNames };
  if (!petName) return names;
  // A name the character already has is kept. A file with only petName 'Mo' names mossbell 'Mo';
  // if brindel is active there, the next line gives it 'Mo' too.
  if (!petNames?.mossbell) names.mossbell = petName;
  if (activeCharacterId && !petNames?.[activeCharacterId]) names[activeCharacterId] = petName;
  return names;
}

export function mergeProviders(
  presets: readonly ProviderRecord[],
  stored: readonly ProviderRecord[],
): ProviderRecord[] {
  // A Map keeps the place of the first insertion. Presets a, b and stored b, c give a, b, c, with
  // the stored b laid over the preset.
  const records = new Map(presets.map((record) => [record.id, record]));
  for (const record of stored) records.set(record.id, { ...records.get(record.id), ...record });
  // The cut takes from the end, so stored providers that match no preset are the first to go.
  return [...records.values()].slice(0, maxProviders).map(renewProvider);
}

/**
 * The key fields are taken out of the record first, so that returning `renewed` alone drops them.
 */
function renewProvider({ apiKeyEnc, apiKeyOrigin, ...record }: ProviderRecord): ProviderRecord {
  const alias = modelAliases.find(({ id, model }) => id === record.id && model === record.model);
  const renewed = { ...record, model: alias?.becomes ?? record.model };
  // Some early versions stored keys in the clear.
  if (apiKeyEnc === undefined || apiKeyEnc.startsWith('raw:')) return renewed;
  // A key stored without an origin is bound to that of the record's address, which later checks
  // compare with.
  return { ...renewed, apiKeyEnc, apiKeyOrigin: apiKeyOrigin ?? urlOrigin(record.baseURL) };
}
