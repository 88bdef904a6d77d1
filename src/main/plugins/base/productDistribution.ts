import type { Off } from '../../../shared/emitter.ts';
import type { DistributionOverview, PluginInstallation } from '../../../shared/plugins.ts';
import { CodedError } from '../../base/codedError.ts';
import type { PluginManifest } from './manifest.ts';

/** A refusal that the plugin center knows how to explain. */
export class ProductPluginDistributionError extends CodedError<string> {
  override readonly name = 'ProductPluginDistributionError';
}

/** Brings, runs and removes the plugins that do not come with the application. */
export interface PluginDistribution {
  initialize(): Promise<unknown>;
  shutdown(): Promise<unknown>;
  /** There is another plugin host. What runs has to be led to it. */
  reconnect(): Promise<unknown>;
  /** Tells that something about it has changed. */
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
