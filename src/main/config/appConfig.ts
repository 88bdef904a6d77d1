/*
 * Sets the shape and limits of the stored settings as zod schemas and builds the settings that a
 * new or an upgraded installation starts with. The TypeScript types are inferred from the schemas,
 * so a changed field changes the check and the type together. The defaults for an upgrade are the
 * fresh defaults with two guide versions replaced, so a new setting needs its starting value only
 * in createDefaultConfig.
 */
import { z } from 'zod';
import { languagePreferences, type ProviderPreset, personaModes, providerFormats } from '../../shared/config.ts';
import { archiveFolderName, restScreenPreferences } from '../../shared/schemas.ts';
import {
  announcementGuideVersion,
  chatHistoryModes,
  defaultArchiveFolderName,
  defaultCharacterId,
  defaultPetNames,
  defaultRestScreenPreferences,
  dockEdges,
  dockModes,
  getDefaultPetName,
  historyConsentVersion,
  knownCharacterIds,
  onboardingGuideVersion,
} from '../../shared/values.ts';
import { getManagedPersona, managedPersonaVersion } from './personas.ts';

export const maxProviders = 100;

/**
 * Unknown keys are dropped on parsing, not refused, in contrast to the strict petNames below,
 * where one extra name makes the whole parse fail.
 */
const providerRecord = z.object({
  id: z.string().min(1).max(64),
  label: z.string().min(1).max(80),
  format: z.enum(providerFormats),
  baseURL: z.string().min(1).max(2048),
  model: z.string().min(1).max(256),
  enabled: z.boolean(),
  /** "enc:" and the key, encrypted by the system's secret storage. */
  apiKeyEnc: z.string().max(32_768).optional(),
  /** The key counts only while the base URL keeps this origin. */
  apiKeyOrigin: z.string().max(2048).optional(),
});
export type ProviderRecord = z.infer<typeof providerRecord>;

/**
 * Coordinates may be negative or fractional, but NaN is refused. JSON would turn it into null,
 * which could not be read back.
 */
const petPosition = z.object({
  x: z.number(),
  y: z.number(),
  windowHeight: z.int().min(1).max(10_000).optional(),
  edge: z.enum(dockEdges).optional(),
  edgeOffsetRatio: z.number().min(0).max(1).optional(),
  displayId: z.int().optional(),
});

/**
 * Empty is allowed here. A name of 64 characters passes, one of 65 fails.
 */
const petName = z.string().max(64);
const version = z.int().min(0).max(10_000);

/** All settings, in the order in which they are written. */
export const appConfig = z.object({
  activeProviderId: z.string().max(64).nullable(),
  activeCharacterId: z.enum(knownCharacterIds),
  petNames: z.strictObject({ mossbell: petName, brindel: petName }),
  persona: z.string().max(20_000),
  personaMode: z.enum(personaModes),
  personaVersion: version,
  petName,
  petScale: z.number().min(0.25).max(4),
  proactivePromptsEnabled: z.boolean(),
  reminderNotificationPreviewEnabled: z.boolean(),
  dockMode: z.enum(dockModes),
  desktopArchiveFolderName: archiveFolderName,
  restScreenPreferences,
  petTossEnabled: z.boolean(),
  onboardingVersion: version,
  brindelAnnouncementVersion: version,
  chatHistoryMode: z.enum(chatHistoryModes),
  chatHistoryConsentVersion: z.literal(historyConsentVersion).nullable(),
  languagePreference: z.enum(languagePreferences),
  petPos: petPosition.nullable(),
  providers: z.array(providerRecord).max(maxProviders),
});
export type AppConfig = z.infer<typeof appConfig>;

/**
 * The const assertion keeps 'managed' a literal type. As a plain string it would not fit
 * personaMode when spread into an AppConfig.
 */
export const managedPersona = {
  persona: getManagedPersona('zh'),
  personaMode: 'managed',
  personaVersion: managedPersonaVersion,
} as const;

export function createDefaultConfig(presets: readonly ProviderPreset[]): AppConfig {
  // The shared default objects are copied, so that changing one config cannot alter the defaults
  // of the next. A preset needs at least one model: the fallback '' is shorter than the schema
  // permits.
  return {
    activeProviderId: null,
    activeCharacterId: defaultCharacterId,
    petNames: { ...defaultPetNames },
    ...managedPersona,
    petName: getDefaultPetName(defaultCharacterId),
    petScale: 1,
    proactivePromptsEnabled: true,
    reminderNotificationPreviewEnabled: false,
    dockMode: 'compact',
    desktopArchiveFolderName: defaultArchiveFolderName,
    restScreenPreferences: structuredClone(defaultRestScreenPreferences),
    petTossEnabled: true,
    onboardingVersion: 0,
    brindelAnnouncementVersion: announcementGuideVersion,
    chatHistoryMode: 'unasked',
    chatHistoryConsentVersion: null,
    languagePreference: 'system',
    petPos: null,
    providers: presets.map(({ id, label, format, baseURL, models }) => ({
      id,
      label,
      format,
      baseURL,
      model: models[0] ?? '',
      enabled: false,
    })),
  };
}

/** For users of earlier versions: without the introduction, but with the announcement of the second pet. */
export function createUpgradeDefaultConfig(presets: readonly ProviderPreset[]): AppConfig {
  // The spread must come first, or the fresh values would win over the two versions below it.
  return {
    ...createDefaultConfig(presets),
    onboardingVersion: onboardingGuideVersion,
    brindelAnnouncementVersion: 0,
  };
}
