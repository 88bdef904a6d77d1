import type { SettingsApi } from '../../../shared/channels/pages.ts';
import type { Off } from '../../../shared/emitter.ts';
import { Live } from '../kit/live.ts';
import type { SettingsTabId } from './tabs.ts';

/** The tab that was asked for last, by the user or by main. */
export class CurrentTab extends Live<SettingsTabId> {
  readonly #api: Pick<SettingsApi, 'onSettingsNavigate'>;

  constructor(api: Pick<SettingsApi, 'onSettingsNavigate'>) {
    super('pet');
    this.#api = api;
  }

  start(): Off {
    return this.#api.onSettingsNavigate(this.select);
  }

  readonly select = (tab: SettingsTabId): void => this.become(tab);
}
