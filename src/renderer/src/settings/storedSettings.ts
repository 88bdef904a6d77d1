/*
 * Holds the stored settings for the pages, along with the texts typed but not yet saved. `start`
 * loads everything once and follows the plugin overview; when a plugin becomes active, the config
 * is read again and merged in. Changes made before the first load are dropped, because there is no
 * state to merge them into.
 */
import type { SettingsApi } from '../../../shared/channels/pages.ts';
import type { ProviderPreset, PublicConfig } from '../../../shared/config.ts';
import type { Off } from '../../../shared/emitter.ts';
import type { PluginCenterOverview } from '../../../shared/plugins.ts';
import { Live } from '../kit/live.ts';

export interface StoredSettingsState {
  config: PublicConfig;
  presets: readonly ProviderPreset[];
  opensAtLogin: boolean;
  /** Unsaved texts of the two fields that have a save button. */
  petNameText: string;
  archiveFolderText: string;
}

type Api = Pick<SettingsApi, 'getConfig' | 'getPresets' | 'getAutoLaunch' | 'onPluginCenterOverview'>;

/** The settings that main has stored; null until they have loaded. */
export class StoredSettings extends Live<StoredSettingsState | null> {
  readonly #api: Api;
  /**
   * Ids of the plugins that were active at the last push, kept to tell a newly started one from
   * one that was running already.
   */
  #running: readonly string[] = [];

  constructor(api: Api) {
    super(null);
    this.#api = api;
  }

  /**
   * The returned function ends the plugin subscription; it does not cancel a load under way.
   */
  start(): Off {
    void this.reload();
    return this.#api.onPluginCenterOverview(this.#followPlugins);
  }

  /** Some settings are readable only while their plugin runs. Unsaved texts are kept. */
  readonly #followPlugins = async ({ items }: PluginCenterOverview) => {
    const running = items.filter(({ lifecycleState }) => lifecycleState === 'active').map(({ id }) => id);
    // From ['a'] to ['a', 'b'] counts as new, from ['a', 'b'] to ['a'] does not.
    const hasNew = running.some((id) => !this.#running.includes(id));
    // Set before the await, so a push that arrives during the read compares with this list. Ids
    // that stopped drop out, which makes their next start count as new.
    this.#running = running;
    if (hasNew) this.changeConfig(await this.#api.getConfig());
  };

  /**
   * Waits for all three reads, so the state appears in one piece; if one rejects, the state stays
   * as it was. It also resets both unsaved texts to the stored names, unlike `changeConfig`.
   */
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
    if (this.state) this.patch(part);
  };

  /**
   * Merges over the current config and leaves the text fields alone, even when `part` brings
   * another `petName`.
   */
  readonly changeConfig = (part: Partial<PublicConfig>): void => {
    if (this.state) this.change({ config: { ...this.state.config, ...part } });
  };
}
