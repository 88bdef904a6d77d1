/*
 * Wraps one state store that holds the settings document and offers typed reads and writes over
 * it. Reads go through #config, which takes the store's current document anew at each call, so the
 * class caches no setting. Writes go through updateConfig, where a callback changes a draft;
 * fields that depend on each other, such as a key and its origin, change in the same callback.
 * Provider keys stay encrypted in the settings, bound to the origin they were entered for, and are
 * decrypted only in getProviderWithKey. The public view carries just a hasKey flag.
 */
import { join } from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type {
  LanguagePreference,
  PetGuideState,
  ProviderPreset,
  ProviderView,
  PublicConfig,
} from '../../shared/config.ts';
import type { PetPosition } from '../../shared/petWindow.ts';
import {
  announcementGuideVersion,
  type CharacterId,
  type ChatHistoryMode,
  type DockMode,
  type GuideId,
  getDefaultPetName,
  historyConsentVersion,
  type Language,
  onboardingGuideVersion,
  petNameIn,
  type RestScreenPreferences,
} from '../../shared/values.ts';
import { type Disk, systemDisk } from '../base/disk.ts';
import type { ActiveProvider } from '../base/providerRequest.ts';
import type { StateStore } from '../base/stateFile.ts';
import { decryptApiKey, encryptApiKey, hasUsableApiKey, isApiKeyKept, type KeyStorage, urlOrigin } from './apiKeys.ts';
import { type AppConfig, managedPersona, type ProviderRecord } from './appConfig.ts';
import { openConfigFile } from './configFile.ts';
import { getManagedPersona } from './personas.ts';
import type { ConfigDocument } from './storedConfig.ts';
import { resolveSystemLanguage, type SystemLanguages } from './systemLanguage.ts';

export interface ConfigStoreGiven {
  userDataDirectory: string;
  /** Whether the pet ran on this machine before. */
  hasPriorLaunch: boolean;
  presets: readonly ProviderPreset[];
  safeStorage: KeyStorage;
  system: SystemLanguages;
  clock?: Clock;
  disk?: Disk;
}

export function initConfigStore(given: ConfigStoreGiven): ConfigStore {
  const { userDataDirectory, clock = systemClock, disk = systemDisk } = given;
  // clock and disk stand after the spread, so that openConfigFile gets the system ones when the
  // caller leaves them out or passes undefined.
  return new ConfigStore({
    ...given,
    state: openConfigFile({ ...given, path: join(userDataDirectory, 'config.json'), clock, disk }),
  });
}

/** The user's settings. A feature gets the few methods that it needs, through an interface of its own. */
export class ConfigStore {
  readonly #state: StateStore<ConfigDocument>;
  readonly #storage: KeyStorage;
  readonly #system: SystemLanguages;

  constructor(given: { state: StateStore<ConfigDocument>; safeStorage: KeyStorage; system: SystemLanguages }) {
    this.#state = given.state;
    this.#storage = given.safeStorage;
    this.#system = given.system;
  }

  get #config(): AppConfig {
    return this.#state.current.config;
  }

  updateConfig(change: (draft: AppConfig) => void): void {
    // `void` drops whatever the callback returns, so an arrow function with an expression body
    // hands no value to the store's update.
    this.#state.update(({ config }) => void change(config));
  }

  getPublicConfig(): PublicConfig {
    const config = this.#config;
    return {
      activeProviderId: config.activeProviderId,
      activeCharacterId: config.activeCharacterId,
      personaMode: config.personaMode,
      petName: config.petName,
      petScale: config.petScale,
      proactivePromptsEnabled: config.proactivePromptsEnabled,
      reminderNotificationPreviewEnabled: config.reminderNotificationPreviewEnabled,
      dockMode: config.dockMode,
      desktopArchiveFolderName: config.desktopArchiveFolderName,
      restScreenPreferences: this.getRestScreenPreferences(),
      petTossEnabled: config.petTossEnabled,
      chatHistoryMode: config.chatHistoryMode,
      chatHistoryConsentVersion: config.chatHistoryConsentVersion,
      languagePreference: config.languagePreference,
      effectiveLanguage: this.resolveEffectiveLanguage(),
      providers: config.providers.map((record) => this.#describeProvider(record)),
    };
  }

  // ------------------------------------------------------------------- the pet

  getActiveCharacterId(): CharacterId {
    return this.#config.activeCharacterId;
  }

  storeActiveCharacter(characterId: CharacterId): void {
    this.updateConfig((draft) => {
      draft.activeCharacterId = characterId;
      // petName mirrors the active character's entry in petNames, so it has to change together
      // with the character. `||` also catches an empty entry, which gives the default name.
      draft.petName = draft.petNames[characterId] || getDefaultPetName(characterId);
    });
  }

  getPetName(): string {
    const { activeCharacterId, petNames } = this.#config;
    return petNames[activeCharacterId] || getDefaultPetName(activeCharacterId);
  }

  /** The name that the user reads and hears. */
  getShownPetName(): string {
    return petNameIn(this.resolveEffectiveLanguage(), this.#config.activeCharacterId, this.getPetName());
  }

  storePetName(name: string): void {
    this.updateConfig((draft) => {
      draft.petName = name;
      // Only the active character is renamed; another character keeps its entry and gets it back
      // as petName at the next switch.
      draft.petNames[draft.activeCharacterId] = name;
    });
  }

  /** How the active character is told to speak. */
  getPersona(language: Language = this.resolveEffectiveLanguage()): string {
    const { personaMode, persona, activeCharacterId } = this.#config;
    // The managed text is chosen at each read, so a change of language or character takes effect
    // without a write. The stored persona counts only outside managed mode.
    return personaMode === 'managed' ? getManagedPersona(language, activeCharacterId) : persona;
  }

  resetManagedPersona(): void {
    // Copies the fields of managedPersona onto the draft, the same values that normalizePersona
    // gives a managed configuration on load.
    this.updateConfig((draft) => void Object.assign(draft, managedPersona));
  }

  getGuideState(): PetGuideState {
    const { onboardingVersion, brindelAnnouncementVersion } = this.#config;
    return { onboardingVersion, brindelAnnouncementVersion };
  }

  acknowledgeGuide(guideId: GuideId): PetGuideState {
    // `as const` keeps the key a literal, so that #config[key] has that field's type. Any guide
    // other than 'first-run' takes the announcement branch.
    const [key, version] =
      guideId === 'first-run'
        ? (['onboardingVersion', onboardingGuideVersion] as const)
        : (['brindelAnnouncementVersion', announcementGuideVersion] as const);
    // The version only rises. With 1 stored and 2 current, 2 is written; a second call finds 2 < 2
    // false and writes nothing.
    if (this.#config[key] < version) {
      this.updateConfig((draft) => {
        draft[key] = version;
      });
    }
    return this.getGuideState();
  }

  getPetPosition(): PetPosition | null {
    // A copy, so that a caller who changes the result leaves the stored position as it is; null
    // stays null.
    return structuredClone(this.#config.petPos);
  }

  setPetPosition(
    x: number,
    y: number,
    windowHeight: number,
    extra: Omit<PetPosition, 'x' | 'y' | 'windowHeight'>,
  ): void {
    this.updateConfig((draft) => {
      // The whole position is replaced: an optional field left out of `extra` does not survive
      // from the former one.
      draft.petPos = { x, y, windowHeight, ...extra };
    });
  }

  // ------------------------------------------------------------------ language

  resolveEffectiveLanguage(): Language {
    const { languagePreference } = this.#config;
    // The system is asked again at each call, and its answer is not written to the settings, which
    // keep 'system'.
    return languagePreference === 'system' ? resolveSystemLanguage(this.#system) : languagePreference;
  }

  storeLanguagePreference(preference: LanguagePreference): void {
    this.#store('languagePreference', preference);
  }

  // ------------------------------------------------------------------ switches

  isProactivePromptsEnabled(): boolean {
    return this.#config.proactivePromptsEnabled;
  }

  storeProactivePromptsEnabled(enabled: boolean): void {
    this.#store('proactivePromptsEnabled', enabled);
  }

  storeNotificationPreviewEnabled(enabled: boolean): void {
    this.#store('reminderNotificationPreviewEnabled', enabled);
  }

  isPetTossEnabled(): boolean {
    return this.#config.petTossEnabled;
  }

  storePetTossEnabled(enabled: boolean): void {
    this.#store('petTossEnabled', enabled);
  }

  storeDockMode(mode: DockMode): void {
    this.#store('dockMode', mode);
  }

  getDesktopArchiveFolderName(): string {
    return this.#config.desktopArchiveFolderName;
  }

  storeDesktopArchiveFolderName(name: string): void {
    this.#store('desktopArchiveFolderName', name);
  }

  getRestScreenPreferences(): RestScreenPreferences {
    return structuredClone(this.#config.restScreenPreferences);
  }

  storeRestScreenPreferences(preferences: RestScreenPreferences): void {
    // Cloned on the way in as well as on the way out, so the caller's object and the settings
    // share no nested parts.
    this.#store('restScreenPreferences', structuredClone(preferences));
  }

  /** There is no way back to "unasked": whoever has answered is not asked again. */
  setChatHistoryMode(mode: Exclude<ChatHistoryMode, 'unasked'>): void {
    // Mode and consent version change in one update because parseConfig rejects a file where the
    // mode is answered but the consent version is still null.
    this.updateConfig((draft) => {
      draft.chatHistoryMode = mode;
      draft.chatHistoryConsentVersion = historyConsentVersion;
    });
  }

  // ----------------------------------------------------------- model providers

  storeProviderUpsert(request: Omit<ProviderView, 'hasKey'>): void {
    const { id, label, format, baseURL, model, enabled } = request;
    this.updateConfig(({ providers }) => {
      const index = providers.findIndex((record) => record.id === id);
      // findIndex gives -1 for a new id, and providers[-1] is undefined, hence the fallback to an
      // empty object.
      const { apiKeyEnc, apiKeyOrigin } = providers[index] ?? {};
      // A key is carried over only while the new address has the origin it was stored for.
      // Otherwise the record is built without it, so that a key entered for one server does not go
      // to another; the user has to enter it again.
      const key = apiKeyEnc && apiKeyOrigin === urlOrigin(baseURL) ? { apiKeyEnc, apiKeyOrigin } : {};
      const record = { id, label, format, baseURL, model, enabled, ...key };
      // At index 2 the record takes the old one's place, which keeps the order of the list. A new
      // id goes to the end, where the delete count of 1 finds nothing to remove.
      providers.splice(index < 0 ? providers.length : index, 1, record);
    });
  }

  /** An empty key removes the stored one. */
  setProviderKey(providerId: string, apiKey: string): void {
    const baseURL = this.#provider(providerId)?.baseURL;
    // Without a record there is no address to bind the key to, so an unknown provider is ignored.
    if (baseURL === undefined) return;
    const apiKeyOrigin = apiKey ? urlOrigin(baseURL) : undefined;
    const apiKeyEnc = apiKeyOrigin ? encryptApiKey(this.#storage, apiKey) : undefined;
    // The undefined values matter: spread over the record they overwrite a former key, whereas
    // leaving the properties out would keep it.
    this.#updateProvider(providerId, { apiKeyEnc, apiKeyOrigin });
  }

  /** Stores what a connection test has just confirmed. Returns false when the settings have changed since. */
  activateTestedProvider(providerId: string, tested: { baseURL: string; model: string; apiKey?: string }): boolean {
    const { baseURL, model, apiKey } = tested;
    const record = this.#provider(providerId);
    const apiKeyOrigin = urlOrigin(baseURL);
    if (!record || !apiKeyOrigin) return false;
    // When no key is passed, the stored one has to serve. It must be usable and belong to the
    // tested origin, or else the address was changed after the key was entered.
    if (!apiKey && !(hasUsableApiKey(record) && record.apiKeyOrigin === apiKeyOrigin)) return false;
    // The empty object leaves the stored key and its origin untouched.
    const key = apiKey ? { apiKeyEnc: encryptApiKey(this.#storage, apiKey), apiKeyOrigin } : {};
    // The third argument makes this provider the active one in the same update that stores its
    // address, model and key.
    this.#updateProvider(providerId, { baseURL, model, ...key }, providerId);
    return true;
  }

  hasKey(providerId: string): boolean {
    const record = this.#provider(providerId);
    return record !== undefined && this.#hasKey(record);
  }

  /** Whether keys can be encrypted and decrypted. If the system's secret store is locked, the user is asked first. */
  openKeyStorage(): Promise<boolean> {
    return this.#storage.isAsyncEncryptionAvailable();
  }

  /** Returns false when the active provider has a key that cannot be decrypted. */
  async openActiveKey(): Promise<boolean> {
    const { activeProviderId } = this.#config;
    // True without opening the key storage when no provider is active or the active one has no
    // key, so the user is not asked to unlock anything needlessly.
    return activeProviderId === null || !this.hasKey(activeProviderId) || this.openKeyStorage();
  }

  /** `apiKey` is empty when there is none that may be used. */
  getProviderWithKey(providerId: string): ActiveProvider | null {
    const record = this.#provider(providerId);
    if (!record) return null;
    const { id, format, baseURL, model } = record;
    const apiKey = hasUsableApiKey(record) ? decryptApiKey(this.#storage, record.apiKeyEnc) : '';
    return { id, format, baseURL, model, apiKey };
  }

  getActiveProvider(): ActiveProvider | null {
    const { activeProviderId } = this.#config;
    const provider = activeProviderId === null ? null : this.getProviderWithKey(activeProviderId);
    // Stricter than getProviderWithKey: a provider whose key came out empty counts as none.
    return provider?.apiKey ? provider : null;
  }

  #hasKey(record: ProviderRecord): boolean {
    return hasUsableApiKey(record) && isApiKeyKept(this.#storage, record.apiKeyEnc);
  }

  #describeProvider(record: ProviderRecord): ProviderView {
    const { id, label, format, baseURL, model, enabled } = record;
    // The fields are picked by name, so the encrypted key and its origin stay out of the public
    // configuration.
    return { id, label, format, baseURL, model, enabled, hasKey: this.#hasKey(record) };
  }

  #provider(providerId: string): ProviderRecord | undefined {
    return this.#config.providers.find(({ id }) => id === providerId);
  }

  /**
   * The default for activeProviderId reads the current choice, so a caller that names none writes
   * it back unchanged.
   */
  #updateProvider(
    providerId: string,
    change: Partial<ProviderRecord>,
    activeProviderId = this.#config.activeProviderId,
  ) {
    this.updateConfig((draft) => {
      // An id that matches no record leaves the contents of the list as they were.
      draft.providers = draft.providers.map((record) => (record.id === providerId ? { ...record, ...change } : record));
      draft.activeProviderId = activeProviderId;
    });
  }

  /**
   * Key ties the value to the field's own type, so a DockMode cannot be stored under
   * 'petTossEnabled', for example.
   */
  #store<Key extends keyof AppConfig>(key: Key, value: AppConfig[Key]): void {
    this.updateConfig((draft) => {
      draft[key] = value;
    });
  }
}
