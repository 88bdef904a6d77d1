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
import { bundledInstallation, installationOf, type PluginRecord, unavailableInstallation } from './installation.ts';
import { codeOf, refusal, refusalFor } from './refusals.ts';

interface Catalog {
  readonly sequence: number;
  readonly plugins: readonly { readonly manifest: PluginManifest }[];
}

/** Downloads plugins, and keeps them on the disk. */
export interface PluginSource {
  readonly remote: {
    refreshCatalog(): Promise<Catalog>;
    downloadAndInstall(pluginId: string): Promise<PluginInstallResult>;
    /** Gives up what is being downloaded. */
    end(): void;
  };
  readonly installer: {
    /** Throws for a plugin whose files are damaged. */
    readInstalledPlugin(pluginId: string): Promise<InstalledPluginSnapshot | null>;
    discardDamaged(pluginId: string): Promise<void>;
    rollbackToPrevious(pluginId: string, currentInstallId: string): Promise<PluginRollbackResult | null>;
    /** Within the operation, the files of each plugin are read once. */
    lookOnce<Result>(operation: () => Promise<Result>): Promise<Result>;
  };
  /** Starts the processes of the next plugins ahead, while others are still being started. */
  readonly processes: {
    prepare(installed: InstalledPluginSnapshot): void;
    /** Ends those that no plugin has taken. */
    dismiss(): void;
  };
  lifecycleFor(
    entry: DistributionEntry,
    /** The key that has signed its package. */
    signer: { readonly keyId: string; readonly publicKeySha256: string },
  ): LocalPluginLifecycle;
}

/**
 * How many processes start ahead: a process takes longer to begin than the plugin in it. More of them would take the
 * processor from the pet.
 */
const processesAhead = 3;

interface Given {
  registry: Pick<ResolvedPluginRegistry, 'plugins' | 'orderedPluginIds'>;
  /** Undefined in a build without signing keys, in which all plugins come with the application. */
  source: PluginSource | undefined;
  /** Connects a plugin that runs with the application, and disconnects one that does not. */
  onPluginLifecycleChanged(pluginId: string, lifecycle: LocalPluginLifecycleSnapshot): Promise<void>;
  log: Pick<Log, 'logError'>;
  entries?: readonly DistributionEntry[];
}

/** The plugins that can be fetched: their states, and all that the user can do with them. */
export class ProductPluginDistribution implements PluginDistribution {
  readonly #given: Given;
  readonly #entries: ReadonlyMap<string, DistributionEntry>;
  readonly #manifests: ReadonlyMap<string, PluginManifest>;
  readonly #records = new Map<string, PluginRecord>();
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

  installation({ id, bundled, version }: PluginManifest): PluginInstallation {
    const entry = this.#entries.get(id);
    if (bundled || entry?.delivery !== 'remote-optional') {
      return bundledInstallation(entry?.delivery ?? 'bundled-required', version);
    }
    if (!this.#given.source) return unavailableInstallation;
    return installationOf(this.#recordOf(id), this.#offered(id)?.version ?? null);
  }

  // ------------------------------------------------------------------- with the application

  /** Starts the plugins that the user has left switched on. One that fails is shown as failed, and stops no other. */
  async initialize(): Promise<void> {
    // The states of all plugins are known before the first one starts.
    await this.#forEach(this.#fetched(), (entry) => this.#readState(entry));
    const wanted = this.#fetched().filter(({ id }) => this.#recordOf(id).snapshot?.enabled);
    await this.#forEach(this.#fetched(), async (entry) => {
      if (this.#hasEnded) return;
      const place = wanted.indexOf(entry);
      if (place >= 0) await this.#prepare(wanted.slice(place, place + processesAhead));
      await this.#start(entry.id);
    });
    this.#given.source?.processes.dismiss();
  }

  /** Connects the running plugins with a new plugin host. Those that have failed start again. */
  async reconnect(): Promise<void> {
    await this.#forEach(this.#fetched(), async (entry) => {
      const { id } = entry;
      const record = this.#recordOf(id);
      const { snapshot } = record;
      record.failure = undefined;
      if (snapshot?.enabled && snapshot.hostState === 'active') return this.#applyState(id, snapshot);
      await this.#readState(entry);
      await this.#start(id, { isByHand: true });
    });
  }

  /** The application quits: nothing more is started. */
  end(): void {
    this.#hasEnded = true;
    this.#given.source?.remote.end();
  }

  /** Ends each plugin before those that it requires. All of them stay switched on. */
  async shutdown(): Promise<void> {
    await this.#forEach(this.#fetched().reverse(), async ({ id }) => {
      const { lifecycle, snapshot } = this.#recordOf(id);
      if (lifecycle && snapshot?.enabled) await this.#applyState(id, await lifecycle.shutdownEnabled());
    });
  }

  /** Called when the process of a plugin has ended by itself. Disconnects the plugin. */
  hostFailed(pluginId: string): Promise<void> {
    return this.#queue.run(async () => {
      const { lifecycle } = this.#recordOf(pluginId);
      if (!lifecycle) return;
      await this.#guard(pluginId, async () => this.#applyState(pluginId, await lifecycle.snapshot()));
      this.#changes.emit('change');
    });
  }

  /** Checks all files of the plugin. Null when it is not installed. */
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
      await this.#refresh(remote).catch((error) => {
        throw refusalFor(error);
      });
    });
  }

  /** Also replaces a damaged plugin. */
  install(pluginId: string): Promise<void> {
    return this.#act(pluginId, 'install', async ({ remote }, entry) => {
      if (this.#recordOf(pluginId).snapshot?.installed) throw refusal('PLUGIN_ALREADY_INSTALLED', '官方插件已经安装');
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
      // A version with other permissions than this release has reviewed would not start, so the newer one stays.
      const canReturn =
        previous && computeManifestSecurityProfile(previous.manifest) === entry.targetManifestSecurityProfileSha256;
      const result =
        canReturn && currentInstallId ? await installer.rollbackToPrevious(pluginId, currentInstallId) : null;
      if (!result) throw refusal('ROLLBACK_UNAVAILABLE', '没有可回滚的已验证版本');
      await this.#adopt(entry, result.snapshot);
    });
  }

  /** A plugin that is switched on but does not run is started again. */
  setEnabled(pluginId: string, enabled: boolean): Promise<void> {
    return this.#act(pluginId, enabled ? 'enable' : 'disable', async (_, { id }) => {
      const { lifecycle, snapshot: before } = this.#recordOf(id);
      if (!before?.installed || !lifecycle) throw refusal('PLUGIN_NOT_INSTALLED', '官方插件尚未安装');
      try {
        if (!enabled) await lifecycle.disable();
        else if (!before.enabled) await lifecycle.enable();
        else if (before.hostState !== 'active') await lifecycle.restoreEnabled({ isByHand: true });
        await this.#applyState(id, await lifecycle.snapshot());
      } catch (error) {
        // The plugin may have changed before the error, so the application follows its new state.
        await this.#guard(id, async () => this.#applyState(id, await lifecycle.snapshot()));
        throw error;
      }
    });
  }

  uninstall(pluginId: string, clearData: boolean): Promise<void> {
    return this.#act(pluginId, 'uninstall', async ({ installer }, { id }) => {
      const record = this.#recordOf(id);
      if (!record.isDamaged) this.#requireDisabled(id);
      if (clearData) throw refusal('DATA_CLEAR_UNAVAILABLE', '此插件尚未提供受审的数据清除器');
      if (record.isDamaged) {
        await installer.discardDamaged(id);
        record.isDamaged = false;
      } else if (record.lifecycle) await this.#applyState(id, (await record.lifecycle.uninstall()).lifecycle);
    });
  }

  // --------------------------------------------------------------------------------- helpers

  async #refresh(remote: PluginSource['remote']): Promise<void> {
    this.#setStatus('refreshing', null);
    try {
      this.#catalog = await remote.refreshCatalog();
      this.#setStatus('ready', null);
    } catch (error) {
      this.#setStatus('failed', codeOf(error));
      throw error;
    }
  }

  /** Downloads a new catalog if needed: one is valid for a day, and the pet runs for longer. */
  async #fetch(remote: PluginSource['remote'], pluginId: string): Promise<InstalledPluginSnapshot> {
    try {
      return (await remote.downloadAndInstall(pluginId)).snapshot;
    } catch (error) {
      if (!['CATALOG_EXPIRED', 'CATALOG_NOT_LOADED'].includes(codeOf(error))) throw error;
      await this.#refresh(remote);
      return (await remote.downloadAndInstall(pluginId)).snapshot;
    }
  }

  /** Runs one operation at a time, since the lifecycles of all plugins share a file. */
  #act(
    pluginId: string,
    operation: DistributionOperation,
    action: (source: PluginSource, entry: DistributionEntry) => Promise<void>,
  ): Promise<void> {
    return this.#queue.run(async () => {
      const source = this.#requireSource();
      const entry = this.#requireFetched(pluginId);
      const record = this.#recordOf(pluginId);
      const changesFiles = operation !== 'enable' && operation !== 'disable';
      if (changesFiles && record.snapshot?.enabled) {
        throw refusal('PLUGIN_RUNNING', '请先显式停用插件，再修改安装内容');
      }
      if (operation === 'install' && !this.#catalog && !record.isDamaged) {
        throw refusal('DISTRIBUTION_UNAVAILABLE', '尚未读取可信官方插件目录');
      }
      Object.assign(record, { operation, failure: undefined });
      this.#changes.emit('change');
      try {
        await source.installer.lookOnce(() => action(source, entry));
      } catch (error) {
        await this.#noteFailure(pluginId, operation, error);
        throw refusalFor(error);
      } finally {
        record.operation = undefined;
        this.#changes.emit('change');
      }
    });
  }

  /** Reads what is installed, and whether the user has switched it on. */
  async #readState(entry: DistributionEntry): Promise<void> {
    const { id } = entry;
    const installed = await this.readVerifiedInstalledPlugin(id);
    const record = this.#recordOf(id);
    record.isDamaged = false;
    record.snapshot = installed ? await this.#lifecycleOf(entry, installed).snapshot() : undefined;
  }

  async #prepare(entries: readonly DistributionEntry[]): Promise<void> {
    const { installer, processes } = this.#requireSource();
    for (const { id } of entries) {
      try {
        const installed = await installer.readInstalledPlugin(id);
        if (installed) processes.prepare(installed);
      } catch {
        // The same error comes again when the plugin is started.
      }
    }
  }

  async #start(id: string, { isByHand = false } = {}): Promise<void> {
    const { lifecycle, snapshot } = this.#recordOf(id);
    if (!lifecycle || !snapshot) return;
    try {
      if (snapshot.enabled) await lifecycle.restoreEnabled({ isByHand });
      // An interrupted installation has left a version that was never taken over.
      else if (!snapshot.adopted) await lifecycle.adoptInstalled();
    } finally {
      await this.#applyState(id, await lifecycle.snapshot());
    }
  }

  /** Takes over a new version. It is off until the user switches it on. */
  async #adopt(entry: DistributionEntry, installed: InstalledPluginSnapshot): Promise<void> {
    this.#recordOf(entry.id).isDamaged = false;
    await this.#applyState(entry.id, await this.#lifecycleOf(entry, installed).adoptInstalled());
  }

  /** Connects or disconnects the plugin, depending on its state. */
  async #applyState(pluginId: string, snapshot: LocalPluginLifecycleSnapshot): Promise<void> {
    const record = Object.assign(this.#recordOf(pluginId), { snapshot, isAtWork: false });
    await this.#given.onPluginLifecycleChanged(pluginId, snapshot);
    record.isAtWork = snapshot.enabled && snapshot.hostState === 'active';
  }

  async #forEach(entries: readonly DistributionEntry[], step: (entry: DistributionEntry) => Promise<void>) {
    await this.#given.source?.installer.lookOnce(async () => {
      for (const entry of entries) {
        await this.#guard(entry.id, () => step(entry));
        this.#changes.emit('change');
      }
    });
  }

  /** Logs an error and shows it in the plugin center, so that it stops no other plugin. */
  async #guard(pluginId: string, step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      this.#given.log.logError('plugins.installedPluginFailed', error, { pluginId });
      await this.#noteFailure(pluginId, 'enable', error);
    }
  }

  /**
   * Keeps the error for the plugin center, and checks whether the files are damaged: then trying again is no use, and
   * the plugin is stopped.
   */
  async #noteFailure(pluginId: string, operation: DistributionOperation, error: unknown): Promise<void> {
    const { source, onPluginLifecycleChanged, log } = this.#given;
    const record = Object.assign(this.#recordOf(pluginId), { failure: { operation, code: codeOf(error) } });
    try {
      await source?.installer.readInstalledPlugin(pluginId);
      return;
    } catch {}
    const { snapshot: before, lifecycle } = record;
    Object.assign(record, { snapshot: undefined, isDamaged: true, isAtWork: false });
    if (before?.hostState !== 'active') return;
    // Throws after the process has ended, since it cannot read what is installed.
    await lifecycle?.shutdownEnabled().catch(() => {});
    await onPluginLifecycleChanged(pluginId, { ...before, enabled: false, hostState: 'stopped' }).catch((cause) =>
      log.logError('plugins.switchOffFailed', cause, { pluginId }),
    );
  }

  #recordOf(pluginId: string): PluginRecord {
    const record = this.#records.get(pluginId) ?? {};
    this.#records.set(pluginId, record);
    return record;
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

  #lifecycleOf(entry: DistributionEntry, { current }: InstalledPluginSnapshot): LocalPluginLifecycle {
    // The signer is checked when the plugin is started or taken over. Until then it can at least be removed.
    const signer = { keyId: current.signerKeyId, publicKeySha256: current.signerPublicKeySha256 };
    const lifecycle = this.#requireSource().lifecycleFor(entry, signer);
    this.#recordOf(entry.id).lifecycle = lifecycle;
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
    const { snapshot } = this.#recordOf(pluginId);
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
