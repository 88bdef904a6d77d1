import type { Off } from '../../../shared/emitter.ts';
import type { DistributionOverview, PluginInstallation } from '../../../shared/plugins.ts';
import { CodedError } from '../../base/codedError.ts';
import type { PluginManifest } from './manifest.ts';

/** An expected failure. The plugin center explains its code to the user. */
export class ProductPluginDistributionError extends CodedError<string> {
  override readonly name = 'ProductPluginDistributionError';
}

/** Downloads, runs and removes the plugins that do not come with the application. */
export interface PluginDistribution {
  initialize(): Promise<unknown>;
  shutdown(): Promise<unknown>;
  /** Connects the running plugins with a new plugin host. */
  reconnect(): Promise<unknown>;
  /** The listener is called after each change of a plugin or of the catalog. */
  subscribe(listener: () => void): Off;
  overview(): DistributionOverview;
  installation(manifest: PluginManifest): PluginInstallation | undefined;

  setEnabled(pluginId: string, enabled: boolean): Promise<unknown>;
  refreshCatalog(): Promise<unknown>;
  install(pluginId: string): Promise<unknown>;
  update(pluginId: string): Promise<unknown>;
  rollback(pluginId: string): Promise<unknown>;
  uninstall(pluginId: string, clearData: boolean): Promise<unknown>;
}
