/*
 * Keeps the plugin overview together with marks for running actions, and publishes them as one
 * state. An overview comes from a read, from the main process's own messages or from the result of
 * an action. Each of these goes through one MainValue, and #follow copies what it holds into the
 * state. Until start is called, #follow does not listen to that value.
 */
import type { SettingsApi } from '../../../../shared/channels/pages.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { DistributionOperation, PluginActionResult, PluginCenterOverview } from '../../../../shared/plugins.ts';
import { Live } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';

export interface PluginCenterState {
  /** The last known state; kept when reading it fails. */
  overview: PluginCenterOverview | null;
  loadFailed: boolean;
  retryingHost: boolean;
  refreshingCatalog: boolean;
  /** The plugin with a running action. */
  changingPluginId: string | null;
}

/**
 * Narrowed to the calls used here, so a test can pass a small object instead of the whole settings
 * API.
 */
type Api = Pick<
  SettingsApi,
  | 'getPluginCenterOverview'
  | 'installPlugin'
  | 'onPluginCenterOverview'
  | 'refreshPluginCatalog'
  | 'retryPluginHost'
  | 'rollbackPlugin'
  | 'setPluginEnabled'
  | 'uninstallPlugin'
  | 'updatePlugin'
>;

/** The state of all plugins, shared by the whole window. */
export class PluginCenter extends Live<PluginCenterState> {
  readonly #api: Api;
  readonly #overview: MainValue<PluginCenterOverview>;

  constructor(api: Api) {
    super({
      overview: null,
      loadFailed: false,
      retryingHost: false,
      refreshingCatalog: false,
      changingPluginId: null,
    });
    this.#api = api;
    this.#overview = new MainValue({ ask: api.getPluginCenterOverview, listen: api.onPluginCenterOverview });
  }

  /**
   * The listener is added before the value starts, so a change during the start is not missed.
   */
  start(): Off {
    return together(this.#overview.onChange(this.#follow), this.#overview.start());
  }

  /**
   * Clears the error first, so the user sees a new try. The closing #follow is needed when the
   * read fails again: the value stays null, and loadFailed must return to true even if no change
   * is reported.
   */
  readonly reload = async (): Promise<void> => {
    this.patch({ loadFailed: false });
    await this.#overview.ask();
    this.#follow();
  };

  /**
   * The API function is handed over without its object and must not rely on `this`.
   */
  readonly retryHost = (): Promise<PluginActionResult> =>
    this.#act({ retryingHost: true }, { retryingHost: false }, this.#api.retryPluginHost);

  readonly refreshCatalog = (): Promise<PluginActionResult> =>
    this.#act({ refreshingCatalog: true }, { refreshingCatalog: false }, this.#api.refreshPluginCatalog);

  readonly change = (
    pluginId: string,
    action: DistributionOperation,
    clearData = false,
  ): Promise<PluginActionResult> => {
    // The calls are wrapped in functions, so only the chosen one runs. clearData matters to
    // uninstall alone.
    const calls: Record<DistributionOperation, () => Promise<PluginActionResult>> = {
      install: () => this.#api.installPlugin(pluginId),
      update: () => this.#api.updatePlugin(pluginId),
      rollback: () => this.#api.rollbackPlugin(pluginId),
      uninstall: () => this.#api.uninstallPlugin(pluginId, { clearData }),
      enable: () => this.#api.setPluginEnabled(pluginId, true),
      disable: () => this.#api.setPluginEnabled(pluginId, false),
    };
    return this.#act({ changingPluginId: pluginId }, { changingPluginId: null }, calls[action]);
  };

  readonly #follow = () => {
    const { state } = this.#overview;
    // A null value adds no overview to the patch, so the previous one stays visible beside
    // loadFailed: true.
    this.patch({ loadFailed: state === null, ...(state && { overview: state }) });
  };

  async #act(
    during: Partial<PluginCenterState>,
    after: Partial<PluginCenterState>,
    call: () => Promise<PluginActionResult>,
  ): Promise<PluginActionResult> {
    this.patch(during);
    try {
      const result = await call();
      // Taken without looking at result.ok, because a refusal brings an overview too. If the call
      // throws, this is skipped and the old overview stays.
      this.#overview.take(result.overview);
      return result;
    } finally {
      this.patch(after);
    }
  }
}
