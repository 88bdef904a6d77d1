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
    /** What the user had, and shall have again. */
    legacyPluginIds: pluginIds,
    /** What has been seen to. */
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
  /** The pet was on this machine before. */
  hasPriorLaunch: boolean;
  /** Its actions fail with an error that has a `code`. */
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
 * Earlier applications carried all plugins. Whoever comes from one of them gets back what was in use, once; a new user
 * chooses for himself.
 */
export class FirstPartyPluginUpgradeMigration {
  readonly #given: Given;
  readonly #entries: readonly DistributionEntry[];
  #snapshot: UpgradeMigrationSnapshot;
  #running: Promise<UpgradeMigrationSnapshot> | undefined;
  #nextTry: Off = () => {};
  #pauseMs = firstPauseMs;
  #hasEnded = false;
  /** They came and did not start. Whoever removes one does not want it back. */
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

  /** Also for somebody whose network comes later than the pet: it tries again by itself, ever more rarely. */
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

  /** What is under way goes on at the next start. */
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
      state = await this.#write({ ...nothingYet, origin: 'legacy-upgrade', legacyPluginIds: this.#wanted() });
    }
    if (state.completedPluginIds.length === state.legacyPluginIds.length) {
      return this.#publish('completed', { ...state, errorCode: null });
    }
    return this.#bringBack(state);
  }

  async #bringBack(given: State): Promise<UpgradeMigrationSnapshot> {
    let state = given;
    this.#publish('running', state);
    try {
      // The one from the last try may have expired.
      await this.#given.distribution.refreshCatalog();
      const failures: unknown[] = [];
      for (const id of state.legacyPluginIds) {
        if (state.completedPluginIds.includes(id)) continue;
        if (this.#hasEnded) return this.#snapshot;
        const start = await this.#fetch(id);
        try {
          await start?.();
        } catch (error) {
          // One that does not start keeps no other from coming.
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

  /** Answers what is left to do. The user may have switched off or removed it since, or something that it needs. */
  async #fetch(id: string): Promise<(() => Promise<unknown>) | undefined> {
    const { distribution } = this.#given;
    const entry = this.#entries.find((known) => known.id === id);
    const installed = this.#installed();
    const removed = [...this.#unstarted].filter((known) => !installed.includes(known));
    const unwanted = [...this.#disabled(), ...removed];
    if (!entry || [id, ...entry.targetManifest.dependencies.required].some((needed) => unwanted.includes(needed)))
      return undefined;
    if (!installed.includes(id)) await distribution.install(id);
    // One that has stopped since is on all the same, and its card says what happened.
    const { canDisable } = distribution.installation(entry.targetManifest);
    return canDisable ? undefined : () => distribution.setEnabled(id, true);
  }

  /** All that was not switched off, and does not need what was. */
  #wanted(): string[] {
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
 * A first start that ends early leaves a log, and by that the next one would pass for an upgrade. So this comes before
 * the log.
 */
export async function rememberFreshInstall(storage: Pick<PluginStorageScope, 'read' | 'write'>): Promise<void> {
  const { revision } = await storage.read(nothingYet);
  if (revision === 0) await storage.write({ ...nothingYet, origin: 'fresh-install' });
}
