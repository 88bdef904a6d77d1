import type { PluginActionResult, PluginCenterOverview } from '../../shared/plugins.ts';
import type { Port } from '../ports/table.ts';

const overview: PluginCenterOverview = {
  schemaVersion: 2,
  enabled: false,
  safeMode: false,
  safeModeReason: null,
  items: [],
};

const refuse = async (): Promise<PluginActionResult> => ({ ok: false, overview, errorCode: 'REGISTRY_DISABLED' });

/** The plugin center of a run without plugins, in which every feature works by itself. */
export const pluginsOff: Port<'plugins'> = {
  overview: () => overview,
  subscribe: () => () => {},
  retryHost: refuse,
  setPluginEnabled: refuse,
  refreshPluginCatalog: refuse,
  installPlugin: refuse,
  updatePlugin: refuse,
  rollbackPlugin: refuse,
  uninstallPlugin: refuse,
};
