/*
 * Gives `window.api` the type `SettingsApi`; the cast checks nothing at run time.
 */
import type { SettingsApi } from '../../../shared/channels/pages.ts';

export const settingsApi = window.api as SettingsApi;
