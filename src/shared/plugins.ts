/** Types of the plugin center. */

import type { OverviewActionResult } from './overviewAction.ts';
import type { Language } from './values.ts';

/**
 * The list exists at run time and the type is derived from it, so a new kind is added only here.
 * Without `as const` the type would widen to string. The other lists of plugin values work the
 * same way.
 */
export const pluginKinds = ['system-required', 'builtin-optional', 'integration', 'resource'] as const;
export type PluginKind = (typeof pluginKinds)[number];

export const pluginCategories = [
  'system',
  'feature',
  'agent',
  'application',
  'native-pet',
  'resource',
  'channel',
] as const;
export type PluginCategory = (typeof pluginCategories)[number];

export const pluginUpdatePolicies = ['app-locked', 'independent'] as const;
export type PluginUpdatePolicy = (typeof pluginUpdatePolicies)[number];

export const pluginPrivacyLevels = ['local-only', 'metadata-only', 'content-access'] as const;
export type PluginPrivacyLevel = (typeof pluginPrivacyLevels)[number];

export const pluginPermissions = [
  'agent-runtime.control',
  'asset.read',
  'conversation.bridge',
  'desktop.files',
  'diagnostics.open',
  'external-link.open',
  'filesystem.user-selected',
  'global-shortcut',
  'host-config.write',
  'ipc.authorized',
  'local-bridge',
  'model.invoke',
  'native-pet.control',
  'network.declared-origin',
  'notification.deliver',
  'pointer.observe',
  'power-events',
  'process.launch',
  'safe-storage',
  'screen.read',
  'settings.contribute',
  'storage.namespaced',
  'user-export',
  'window.manage',
] as const;
export type PluginPermission = (typeof pluginPermissions)[number];

export const pluginContributions = [
  'access-center.section',
  'background.task',
  'conversation.center',
  'pet.context-action',
  'pet.reaction-provider',
  'pet.shell',
  'resource.catalog',
  'rest-screen.scene-provider',
  'settings.section',
] as const;
export type PluginContribution = (typeof pluginContributions)[number];

/**
 * Has no list at run time, unlike the kinds and categories, so there is nothing here to check an
 * incoming value against.
 */
export type PluginLifecycleState =
  | 'registered'
  | 'inactive'
  | 'incompatible'
  | 'disabled'
  | 'activating'
  | 'active'
  | 'pausing'
  | 'paused'
  | 'deactivating'
  | 'failed';

/**
 * Each of these has its own "can" flag in `PluginInstallation`. Clearing data has a flag too but
 * is no operation, so it cannot appear in `operation` or `failedOperation`.
 */
export type DistributionOperation = 'install' | 'update' | 'rollback' | 'uninstall' | 'enable' | 'disable';

/** The installation of a plugin from the official catalog. */
export interface PluginInstallation {
  delivery: 'bundled-required' | 'remote-optional';
  state:
    | 'bundled'
    | 'unavailable'
    | 'downloading'
    | 'failed'
    /** Files are unreadable or differ from what was installed. */
    | 'damaged'
    | 'starting'
    | 'update-available'
    | 'active'
    | 'installed-disabled'
    | 'not-installed';
  installedVersion: string | null;
  availableVersion: string | null;
  previousVersion: string | null;
  operation: DistributionOperation | null;
  /**
   * Any string fits, so the compiler does not catch a misspelt code.
   */
  errorCode: string | null;
  /** The failed action, or "enable" when the plugin failed to start. */
  failedOperation: DistributionOperation | null;
  canInstall: boolean;
  /** Also true for a plugin that is on but does not run: enabling starts it again. */
  canEnable: boolean;
  canDisable: boolean;
  canUpdate: boolean;
  canRollback: boolean;
  canUninstall: boolean;
  canClearData: boolean;
}

export interface PluginCenterItem {
  id: string;
  /**
   * Needs a name for each supported language: adding one to `supportedLanguages` stops items
   * without that name from compiling.
   */
  displayName: Record<Language, string>;
  version: string;
  kind: PluginKind;
  category: PluginCategory;
  bundled: boolean;
  required: boolean;
  disableable: boolean;
  updatePolicy: PluginUpdatePolicy;
  privacyLevel: PluginPrivacyLevel;
  permissions: readonly PluginPermission[];
  /**
   * Plain strings, so the compiler does not notice an entry that matches nothing.
   */
  dependencies: { readonly required: readonly string[]; readonly optional: readonly string[] };
  capabilities: {
    readonly provides: readonly string[];
    readonly requires: readonly string[];
    readonly optional: readonly string[];
  };
  contributions: readonly PluginContribution[];
  /**
   * Both values also occur in `lifecycleState`, but the two fields are separate: an item can be
   * "registered" here and "active" there.
   */
  registryState: 'registered' | 'incompatible';
  lifecycleState: PluginLifecycleState;
  runtimeErrorCode: string | null;
  implementation: 'plugin-host' | 'system-foundation' | 'aggregate-shell' | 'legacy';
  /** Whether the plugin center has a switch for it. */
  userControllable: boolean;
  userEnabled: boolean;
  disableBlockedByDependents: boolean;
  /**
   * Left out rather than null when there is none, so test for undefined before reading the flags.
   */
  installation?: PluginInstallation;
}

export interface DistributionOverview {
  status: 'unconfigured' | 'idle' | 'refreshing' | 'ready' | 'failed';
  catalogSequence: number | null;
  errorCode: string | null;
  /**
   * The literal type rejects false at compile time.
   */
  officialOnly: true;
}

export interface PluginCenterOverview {
  /**
   * A literal, so raising the number here makes the compiler point out code that still builds the
   * old version.
   */
  schemaVersion: 2;
  /** False when features run directly, without the plugin system. */
  enabled: boolean;
  safeMode: boolean;
  /**
   * The compiler does not tie this to `safeMode`, so code that builds an overview has to keep the
   * two in step.
   */
  safeModeReason: 'forced' | 'required-plugin-failure' | null;
  items: readonly PluginCenterItem[];
  distribution?: DistributionOverview;
}

/**
 * The code type stays at its default, string, while native pets pass a closed union. Check `ok`
 * first: `errorCode` exists only when it is false.
 */
export type PluginActionResult = OverviewActionResult<PluginCenterOverview>;
