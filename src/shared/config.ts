/** The settings as windows see them: no persona text, no keys. */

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

/** "legacy-custom": a persona that the user wrote in an earlier version. */
export const personaModes = ['managed', 'legacy-custom'] as const;
export type PersonaMode = (typeof personaModes)[number];

/** The two request formats that model providers speak. */
export const providerFormats = ['openai', 'anthropic'] as const;
export type ProviderFormat = (typeof providerFormats)[number];

export interface ProviderView {
  id: string;
  label: string;
  format: ProviderFormat;
  baseURL: string;
  model: string;
  enabled: boolean;
  /** A key is stored and belongs to this base URL. */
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
  /** Where the user creates an API key. */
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
  /** Absent while the games are not running. */
  interactionPacks?: InteractionPackRegistry;
  chatHistoryMode: ChatHistoryMode;
  chatHistoryConsentVersion: 1 | null;
  languagePreference: LanguagePreference;
  effectiveLanguage: Language;
  providers: ProviderView[];
}

/** Whether the pet can answer in its own words. */
export const hasModel = ({ providers, activeProviderId }: PublicConfig): boolean =>
  providers.some(({ id, hasKey }) => id === activeProviderId && hasKey);

export interface ActiveCharacter {
  characterId: CharacterId;
  petName: string;
}

/** Which guides the user has seen, by version. */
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
