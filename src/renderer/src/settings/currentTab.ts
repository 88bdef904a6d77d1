import type { SettingsApi } from '../../../shared/channels/pages.ts';
import type { Off } from '../../../shared/emitter.ts';
import { Live } from '../kit/live.ts';
import type { SettingsTabId } from './tabs.ts';

interface Place {
  tab: SettingsTabId;
  /** The plugin card to scroll to; null again once it is visible. */
  pluginId: string | null;
}

/** The selected tab. Main can change it too, for instance from the tray. */
export class CurrentTab extends Live<Place> {
  readonly #api: Pick<SettingsApi, 'onSettingsNavigate'>;

  constructor(api: Pick<SettingsApi, 'onSettingsNavigate'>) {
    super({ tab: 'pet', pluginId: null });
    this.#api = api;
  }

  start(): Off {
    return this.#api.onSettingsNavigate((target) => {
      if (typeof target === 'string') this.select(target);
      else this.showPlugin(target.pluginId);
    });
  }

  readonly select = (tab: SettingsTabId): void => {
    if (tab !== this.state.tab) this.become({ tab, pluginId: null });
  };

  readonly showPlugin = (pluginId: string): void => this.become({ tab: 'agents', pluginId });

  readonly pluginIsShown = (): void => this.patch({ pluginId: null });
}
