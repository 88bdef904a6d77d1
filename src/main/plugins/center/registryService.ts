import { Emitter, type Off } from '../../../shared/emitter.ts';
import { deepFreeze } from '../../../shared/json.ts';
import type { PluginActionResult, PluginCenterOverview, PluginLifecycleState } from '../../../shared/plugins.ts';
import { CodedError } from '../../base/codedError.ts';
import type { Log } from '../../base/log.ts';
import { SerialQueue } from '../../base/serialQueue.ts';
import type { PluginManifest } from '../base/manifest.ts';
import type { PluginOperationTracker, ReleaseBlock } from '../base/operationTracker.ts';
import { type PluginDistribution, ProductPluginDistributionError } from '../base/productDistribution.ts';
import type { ResolvedPluginRegistry } from '../base/registry.ts';
import type { PluginHostSnapshot } from '../base/runtime.ts';
import type { PluginStorageManager } from '../base/storage.ts';
import { PluginChoices } from './pluginChoices.ts';
import { isUserControllable, PluginStates } from './pluginStates.ts';

/** What is used of `PluginHost`. */
interface Host extends Record<Step, (pluginId: string) => Promise<unknown>> {
  initialize(): Promise<unknown>;
  shutdown(): Promise<void>;
  snapshot(): PluginHostSnapshot;
}

interface Given {
  registry: ResolvedPluginRegistry;
  /** Makes a host that does not run yet. */
  hostFactory: (options: { initiallyInactivePluginIds: readonly string[] }) => Host;
  /** For the user's choices. The plugins' own data has a storage of its own. */
  storageManager: Pick<PluginStorageManager, 'scope'>;
  /** Ids of the plugins whose applications are not linked with the pet. This can take long. */
  resolveInitialDisabledPluginIds: () => Promise<readonly string[]>;
  tracker: Pick<PluginOperationTracker, 'tryBlock' | 'tryBlockAll'>;
  distribution?: PluginDistribution;
  log: Pick<Log, 'logError'>;
}

/** An expected failure. The plugin center explains its code to the user. */
class Refusal extends CodedError<string> {
  constructor(code: string, cause?: unknown) {
    super(code, code, cause);
  }
}

/** The plugin center: shows the plugins, and does what the user wants of them, one thing at a time. */
export class PluginRegistryService {
  readonly #given: Given;
  readonly #choices: PluginChoices;
  readonly #queue = new SerialQueue();
  readonly #changes = new Emitter<{ overview: [PluginCenterOverview] }>();
  /** Plugins of applications that stay off until it is known whether the application is linked. */
  readonly #undecided = new Set<string>();
  #isInitialized = false;
  #host: Host | undefined;
  #lastSnapshot: PluginHostSnapshot | undefined;

  constructor(given: Given) {
    this.#given = given;
    const { registry, distribution, storageManager, log } = given;
    const storage = storageManager.scope('system.plugin-preferences', 1);
    const canBeSwitched = (pluginId: string) => {
      const manifest = this.#manifestOf(pluginId);
      if (!manifest) return false;
      const isDistributed =
        distribution !== undefined && !manifest.bundled && !manifest.required && manifest.disableable;
      return isDistributed || isUserControllable(manifest);
    };
    this.#choices = new PluginChoices({ registry, storage, canBeSwitched, log });
    distribution?.subscribe(() => void this.#publish());
  }

  overview(): PluginCenterOverview {
    const isEnabled = (id: string) => !this.#choices.isDisabled(id) && !this.#undecided.has(id);
    return deepFreeze(this.#states.overview(isEnabled));
  }

  subscribe(listener: (overview: PluginCenterOverview) => void): Off {
    return this.#changes.on('overview', listener);
  }

  preservedDisabledPluginIds(): string[] {
    return this.#choices.disabledPluginIds;
  }

  /** Rejects only when the plugin host cannot start. No plugin runs then. */
  initialize(): Promise<PluginCenterOverview> {
    return this.#queue.run(async () => {
      if (!this.#isInitialized && this.#given.registry.enabled) await this.#start();
      this.#isInitialized = true;
      return this.#publish();
    });
  }

  /** Starts the fetched plugins that the user has left on. Each needs a process, so this comes after the pet. */
  startFetched(): Promise<void> {
    const { distribution, log } = this.#given;
    return this.#queue.run(async () => {
      // Only logged: the plugins that come with the application run all the same.
      await distribution?.initialize().catch((error) => log.logError('plugins.distributionFailed', error));
      this.#publish();
    });
  }

  /**
   * At the first start, switches on the plugins of applications that are linked already, except where the user was
   * quicker. Finding them takes a while, so this is called when the pet is there.
   */
  async settleApplicationDefaults(): Promise<void> {
    if (this.#undecided.size === 0) return;
    const { resolveInitialDisabledPluginIds, log } = this.#given;
    let unlinked: readonly string[] | undefined;
    try {
      unlinked = await resolveInitialDisabledPluginIds();
    } catch (error) {
      // All of them are switched on, and the next start looks again.
      log.logError('plugins.applicationsUnknown', error);
    }
    await this.#queue.run(async () => {
      if (!this.#host) return;
      for (const id of this.#undecided) {
        if (unlinked?.includes(id)) continue;
        this.#undecided.delete(id);
        await this.#host.activate(id).catch((error) => log.logError('plugins.applicationFailed', error, { id }));
      }
      if (unlinked) await this.#storeUndecided();
      this.#publish();
    });
  }

  retryHost(): Promise<PluginActionResult> {
    const { distribution, log } = this.#given;
    return this.#act(async () => {
      const release = this.#given.tracker.tryBlockAll();
      if (!release) throw new Refusal('OPERATION_IN_PROGRESS');
      const host = this.#host;
      this.#host = undefined;
      this.#lastSnapshot = undefined;
      try {
        await host?.shutdown();
        // Before the new host starts, since its plugins begin operations at once.
        release();
        await this.#startHost();
        await distribution?.reconnect().catch((error) => log.logError('plugins.reconnectFailed', error));
        const { safeMode, items } = this.overview();
        if (safeMode || items.some(({ lifecycleState }) => lifecycleState === 'failed')) {
          throw new Refusal('PLUGINS_FAILED');
        }
      } catch (error) {
        throw error instanceof Refusal ? error : new Refusal('HOST_RETRY_FAILED', error);
      } finally {
        release();
      }
    });
  }

  setPluginEnabled(pluginId: string, enabled: boolean): Promise<PluginActionResult> {
    return this.#act(async () => {
      const manifest = this.#manifestOf(pluginId);
      if (!manifest) throw new Refusal('PLUGIN_NOT_FOUND');
      if (!manifest.bundled && this.#given.distribution) {
        if (enabled && !this.#states.hasAllDependencies(manifest)) throw new Refusal('LIFECYCLE_FAILED');
        if (!enabled && this.#states.hasActiveDependents(pluginId)) throw new Refusal('DEPENDENTS_ACTIVE');
        return this.#withDistribution((distribution) => distribution.setEnabled(pluginId, enabled), pluginId);
      }
      if (manifest.required || !manifest.disableable) throw new Refusal('PLUGIN_NOT_DISABLEABLE');
      if (!isUserControllable(manifest)) throw new Refusal('PLUGIN_NOT_CONTROLLABLE');
      if (!this.#host || this.#host.snapshot().safeMode) throw new Refusal('HOST_UNAVAILABLE');
      // The host would count it as failed, and never start it again.
      if (enabled && !this.#states.hasAllDependencies(manifest)) throw new Refusal('LIFECYCLE_FAILED');
      await this.#switchAndSave(this.#host, manifest, enabled);
    });
  }

  refreshPluginCatalog(): Promise<PluginActionResult> {
    return this.#act(() => this.#withDistribution((distribution) => distribution.refreshCatalog()));
  }

  installPlugin(pluginId: string): Promise<PluginActionResult> {
    return this.#act(() => this.#withDistribution((distribution) => distribution.install(pluginId), pluginId));
  }

  updatePlugin(pluginId: string): Promise<PluginActionResult> {
    return this.#act(() => this.#withDistribution((distribution) => distribution.update(pluginId), pluginId));
  }

  rollbackPlugin(pluginId: string): Promise<PluginActionResult> {
    return this.#act(() => this.#withDistribution((distribution) => distribution.rollback(pluginId), pluginId));
  }

  uninstallPlugin(pluginId: string, clearData: boolean): Promise<PluginActionResult> {
    return this.#act(async () => {
      if (this.#states.hasActiveDependents(pluginId)) throw new Refusal('DEPENDENTS_ACTIVE');
      await this.#withDistribution((distribution) => distribution.uninstall(pluginId, clearData), pluginId);
    });
  }

  shutdown(): Promise<void> {
    return this.#queue.run(async () => {
      const host = this.#host;
      this.#host = undefined;
      try {
        await this.#given.distribution?.shutdown();
      } finally {
        await host?.shutdown();
        this.#lastSnapshot = host?.snapshot();
      }
    });
  }

  get #states(): PluginStates {
    const { registry, distribution } = this.#given;
    return new PluginStates({ registry, snapshot: this.#host?.snapshot() ?? this.#lastSnapshot, distribution });
  }

  #manifestOf(pluginId: string): PluginManifest | undefined {
    return this.#given.registry.plugins.find(({ manifest }) => manifest.id === pluginId)?.manifest;
  }

  #publish(): PluginCenterOverview {
    const overview = this.overview();
    this.#changes.emit('overview', overview);
    return overview;
  }

  #act(action: () => Promise<void>): Promise<PluginActionResult> {
    return this.#queue.run(async () => {
      try {
        if (!this.#given.registry.enabled) throw new Refusal('REGISTRY_DISABLED');
        await action();
        return { ok: true, overview: this.#publish() };
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        if (error.cause) this.#given.log.logError('plugins.actionFailed', error.cause, { errorCode: error.code });
        return { ok: false, overview: this.#publish(), errorCode: error.code };
      }
    });
  }

  async #start(): Promise<void> {
    const { registry } = this.#given;
    await this.#choices.load();
    if (!this.#choices.areApplicationsSettled) {
      for (const { manifest } of registry.plugins) {
        const { id, category } = manifest;
        const isOpen = category === 'application' && isUserControllable(manifest) && !this.#choices.isDisabled(id);
        if (isOpen) this.#undecided.add(id);
      }
    }
    await this.#startHost();
  }

  async #startHost(): Promise<void> {
    const { registry, hostFactory } = this.#given;
    const distributed = registry.plugins.filter(({ manifest }) => !manifest.bundled).map(({ manifest }) => manifest.id);
    const inactive = new Set([...this.#choices.disabledPluginIds, ...this.#undecided, ...distributed]);
    const host = hostFactory({ initiallyInactivePluginIds: [...inactive] });
    try {
      await host.initialize();
      this.#host = host;
    } catch (error) {
      await host.shutdown().catch(() => {});
      throw error;
    }
  }

  async #storeUndecided(): Promise<void> {
    const unlinked = [...this.#undecided];
    try {
      await this.#choices.change(
        (draft) => {
          for (const id of unlinked) draft.disabledPluginIds.add(id);
          draft.applicationDefaultsInitialized = true;
        },
        { isByUser: false },
      );
      this.#undecided.clear();
    } catch (error) {
      // They stay off for this run, and the next start looks again.
      this.#given.log.logError('plugins.defaultsNotStored', error);
    }
  }

  /** Switches a plugin and saves the choice. When it cannot be saved, the plugin is switched back. */
  async #switchAndSave(host: Host, { id, category }: PluginManifest, enabled: boolean): Promise<void> {
    const isRunning = ['active', 'paused'].includes(stateOf(host, id));
    const release = !enabled && isRunning ? this.#block(id) : undefined;
    try {
      const hasChanged = await switchPlugin(host, id, enabled);
      try {
        await this.#choices.change(
          (draft) => {
            if (enabled) draft.disabledPluginIds.delete(id);
            else draft.disabledPluginIds.add(id);
            if (category === 'application') draft.applicationDefaultsInitialized = true;
          },
          { isByUser: true },
        );
      } catch (error) {
        // Before the plugin is switched on again, since an agent begins operations at once.
        release?.();
        if (hasChanged) await switchPlugin(host, id, !enabled).catch(() => {});
        throw new Refusal('PREFERENCE_WRITE_FAILED', error);
      }
      this.#undecided.delete(id);
      if (enabled && stateOf(host, id) !== 'active') throw new Refusal('LIFECYCLE_FAILED');
    } finally {
      release?.();
    }
  }

  #block(pluginId: string): ReleaseBlock {
    const release = this.#given.tracker.tryBlock(pluginId);
    if (!release) throw new Refusal('OPERATION_IN_PROGRESS');
    return release;
  }

  async #withDistribution(
    action: (distribution: PluginDistribution) => Promise<unknown>,
    pluginId?: string,
  ): Promise<void> {
    const { distribution } = this.#given;
    const release = pluginId === undefined ? undefined : this.#block(pluginId);
    try {
      if (!distribution) throw new Refusal('DISTRIBUTION_UNCONFIGURED');
      await action(distribution);
    } catch (error) {
      if (error instanceof Refusal) throw error;
      const isExpected = error instanceof ProductPluginDistributionError;
      throw isExpected ? new Refusal(error.code) : new Refusal('DISTRIBUTION_FAILED', error);
    } finally {
      release?.();
    }
  }
}

function stateOf(host: Host, pluginId: string): PluginLifecycleState {
  return host.snapshot().plugins.find((status) => status.pluginId === pluginId)?.state ?? 'registered';
}

type Step = 'activate' | 'resume' | 'deactivate';
const stepsTo: Record<'active' | 'inactive', Partial<Record<PluginLifecycleState, Step>>> = {
  active: { inactive: 'activate', registered: 'activate', paused: 'resume' },
  inactive: { active: 'deactivate', paused: 'deactivate' },
};

/**
 * Returns whether there was anything to do. A plugin that does not run counts as off. One that has failed starts again
 * only with the next host.
 */
async function switchPlugin(host: Host, pluginId: string, enabled: boolean): Promise<boolean> {
  const step = stepsTo[enabled ? 'active' : 'inactive'][stateOf(host, pluginId)];
  if (!step) return false;
  try {
    await host[step](pluginId);
  } catch (error) {
    const isNeeded = (error as { code?: unknown }).code === 'DEPENDENTS_ACTIVE';
    throw isNeeded ? new Refusal('DEPENDENTS_ACTIVE') : new Refusal('LIFECYCLE_FAILED', error);
  }
  return true;
}
