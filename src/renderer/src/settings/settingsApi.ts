import type { SettingsApi } from '../../../shared/channels/pages.ts';

/** The way to everything outside of this page. */
export const settingsApi = window.api as SettingsApi;
