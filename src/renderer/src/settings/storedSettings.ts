import type { SettingsApi } from '../../../shared/channels/pages.ts';
import type { ProviderPreset, PublicConfig } from '../../../shared/config.ts';
import type { Off } from '../../../shared/emitter.ts';
import { Live } from '../kit/live.ts';

export interface StoredSettingsState {
  config: PublicConfig;
  presets: readonly ProviderPreset[];
  opensAtLogin: boolean;
  /** What stands in the two fields that are saved with a button. */
  petNameText: string;
  archiveFolderText: string;
}

/** What main has stored, as the window saw it last; null until it was read for the first time. */
export class StoredSettings extends Live<StoredSettingsState | null> {
  readonly #api: Pick<SettingsApi, 'getConfig' | 'getPresets' | 'getAutoLaunch'>;

  constructor(api: Pick<SettingsApi, 'getConfig' | 'getPresets' | 'getAutoLaunch'>) {
    super(null);
    this.#api = api;
  }

  start(): Off {
    void this.reload();
    return () => {};
  }

  readonly reload = async (): Promise<void> => {
    const [config, presets, opensAtLogin] = await Promise.all([
      this.#api.getConfig(),
      this.#api.getPresets(),
      this.#api.getAutoLaunch(),
    ]);
    const { petName, desktopArchiveFolderName } = config;
    this.become({ config, presets, opensAtLogin, petNameText: petName, archiveFolderText: desktopArchiveFolderName });
  };

  readonly change = (part: Partial<StoredSettingsState>): void => {
    if (this.state) this.become({ ...this.state, ...part });
  };

  readonly changeConfig = (part: Partial<PublicConfig>): void => {
    if (this.state) this.change({ config: { ...this.state.config, ...part } });
  };
}
