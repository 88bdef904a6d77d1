/** The settings as pages get them: without persona text and API keys. */

import type { AppErrorPayload } from './errors.ts';
import type { InteractionPackRegistry } from './interactionPacks.ts';
import {
  type CharacterId,
  type ChatHistoryMode,
  type DockMode,
  type Language,
  type RestScreenPreferences,
  supportedLanguages,
} from './values.ts';

export const languagePreferences = ['system', ...supportedLanguages] as const;
export type LanguagePreference = (typeof languagePreferences)[number];

/** "legacy-custom" is a persona that the user wrote in an earlier version. */
export const personaModes = ['managed', 'legacy-custom'] as const;
export type PersonaMode = (typeof personaModes)[number];

/** The two API formats of model providers. */
export const providerFormats = ['openai', 'anthropic'] as const;
export type ProviderFormat = (typeof providerFormats)[number];

export interface ProviderView {
  id: string;
  label: string;
  format: ProviderFormat;
  baseURL: string;
  model: string;
  enabled: boolean;
  /** True when a key is stored for this base URL. */
  hasKey: boolean;
}

export interface ProviderPreset {
  id: string;
  label: string;
  format: ProviderFormat;
  baseURL: string;
  /** The first is the default. */
  models: readonly string[];
  docs: string;
  /** The page where the user creates an API key. */
  signupUrl: string;
  recommended?: boolean;
}

export type ProviderTestResult = { ok: true } | { ok: false; error: AppErrorPayload };

export interface PublicConfig {
  activeProviderId: string | null;
  activeCharacterId: CharacterId;
  personaMode: PersonaMode;
  petName: string;
  petScale: number;
  proactivePromptsEnabled: boolean;
  reminderNotificationPreviewEnabled: boolean;
  dockMode: DockMode;
  desktopArchiveFolderName: string;
  restScreenPreferences: RestScreenPreferences;
  petTossEnabled: boolean;
  /** Missing while the plugin with the games does not run. */
  interactionPacks?: InteractionPackRegistry;
  chatHistoryMode: ChatHistoryMode;
  chatHistoryConsentVersion: 1 | null;
  languagePreference: LanguagePreference;
  effectiveLanguage: Language;
  providers: ProviderView[];
}

/** Whether a model is configured, so that the pet can chat. */
export const hasModel = ({ providers, activeProviderId }: PublicConfig): boolean =>
  providers.some(({ id, hasKey }) => id === activeProviderId && hasKey);

export interface ActiveCharacter {
  characterId: CharacterId;
  petName: string;
}

/** The versions of the guides that the user has seen; 0 for none. */
export interface PetGuideState {
  onboardingVersion: number;
  brindelAnnouncementVersion: number;
}

export interface LanguageChange {
  preference: LanguagePreference;
  effective: Language;
}

export type UpdateStatus =
  | { state: 'idle' }
  | { state: 'checking' }
  | { state: 'available'; version: string; notes?: string }
  | { state: 'not-available'; version: string }
  | { state: 'downloading'; percent: number; transferred: number; total: number; bytesPerSecond: number }
  | { state: 'downloaded'; version: string; notes?: string }
  | { state: 'error'; message: string };
