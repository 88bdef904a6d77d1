/*
 * Joins three sources into what the plugin center shows: the registry, a snapshot of the plugin
 * host and the distribution of fetched plugins. The constructor settles one state for each plugin,
 * and the questions about dependencies are answered from those states. `overview` then builds the
 * items, taking the state of a fetched plugin from its installation and that of the others from
 * the host. Installations and states are read once, so a change needs a new instance.
 */
import type {
  PluginCenterItem,
  PluginCenterOverview,
  PluginInstallation,
  PluginLifecycleState,
} from '../../../shared/plugins.ts';
import { isPluginHostRuntime, pluginImplementationKind } from '../base/builtinManifests.ts';
import { activeDependents, hasAllDependencies } from '../base/dependencies.ts';
import type { PluginManifest } from '../base/manifest.ts';
import type { PluginDistribution } from '../base/productDistribution.ts';
import type { RegistryEntry, ResolvedPluginRegistry } from '../base/registry.ts';
import type { PluginHostSnapshot, PluginRuntimeStatus } from '../base/runtime.ts';

/** Whether the user switches a plugin on and off in the host. */
export const isUserControllable = ({ id, bundled, required, disableable }: PluginManifest): boolean =>
  bundled && !required && disableable && isPluginHostRuntime(id);

/**
 * An update that is waiting does not stop a plugin. With `update-available`, `canDisable` decides
 * whether it counts as active.
 */
const countsAsActive = ({ state, canDisable }: PluginInstallation): boolean =>
  state === 'active' || (state === 'update-available' && canDisable);

/** The states of all plugins at one moment, of those in the host and of the fetched ones. */
export class PluginStates {
  readonly #registry: ResolvedPluginRegistry;
  readonly #snapshot: PluginHostSnapshot | undefined;
  readonly #distribution: PluginDistribution | undefined;
  readonly #statuses: ReadonlyMap<string, PluginRuntimeStatus>;
  readonly #installations = new Map<string, PluginInstallation>();
  /** State of each plugin, as those that depend on it see it. */
  readonly #states = new Map<string, PluginLifecycleState | undefined>();
  /**
   * An arrow function in a field, so it can be handed to the dependency helpers without losing
   * `this`.
   */
  readonly #stateOf = (pluginId: string) => this.#states.get(pluginId);

  constructor(given: {
    registry: ResolvedPluginRegistry;
    /** Undefined while there is no host. */
    snapshot: PluginHostSnapshot | undefined;
    distribution: PluginDistribution | undefined;
  }) {
    this.#registry = given.registry;
    this.#snapshot = given.snapshot;
    this.#distribution = given.distribution;
    // Without a snapshot the map is empty, and host plugins then have the state undefined.
    this.#statuses = new Map(given.snapshot?.plugins.map((status) => [status.pluginId, status]));
    for (const { manifest } of given.registry.plugins) {
      const { id, bundled } = manifest;
      const installation = given.distribution?.installation(manifest);
      if (installation) this.#installations.set(id, installation);
      const isActive = installation !== undefined && countsAsActive(installation);
      const isDistributed = given.distribution !== undefined && !bundled;
      // A fetched plugin is only active or inactive to its dependents: a failed installation is
      // 'inactive' here, although its item shows 'failed'. A bundled plugin, or any plugin while
      // there is no distribution, keeps the state the host reports.
      this.#states.set(id, isDistributed ? (isActive ? 'active' : 'inactive') : this.#statuses.get(id)?.state);
    }
  }

  /** Always false for a plugin that does not run. */
  hasActiveDependents(pluginId: string): boolean {
    // A paused plugin counts as running, so its active dependents still block switching it off.
    const isRunning = ['active', 'paused'].includes(this.#stateOf(pluginId) ?? '');
    return isRunning && activeDependents(this.#registry, pluginId, this.#stateOf).length > 0;
  }

  hasAllDependencies(manifest: PluginManifest): boolean {
    return hasAllDependencies(this.#registry, manifest, this.#stateOf);
  }

  overview(isEnabled: (pluginId: string) => boolean): PluginCenterOverview {
    return {
      schemaVersion: 2,
      enabled: this.#registry.enabled,
      safeMode: this.#snapshot?.safeMode ?? false,
      safeModeReason: this.#snapshot?.safeModeReason ?? null,
      items: this.#registry.plugins.map((entry) => this.#item(entry, isEnabled)),
      ...(this.#distribution && { distribution: this.#distribution.overview() }),
    };
  }

  #item({ manifest, state }: RegistryEntry, isEnabled: (pluginId: string) => boolean): PluginCenterItem {
    // The fields named here are kept out of the item, with `contributes` returning as
    // `contributions`. Other manifest fields pass through `shown`, so a new one appears in the
    // overview unless it is added here.
    const { apiVersion, platforms, appVersion, contributes, dataSchemaVersion, ...shown } = manifest;
    const { id, required, disableable } = manifest;
    const installation = this.#installations.get(id);
    const status = this.#statuses.get(id);
    const userEnabled = isEnabled(id);
    // A plugin that the user has switched off is shown as off, although it failed before.
    const isOff = status?.state === 'failed' && !userEnabled;
    const item = {
      ...shown,
      contributions: contributes,
      registryState: state,
      lifecycleState: isOff ? 'inactive' : (status?.state ?? state),
      runtimeErrorCode: isOff ? null : (status?.errorCode ?? null),
      implementation: pluginImplementationKind(id),
      userControllable: isUserControllable(manifest),
      userEnabled,
      disableBlockedByDependents: this.hasActiveDependents(id),
      ...(installation && { installation }),
    };
    // From here on the plugin is a fetched one, and its installation overrides what the host and
    // the saved choices say.
    if (!installation || manifest.bundled) return item;
    return {
      ...item,
      lifecycleState: installedState(installation),
      userControllable: !required && disableable,
      userEnabled: installation.canDisable,
    };
  }
}

function installedState(installation: PluginInstallation): PluginLifecycleState {
  const { state } = installation;
  // Must come first, because it handles `update-available` with `canDisable`. Without `canDisable`
  // that state falls through to the last line: 'inactive' if a version is installed, 'registered'
  // if `installedVersion` is null.
  if (countsAsActive(installation)) return 'active';
  if (state === 'failed' || state === 'damaged') return 'failed';
  if (state === 'starting') return 'activating';
  return installation.installedVersion === null ? 'registered' : 'inactive';
}
