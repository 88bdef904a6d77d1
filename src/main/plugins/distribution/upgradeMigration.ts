import { z } from 'zod';
import type { Clock } from '../../../shared/clock.ts';
import type { Off } from '../../../shared/emitter.ts';
import { deepFreeze } from '../../../shared/json.ts';
import type { DistributionOverview, PluginInstallation } from '../../../shared/plugins.ts';
import { builtinDistributionManifest, type DistributionEntry } from '../base/distribution.ts';
import type { PluginManifest } from '../base/manifest.ts';
import { planPluginMigration } from '../base/migrationPlan.ts';
import type { ResolvedPluginRegistry } from '../base/registry.ts';
import type { PluginStorageScope } from '../base/storage.ts';

const pluginIds = z
  .array(z.string().min(1))
  .max(128)
  .refine((ids) => new Set(ids).size === ids.length);

const stateSchema = z
  .strictObject({
    origin: z.enum(['unknown', 'fresh-install', 'legacy-upgrade']),
    /** The plugins that were in use before the upgrade. */
    legacyPluginIds: pluginIds,
    /** Those that are done: started again, or no longer wanted. */
    completedPluginIds: pluginIds,
    errorCode: z.string().min(1).max(80).nullable(),
  })
  .refine(({ origin, legacyPluginIds, completedPluginIds }) => {
    const isKnown = completedPluginIds.every((id) => legacyPluginIds.includes(id));
    return isKnown && (origin === 'legacy-upgrade' || legacyPluginIds.length === 0);
  });
type State = z.infer<typeof stateSchema>;

const nothingYet: State = { origin: 'unknown', legacyPluginIds: [], completedPluginIds: [], errorCode: null };

export interface UpgradeMigrationSnapshot extends Omit<State, 'origin'> {
  readonly status: 'pending' | 'unconfigured' | 'fresh-install' | 'running' | 'completed' | 'failed';
  readonly disabledPluginIds: readonly string[];
}

interface Given {
  registry: Pick<ResolvedPluginRegistry, 'enabled' | 'plugins'>;
  storage: Pick<PluginStorageScope, 'read' | 'write'>;
  /** Whether the pet ran on this machine before. */
  hasPriorLaunch: boolean;
  /** Its operations throw errors with a `code`. */
  distribution: {
    overview(): DistributionOverview;
    installation(manifest: PluginManifest): PluginInstallation;
    refreshCatalog(): Promise<unknown>;
    install(pluginId: string): Promise<unknown>;
    setEnabled(pluginId: string, enabled: boolean): Promise<unknown>;
  };
  /** What the user has switched off. */
  resolveDisabledPluginIds(): readonly string[];
  onStateChanged(snapshot: UpgradeMigrationSnapshot): void;
  clock: Pick<Clock, 'after'>;
}

const firstPauseMs = 60_000;
const longestPauseMs = 6 * 60 * 60_000;

/**
 * Earlier versions came with all plugins. After an upgrade from one of them, this downloads and starts those that were
 * in use, once. New users choose for themselves.
 */
export class FirstPartyPluginUpgradeMigration {
  readonly #given: Given;
  readonly #entries: readonly DistributionEntry[];
  #snapshot: UpgradeMigrationSnapshot;
  #running: Promise<UpgradeMigrationSnapshot> | undefined;
  #nextTry: Off = () => {};
  #pauseMs = firstPauseMs;
  #hasEnded = false;
  /** Plugins that were downloaded and did not start. One that the user removes then is not downloaded again. */
  readonly #unstarted = new Set<string>();

  constructor(given: Given) {
    this.#given = given;
    const known = new Set(given.registry.plugins.map(({ manifest }) => manifest.id));
    this.#entries = builtinDistributionManifest.filter(({ id }) => known.has(id));
    this.#snapshot = this.#snapshotOf('pending', nothingYet);
  }

  snapshot(): UpgradeMigrationSnapshot {
    return this.#snapshot;
  }

  /**
   * Starts or continues the migration. When it fails, as without a network, it tries again by itself, ever more rarely.
   */
  resume(): Promise<UpgradeMigrationSnapshot> {
    this.#nextTry();
    this.#running ??= this.#run().finally(() => {
      this.#running = undefined;
      if (this.#snapshot.status !== 'failed' || this.#hasEnded) return;
      this.#nextTry = this.#given.clock.after(this.#pauseMs, () => void this.resume().catch(() => {}));
      this.#pauseMs = Math.min(this.#pauseMs * 2, longestPauseMs);
    });
    return this.#running;
  }

  /** The migration continues at the next start. */
  end(): void {
    this.#hasEnded = true;
    this.#nextTry();
  }

  async #run(): Promise<UpgradeMigrationSnapshot> {
    const { registry, distribution, hasPriorLaunch } = this.#given;
    if (!registry.enabled || distribution.overview().status === 'unconfigured') {
      return this.#publish('unconfigured', nothingYet);
    }
    let state = await this.#read();
    if (state.origin === 'unknown' && !hasPriorLaunch) state = await this.#write({ ...state, origin: 'fresh-install' });
    if (state.origin === 'fresh-install') return this.#publish('fresh-install', state);
    if (state.origin === 'unknown') {
      state = await this.#write({ ...nothingYet, origin: 'legacy-upgrade', legacyPluginIds: this.#pluginsInUse() });
    }
    if (state.completedPluginIds.length === state.legacyPluginIds.length) {
      return this.#publish('completed', { ...state, errorCode: null });
    }
    return this.#restorePlugins(state);
  }

  async #restorePlugins(given: State): Promise<UpgradeMigrationSnapshot> {
    let state = given;
    this.#publish('running', state);
    try {
      // The catalog of the last attempt may have expired.
      await this.#given.distribution.refreshCatalog();
      const failures: unknown[] = [];
      for (const id of state.legacyPluginIds) {
        if (state.completedPluginIds.includes(id)) continue;
        if (this.#hasEnded) return this.#snapshot;
        const start = await this.#fetch(id);
        try {
          await start?.();
        } catch (error) {
          // One that does not start does not keep the others from being downloaded.
          failures.push(error);
          this.#unstarted.add(id);
          continue;
        }
        const completedPluginIds = [...state.completedPluginIds, id];
        state = await this.#write({ ...state, completedPluginIds, errorCode: null });
        this.#publish('running', state);
      }
      if (failures.length) throw failures[0];
      return this.#publish('completed', state);
    } catch (error) {
      const { code } = (error ?? {}) as { code?: unknown };
      const isCode = typeof code === 'string' && code.length > 0 && code.length <= 80;
      state = await this.#write({ ...state, errorCode: isCode ? code : 'MIGRATION_FAILED' });
      return this.#publish('failed', state);
    }
  }

  /**
   * Downloads a plugin if needed, and returns the function that starts it. Undefined when it is on already, and when
   * the user has switched off or removed it or one that it requires.
   */
  async #fetch(id: string): Promise<(() => Promise<unknown>) | undefined> {
    const { distribution } = this.#given;
    const entry = this.#entries.find((known) => known.id === id);
    const installed = this.#installed();
    const removed = [...this.#unstarted].filter((known) => !installed.includes(known));
    const unwanted = [...this.#disabled(), ...removed];
    if (!entry || [id, ...entry.targetManifest.dependencies.required].some((needed) => unwanted.includes(needed)))
      return undefined;
    if (!installed.includes(id)) await distribution.install(id);
    // A plugin that has crashed is still switched on, and the plugin center shows why it has failed.
    const { canDisable } = distribution.installation(entry.targetManifest);
    return canDisable ? undefined : () => distribution.setEnabled(id, true);
  }

  /** All plugins that the user had not switched off, and that require none of those. */
  #pluginsInUse(): string[] {
    const { steps } = planPluginMigration(
      { disabledPluginIds: this.#disabled(), installedPluginIds: this.#installed() },
      this.#entries,
    );
    return steps
      .filter(({ action }) => action === 'download-required' || action === 'retain-installed')
      .map(({ pluginId }) => pluginId);
  }

  #remote(): DistributionEntry[] {
    return this.#entries.filter(({ delivery }) => delivery === 'remote-optional');
  }

  #installed(): string[] {
    return this.#remote()
      .filter(({ targetManifest }) => this.#given.distribution.installation(targetManifest).installedVersion !== null)
      .map(({ id }) => id);
  }

  #disabled(): string[] {
    const remote = this.#remote().map(({ id }) => id);
    return [...new Set(this.#given.resolveDisabledPluginIds())].filter((id) => remote.includes(id));
  }

  async #read(): Promise<State> {
    const { success, data, error } = stateSchema.safeParse((await this.#given.storage.read(nothingYet)).data);
    if (!success) throw new Error('旧版插件迁移状态损坏，拒绝自动安装', { cause: error });
    const remote = this.#remote().map(({ id }) => id);
    if (data.legacyPluginIds.every((id) => remote.includes(id))) return data;
    throw new Error('旧版插件迁移状态包含未知或必装项目，拒绝自动安装');
  }

  async #write(state: State): Promise<State> {
    await this.#given.storage.write(state);
    return state;
  }

  #publish(status: UpgradeMigrationSnapshot['status'], state: State): UpgradeMigrationSnapshot {
    this.#snapshot = this.#snapshotOf(status, state);
    this.#given.onStateChanged(this.#snapshot);
    return this.#snapshot;
  }

  #snapshotOf(status: UpgradeMigrationSnapshot['status'], { origin, ...state }: State): UpgradeMigrationSnapshot {
    return deepFreeze({ status, ...structuredClone(state), disabledPluginIds: this.#disabled() });
  }
}

/**
 * Has to come before the first log file. By that file later starts see an earlier one, and after a first start that
 * ended early they would take this installation for an upgrade.
 */
export async function rememberFreshInstall(storage: Pick<PluginStorageScope, 'read' | 'write'>): Promise<void> {
  const { revision } = await storage.read(nothingYet);
  if (revision === 0) await storage.write({ ...nothingYet, origin: 'fresh-install' });
}
