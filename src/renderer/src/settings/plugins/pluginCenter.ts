import type { SettingsApi } from '../../../../shared/channels/pages.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { PluginActionResult, PluginCenterOverview } from '../../../../shared/plugins.ts';
import { Live } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';

export interface PluginCenterState {
  /** The last that was known. */
  overview: PluginCenterOverview | null;
  loadFailed: boolean;
  retryingHost: boolean;
  /** The plugin that is being switched on or off. */
  changingPluginId: string | null;
}

type Api = Pick<
  SettingsApi,
  'getPluginCenterOverview' | 'onPluginCenterOverview' | 'retryPluginHost' | 'setPluginEnabled'
>;

/** The plugins as the whole window sees them. */
export class PluginCenter extends Live<PluginCenterState> {
  readonly #api: Api;
  readonly #overview: MainValue<PluginCenterOverview>;

  constructor(api: Api) {
    super({ overview: null, loadFailed: false, retryingHost: false, changingPluginId: null });
    this.#api = api;
    this.#overview = new MainValue({ ask: api.getPluginCenterOverview, listen: api.onPluginCenterOverview });
  }

  start(): Off {
    const follow = () => {
      const { state } = this.#overview;
      this.#show({ loadFailed: state === null, ...(state && { overview: state }) });
    };
    return together(this.#overview.onChange(follow), this.#overview.start());
  }

  readonly retryHost = (): Promise<PluginActionResult> =>
    this.#act({ retryingHost: true }, { retryingHost: false }, this.#api.retryPluginHost);

  readonly setPluginEnabled = (pluginId: string, enabled: boolean): Promise<PluginActionResult> =>
    this.#act({ changingPluginId: pluginId }, { changingPluginId: null }, () =>
      this.#api.setPluginEnabled(pluginId, enabled),
    );

  async #act(
    during: Partial<PluginCenterState>,
    after: Partial<PluginCenterState>,
    call: () => Promise<PluginActionResult>,
  ): Promise<PluginActionResult> {
    this.#show(during);
    try {
      const result = await call();
      this.#overview.take(result.overview);
      return result;
    } finally {
      this.#show(after);
    }
  }

  #show(changes: Partial<PluginCenterState>): void {
    this.become({ ...this.state, ...changes });
  }
}
