import { Emitter, type Off } from '../../../shared/emitter.ts';
import { deepFreeze } from '../../../shared/json.ts';
import type { DistributionOperation, DistributionOverview, PluginInstallation } from '../../../shared/plugins.ts';
import type { Log } from '../../base/log.ts';
import { SerialQueue } from '../../base/serialQueue.ts';
import {
  builtinDistributionManifest,
  computeManifestSecurityProfile,
  type DistributionEntry,
} from '../base/distribution.ts';
import type { InstalledPluginSnapshot, PluginInstallResult, PluginRollbackResult } from '../base/installedPlugin.ts';
import type { LocalPluginLifecycle, LocalPluginLifecycleSnapshot } from '../base/localLifecycle.ts';
import type { PluginManifest } from '../base/manifest.ts';
import type { PluginDistribution } from '../base/productDistribution.ts';
import type { ResolvedPluginRegistry } from '../base/registry.ts';
import { compareSemver } from '../base/semver.ts';
import { codeOf, refusal, refusalFor } from './refusals.ts';

/** Who may sign a plugin's package. */
interface PackageSigner {
  readonly keyId: string;
  readonly publicKeySha256: string;
}

interface Catalog {
  readonly sequence: number;
  readonly plugins: readonly { readonly manifest: PluginManifest; readonly signerKeyId: string }[];
}

/** What brings plugins from their maker, and keeps them on the disk. */
export interface PluginSource {
  readonly packageSigningKeys: ReadonlyMap<string, { readonly publicKeySha256: string }>;
  readonly remote: {
    refreshCatalog(): Promise<Catalog>;
    downloadAndInstall(pluginId: string): Promise<PluginInstallResult>;
  };
  readonly installer: {
    readInstalledPlugin(pluginId: string): Promise<InstalledPluginSnapshot | null>;
    rollbackToPrevious(pluginId: string, currentInstallId: string): Promise<PluginRollbackResult | null>;
    /** Within the operation all of that is read once. */
    lookOnce<Result>(operation: () => Promise<Result>): Promise<Result>;
  };
  lifecycleFor(entry: DistributionEntry, signer: PackageSigner): LocalPluginLifecycle;
}

interface Given {
  registry: Pick<ResolvedPluginRegistry, 'plugins' | 'orderedPluginIds'>;
  /** None in a build without keys, in which all plugins come with the application. */
  source: PluginSource | undefined;
  /** Gives a plugin that runs its place in the application, and takes it away from one that does not. */
  onPluginLifecycleChanged(pluginId: string, lifecycle: LocalPluginLifecycleSnapshot): Promise<void>;
  log: Pick<Log, 'logError'>;
  entries?: readonly DistributionEntry[];
}

/** The plugins that the user fetches: where each of them stands, and all that can be done with it. */
export class ProductPluginDistribution implements PluginDistribution {
  readonly #given: Given;
  readonly #entries: ReadonlyMap<string, DistributionEntry>;
  readonly #manifests: ReadonlyMap<string, PluginManifest>;
  readonly #lifecycles = new Map<string, LocalPluginLifecycle>();
  readonly #snapshots = new Map<string, LocalPluginLifecycleSnapshot>();
  readonly #operations = new Map<string, DistributionOperation>();
  /** Why the last action of each failed. */
  readonly #failures = new Map<string, string>();
  readonly #changes = new Emitter<{ change: [] }>();
  readonly #queue = new SerialQueue();
  #catalog: Catalog | undefined;
  #status: DistributionOverview['status'];
  #errorCode: string | null = null;
  #hasEnded = false;

  constructor(given: Given) {
    this.#given = given;
    this.#entries = new Map((given.entries ?? builtinDistributionManifest).map((entry) => [entry.id, entry]));
    this.#manifests = new Map(given.registry.plugins.map(({ manifest }) => [manifest.id, manifest]));
    this.#status = given.source ? 'idle' : 'unconfigured';
  }

  // ---------------------------------------------------------------------------- how things stand

  subscribe(listener: () => void): Off {
    return this.#changes.on('change', listener);
  }

  overview(): DistributionOverview {
    const catalogSequence = this.#catalog?.sequence ?? null;
    return deepFreeze({ status: this.#status, catalogSequence, errorCode: this.#errorCode, officialOnly: true });
  }

  installation(manifest: PluginManifest): PluginInstallation {
    const { id, bundled, version } = manifest;
    const entry = this.#entries.get(id);
    const nothing = { availableVersion: null, previousVersion: null, operation: null, errorCode: null };
    if (bundled || entry?.delivery !== 'remote-optional') {
      const delivery = entry?.delivery ?? 'bundled-required';
      return deepFreeze({ delivery, state: 'bundled', installedVersion: version, ...nothing, ...nothingPossible });
    }
    const snapshot = this.#snapshots.get(id);
    const { installedVersion = null, previousVersion = null, enabled = false } = snapshot ?? {};
    const availableVersion = this.#offered(id)?.version ?? null;
    const isInstalled = installedVersion !== null;
    const hasUpdate = isInstalled && availableVersion !== null && compareSemver(availableVersion, installedVersion) > 0;
    const can = (isPossible: boolean) => this.#given.source !== undefined && isPossible;
    return deepFreeze({
      delivery: entry.delivery,
      state: this.#stateOf(id, hasUpdate),
      ...{ installedVersion, availableVersion, previousVersion },
      operation: this.#operations.get(id) ?? null,
      errorCode: this.#failures.get(id) ?? (enabled ? (snapshot?.hostErrorCode ?? null) : null),
      canInstall: can(!isInstalled && availableVersion !== null),
      canEnable: can(isInstalled && !enabled),
      canDisable: can(isInstalled && enabled),
      canUpdate: can(hasUpdate && !enabled),
      canRollback: can(previousVersion !== null && !enabled),
      canUninstall: can(isInstalled && !enabled),
      // Nobody has written yet what clears the data of a plugin.
      canClearData: false,
    });
  }

  // ------------------------------------------------------------------- with the application

  /** Starts what the user has left switched on. Each plugin is for itself: one that fails says so on its card. */
  async initialize(): Promise<void> {
    await this.#given.source?.installer.lookOnce(async () => {
      for (const entry of this.#fetched()) {
        if (this.#hasEnded) return;
        await this.#guard(entry.id, async () => {
          const installed = await this.readVerifiedInstalledPlugin(entry.id);
          if (installed) await this.#bringBack(entry, installed);
        });
        this.#changes.emit('change');
      }
    });
  }

  /** What runs on needs a place in the new plugin host. */
  async reconnect(): Promise<void> {
    await this.#given.source?.installer.lookOnce(async () => {
      for (const { id } of this.#fetched()) {
        const snapshot = this.#snapshots.get(id);
        if (snapshot?.enabled) await this.#guard(id, () => this.#given.onPluginLifecycleChanged(id, snapshot));
      }
    });
    this.#changes.emit('change');
  }

  /** The application quits: nothing more is started. */
  end(): void {
    this.#hasEnded = true;
  }

  /** Whatever a plugin needs ends after it. All of them stay switched on. */
  async shutdown(): Promise<void> {
    await this.#given.source?.installer.lookOnce(async () => {
      for (const { id } of this.#fetched().reverse()) {
        const lifecycle = this.#lifecycles.get(id);
        if (!lifecycle || !this.#snapshots.get(id)?.enabled) continue;
        await this.#guard(id, async () => this.#follow(id, await lifecycle.shutdownEnabled()));
      }
    });
  }

  /** Its process has ended by itself, and with it all that it was for. */
  hostFailed(pluginId: string): Promise<void> {
    return this.#queue.run(async () => {
      const lifecycle = this.#lifecycles.get(pluginId);
      if (!lifecycle) return;
      await this.#guard(pluginId, async () => this.#follow(pluginId, await lifecycle.snapshot()));
      this.#changes.emit('change');
    });
  }

  /** Its files have just been checked. None when there are none. */
  async readVerifiedInstalledPlugin(pluginId: string): Promise<InstalledPluginSnapshot | null> {
    const { source } = this.#given;
    if (!source) return null;
    this.#requireFetched(pluginId);
    return source.installer.readInstalledPlugin(pluginId);
  }

  // -------------------------------------------------------------------- what the user can do

  refreshCatalog(): Promise<void> {
    return this.#queue.run(async () => {
      const { remote } = this.#requireSource();
      this.#setStatus('refreshing', null);
      try {
        this.#catalog = await remote.refreshCatalog();
        this.#setStatus('ready', null);
      } catch (error) {
        this.#setStatus('failed', codeOf(error));
        throw refusalFor(error);
      }
    });
  }

  install(pluginId: string): Promise<void> {
    return this.#act(pluginId, 'install', async ({ remote }, entry) => {
      if (this.#snapshots.get(pluginId)?.installed) throw refusal('PLUGIN_ALREADY_INSTALLED', '官方插件已经安装');
      await this.#adopt(entry, await this.#fetch(remote, pluginId));
    });
  }

  update(pluginId: string): Promise<void> {
    return this.#act(pluginId, 'update', async ({ remote }, entry) => {
      const { installedVersion } = this.#requireDisabled(pluginId);
      const offered = this.#offered(pluginId);
      if (!offered || !installedVersion || compareSemver(offered.version, installedVersion) <= 0) {
        throw refusal('UPDATE_UNAVAILABLE', '没有可安装的更新版本');
      }
      await this.#adopt(entry, await this.#fetch(remote, pluginId));
    });
  }

  rollback(pluginId: string): Promise<void> {
    return this.#act(pluginId, 'rollback', async ({ installer }, entry) => {
      const { currentInstallId } = this.#requireDisabled(pluginId);
      const previous = (await installer.readInstalledPlugin(pluginId))?.previous;
      // What may do other things than this release has reviewed would not start, so the newer version stays.
      const canReturn =
        previous && computeManifestSecurityProfile(previous.manifest) === entry.targetManifestSecurityProfileSha256;
      const result =
        canReturn && currentInstallId ? await installer.rollbackToPrevious(pluginId, currentInstallId) : null;
      if (!result) throw refusal('ROLLBACK_UNAVAILABLE', '没有可回滚的已验证版本');
      await this.#adopt(entry, result.snapshot);
    });
  }

  setEnabled(pluginId: string, enabled: boolean): Promise<void> {
    return this.#act(pluginId, enabled ? 'enable' : 'disable', async (_, { id }, lifecycle) => {
      if (!this.#snapshots.get(id)?.installed) throw refusal('PLUGIN_NOT_INSTALLED', '官方插件尚未安装');
      try {
        await this.#follow(id, await (enabled ? lifecycle.enable() : lifecycle.disable()));
      } catch (error) {
        // Whatever it has left half-way is taken away, and its card tells how it stands.
        await this.#guard(id, async () => this.#follow(id, await lifecycle.snapshot()));
        throw error;
      }
    });
  }

  uninstall(pluginId: string, clearData: boolean): Promise<void> {
    return this.#act(pluginId, 'uninstall', async (_, { id }, lifecycle) => {
      this.#requireDisabled(id);
      if (clearData) throw refusal('DATA_CLEAR_UNAVAILABLE', '此插件尚未提供受审的数据清除器');
      await this.#follow(id, (await lifecycle.uninstall()).lifecycle);
    });
  }

  // --------------------------------------------------------------------------------- helpers

  /** A catalog holds for a day, and the pet runs for longer. */
  async #fetch(remote: PluginSource['remote'], pluginId: string): Promise<InstalledPluginSnapshot> {
    try {
      return (await remote.downloadAndInstall(pluginId)).snapshot;
    } catch (error) {
      if (codeOf(error) !== 'CATALOG_EXPIRED') throw error;
      this.#catalog = await remote.refreshCatalog();
      return (await remote.downloadAndInstall(pluginId)).snapshot;
    }
  }

  /** One action after the other: the lifecycles share a file. */
  #act(
    pluginId: string,
    operation: DistributionOperation,
    action: (source: PluginSource, entry: DistributionEntry, lifecycle: LocalPluginLifecycle) => Promise<void>,
  ): Promise<void> {
    return this.#queue.run(async () => {
      const source = this.#requireSource();
      const entry = this.#requireFetched(pluginId);
      const lifecycle = this.#lifecycles.get(pluginId) ?? this.#lifecycleOfOffered(entry);
      const changesFiles = operation !== 'enable' && operation !== 'disable';
      if (changesFiles && this.#snapshots.get(pluginId)?.enabled) {
        throw refusal('PLUGIN_RUNNING', '请先显式停用插件，再修改安装内容');
      }
      this.#operations.set(pluginId, operation);
      this.#failures.delete(pluginId);
      this.#changes.emit('change');
      try {
        await source.installer.lookOnce(() => action(source, entry, lifecycle));
      } catch (error) {
        this.#failures.set(pluginId, codeOf(error));
        throw refusalFor(error);
      } finally {
        this.#operations.delete(pluginId);
        this.#changes.emit('change');
      }
    });
  }

  async #bringBack(entry: DistributionEntry, installed: InstalledPluginSnapshot): Promise<void> {
    const lifecycle = this.#lifecycleOfInstalled(entry, installed);
    let snapshot = await lifecycle.snapshot();
    this.#snapshots.set(entry.id, snapshot);
    try {
      if (snapshot.enabled) snapshot = await lifecycle.restoreEnabled();
      // An installation that was cut short left it without an owner.
      else if (!snapshot.adopted) snapshot = await lifecycle.adoptInstalled();
    } finally {
      await this.#follow(entry.id, await lifecycle.snapshot());
    }
  }

  /** A new version of a plugin, switched off until the user wants it. */
  async #adopt(entry: DistributionEntry, installed: InstalledPluginSnapshot): Promise<void> {
    const lifecycle = this.#lifecycleOfInstalled(entry, installed);
    await this.#follow(entry.id, await lifecycle.adoptInstalled());
  }

  /** The application goes along with what the plugin does now. */
  async #follow(pluginId: string, snapshot: LocalPluginLifecycleSnapshot): Promise<void> {
    this.#snapshots.set(pluginId, snapshot);
    await this.#given.onPluginLifecycleChanged(pluginId, snapshot);
  }

  /** What happens to one plugin costs no other. */
  async #guard(pluginId: string, step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      this.#failures.set(pluginId, codeOf(error));
      this.#given.log.logError('plugins.installedPluginFailed', error, { pluginId });
    }
  }

  /** Those that do not come with the application, in the order in which they start. */
  #fetched(): DistributionEntry[] {
    return this.#given.registry.orderedPluginIds.flatMap((id) => {
      const entry = this.#entries.get(id);
      return entry?.delivery === 'remote-optional' && !this.#manifests.get(id)?.bundled ? [entry] : [];
    });
  }

  #offered(pluginId: string): PluginManifest | undefined {
    return this.#catalog?.plugins.find(({ manifest }) => manifest.id === pluginId)?.manifest;
  }

  #stateOf(pluginId: string, hasUpdate: boolean): PluginInstallation['state'] {
    if (!this.#given.source) return 'unavailable';
    if (['install', 'update'].includes(this.#operations.get(pluginId) ?? '')) return 'downloading';
    if (this.#failures.has(pluginId)) return 'failed';
    const { installed, enabled, hostState } = this.#snapshots.get(pluginId) ?? {};
    if (!installed) return 'not-installed';
    // It has ended by itself, and what it is for with it.
    if (enabled && hostState === 'failed') return 'failed';
    if (hasUpdate) return 'update-available';
    return enabled && hostState === 'active' ? 'active' : 'installed-disabled';
  }

  #lifecycleOfInstalled(entry: DistributionEntry, { current }: InstalledPluginSnapshot): LocalPluginLifecycle {
    // Whether signer and plugin fit is asked when it is started or adopted. Until then it can be removed at least.
    const signer = { keyId: current.signerKeyId, publicKeySha256: current.signerPublicKeySha256 };
    return this.#keepLifecycle(entry, signer);
  }

  #lifecycleOfOffered(entry: DistributionEntry): LocalPluginLifecycle {
    const keyId = this.#catalog?.plugins.find(({ manifest }) => manifest.id === entry.id)?.signerKeyId;
    const key = keyId === undefined ? undefined : this.#requireSource().packageSigningKeys.get(keyId);
    if (keyId === undefined || !key) throw refusal('DISTRIBUTION_UNAVAILABLE', '尚未读取可信官方插件目录');
    return this.#keepLifecycle(entry, { keyId, publicKeySha256: key.publicKeySha256 });
  }

  #keepLifecycle(entry: DistributionEntry, signer: PackageSigner): LocalPluginLifecycle {
    const lifecycle = this.#requireSource().lifecycleFor(entry, signer);
    this.#lifecycles.set(entry.id, lifecycle);
    return lifecycle;
  }

  #requireSource(): PluginSource {
    if (this.#given.source) return this.#given.source;
    throw refusal('DISTRIBUTION_UNCONFIGURED', '尚未配置正式官方插件签名信任根');
  }

  #requireFetched(pluginId: string): DistributionEntry {
    const entry = this.#entries.get(pluginId);
    const manifest = this.#manifests.get(pluginId);
    if (!entry || !manifest) throw refusal('PLUGIN_NOT_FOUND', '插件不存在');
    if (entry.delivery !== 'remote-optional' || manifest.bundled || manifest.required) {
      throw refusal('UNINSTALL_UNAVAILABLE', '内置插件不能通过远程分发修改');
    }
    return entry;
  }

  #requireDisabled(pluginId: string): LocalPluginLifecycleSnapshot {
    const snapshot = this.#snapshots.get(pluginId);
    if (!snapshot?.installed) throw refusal('PLUGIN_NOT_INSTALLED', '官方插件尚未安装');
    const isStill = snapshot.hostState === 'stopped' || snapshot.hostState === 'failed';
    if (snapshot.enabled || !isStill) throw refusal('PLUGIN_RUNNING', '请先显式停用插件');
    return snapshot;
  }

  #setStatus(status: DistributionOverview['status'], errorCode: string | null): void {
    this.#status = status;
    this.#errorCode = errorCode;
    this.#changes.emit('change');
  }
}

const nothingPossible = {
  ...{ canInstall: false, canEnable: false, canDisable: false, canUpdate: false },
  ...{ canRollback: false, canUninstall: false, canClearData: false },
};
