import type { PluginUiContribution } from './declarativeUi.ts';
import type { PluginUninstallResult } from './installedPlugin.ts';

/** State of an installed plugin on this machine: whether the user has switched it on, and whether it runs. */

export const externalPluginHostStates = [
  'stopped',
  'starting',
  'active',
  'paused',
  /** Deactivated, while its process still runs. */
  'inactive',
  'stopping',
  'failed',
] as const;
export type ExternalPluginHostState = (typeof externalPluginHostStates)[number];

export interface LocalPluginLifecycleSnapshot {
  readonly schemaVersion: 1;
  readonly pluginId: string;
  readonly installed: boolean;
  readonly installedVersion: string | null;
  readonly previousVersion: string | null;
  readonly currentInstallId: string | null;
  /**
   * The installed version was taken over by `adoptInstalled`. An interrupted installation can leave one that was not.
   */
  readonly adopted: boolean;
  /** The user has switched it on. It may have failed all the same. */
  readonly enabled: boolean;
  readonly enabledInstallId: string | null;
  readonly hostState: ExternalPluginHostState;
  readonly hostErrorCode: string | null;
  readonly uiContributions: readonly PluginUiContribution[];
}

export interface LocalPluginLifecycle {
  snapshot(): Promise<LocalPluginLifecycleSnapshot>;
  /** Takes over the version that the installer has put on the disk. It is off at first. */
  adoptInstalled(): Promise<LocalPluginLifecycleSnapshot>;
  /** Switches the plugin on and starts it, even if it has failed too often. */
  enable(): Promise<LocalPluginLifecycleSnapshot>;
  /** Starts a plugin that is switched on and does not run. `isByHand`: the user wants it, as with `enable`. */
  restoreEnabled(options?: { isByHand?: boolean }): Promise<LocalPluginLifecycleSnapshot>;
  disable(): Promise<LocalPluginLifecycleSnapshot>;
  uninstall(): Promise<{ readonly uninstall: PluginUninstallResult; readonly lifecycle: LocalPluginLifecycleSnapshot }>;
  /** Ends the process when the application ends. The plugin stays switched on. */
  shutdownEnabled(): Promise<LocalPluginLifecycleSnapshot>;
}
