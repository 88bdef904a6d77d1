import type { PluginUiContribution } from './declarativeUi.ts';
import type { PluginUninstallResult } from './installedPlugin.ts';

/** What becomes of an installed plugin on this machine: whether it is switched on, and whether it runs. */

export const externalPluginHostStates = [
  'stopped',
  'starting',
  'active',
  'paused',
  /** It was told to end its work, and its process is still there. */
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
  /** It knows of what is installed. An installation that was cut short can leave something that nobody knows of. */
  readonly adopted: boolean;
  /** What the user wants. It may have failed all the same. */
  readonly enabled: boolean;
  readonly enabledInstallId: string | null;
  readonly hostState: ExternalPluginHostState;
  readonly hostErrorCode: string | null;
  readonly uiContributions: readonly PluginUiContribution[];
}

export interface LocalPluginLifecycle {
  snapshot(): Promise<LocalPluginLifecycleSnapshot>;
  /** Takes over what the installer has put there, switched off. */
  adoptInstalled(): Promise<LocalPluginLifecycleSnapshot>;
  /** By hand: also a plugin that has failed too often gets another chance. */
  enable(): Promise<LocalPluginLifecycleSnapshot>;
  /** One that is switched on and does not run. By hand, it gets another chance like any that is switched on. */
  restoreEnabled(options?: { isByHand?: boolean }): Promise<LocalPluginLifecycleSnapshot>;
  disable(): Promise<LocalPluginLifecycleSnapshot>;
  uninstall(): Promise<{ readonly uninstall: PluginUninstallResult; readonly lifecycle: LocalPluginLifecycleSnapshot }>;
  /** When the application ends: it stays switched on. */
  shutdownEnabled(): Promise<LocalPluginLifecycleSnapshot>;
}
