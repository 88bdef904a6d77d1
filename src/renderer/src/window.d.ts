import type { ChatApi, DropApi, PetApi, RestScreenApi, SettingsApi } from '../../shared/channels/pages.ts';

declare global {
  interface Window {
    /** Each page finds the object of its own kind: `window.api as PetApi`. */
    readonly api: PetApi | DropApi | SettingsApi | ChatApi;
    /** Only in the rest screen. */
    readonly restScreen: RestScreenApi;
  }
}
