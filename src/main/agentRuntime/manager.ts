import type {
  AgentActionResult,
  AgentRuntimeErrorCode,
  AgentRuntimeOverview,
  AgentRuntimeStatus,
  AgentSelfTestStatus,
} from '../../shared/agentRuntime.ts';
import type { Clock } from '../../shared/clock.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import { nativePetIds } from '../../shared/nativePets.ts';
import { type AgentRuntimeId, type AgentSourceId, agentRuntimeIds, runtimeForTarget } from '../../shared/values.ts';
import { Inbox } from '../base/inbox.ts';
import type { Log } from '../base/log.ts';
import {
  type AgentConnectionResult,
  type AgentRuntimeAdapter,
  agentRuntimeError,
  agentRuntimeErrorCodeFor,
  connectionForErrorCode,
  loggedReasonOf,
  type PluginEventRouter,
} from './adapter.ts';
import { Discoveries, type DiscoveriesGiven } from './discoveries.ts';
import { DshNews } from './dshNews.ts';
import { type AgentRuntimeEvent, AgentRuntimeEventSchema, activityForEvent } from './events.ts';
import type { AgentRuntimeLauncher } from './launcher.ts';
import { AgentSignals } from './signals.ts';
import { AgentRuntimeStateStore } from './state.ts';
import { agentOutboxFileName } from './waitingEvents.ts';

const agentDiscoveryIntervalMs = 30_000;

export interface AgentRuntimeManagerGiven extends Pick<DiscoveriesGiven, 'scanner' | 'askToolsAnew'> {
  userDataDirectory: string;
  outboxDirectory: string;
  adapters: Partial<Record<AgentRuntimeId, AgentRuntimeAdapter>>;
  /** For agents whose events pass through a plugin first. */
  routers?: Partial<Record<AgentRuntimeId, PluginEventRouter>>;
  launcher: Pick<AgentRuntimeLauncher, 'open'>;
  clock: Clock;
  log: Log;
  /** Resolves when the pet is on the screen. Tools are started only after that. */
  petIsDrawn?: () => Promise<void>;
}

const notRun: AgentSelfTestStatus = { status: 'not_run', checkedAt: null, errorCode: null };

/** Links the user's coding agents, takes their events and publishes one overview of all. */
export class AgentRuntimeManager {
  readonly #given: AgentRuntimeManagerGiven;
  readonly #state: AgentRuntimeStateStore;
  readonly #inbox: Inbox<AgentRuntimeEvent>;
  readonly #discoveries: Discoveries;
  readonly #signals: AgentSignals;
  readonly dshConsumers: DshNews;
  readonly #listeners = new Emitter<{ overview: [AgentRuntimeOverview] }>();
  readonly #selfTests = Object.fromEntries(agentRuntimeIds.map((runtime) => [runtime, notRun])) as Record<
    AgentRuntimeId,
    AgentSelfTestStatus
  >;
  readonly #isPluginActive = new Map<AgentRuntimeId, boolean>();
  /** Background work that `shutdown` waits for. */
  readonly #tasks = new Set<Promise<unknown>>();
  #timers: Off[] = [];
  /** Resolves when the stored state and waiting events are read. Changes wait for it, or they would be overwritten. */
  readonly #opened = Promise.withResolvers<void>();
  #isReady = false;
  #hasEnded = false;

  constructor(given: AgentRuntimeManagerGiven) {
    const { clock, log } = given;
    this.#given = given;
    this.#state = AgentRuntimeStateStore.atUserData(given.userDataDirectory, {
      clock,
      report: (trouble, error) => log.logError('agentRuntime.stateFailed', error, { trouble }),
    });
    this.#signals = new AgentSignals({ clock, changed: () => this.#emit() });
    this.dshConsumers = new DshNews({
      state: this.#state,
      signals: this.#signals,
      store: (change) => this.#store(change),
      now: () => this.#now(),
      changed: () => this.#tellAndLook(),
    });
    this.#discoveries = new Discoveries({ ...given, getContext: () => this.#state.overview(), now: clock.now() });
    this.#inbox = new Inbox({
      folders: [given.outboxDirectory],
      names: agentOutboxFileName,
      parse: (record) => AgentRuntimeEventSchema.parse(record),
      clock,
      take: (event) => this.#take(event),
      onPassed: () => this.#store(() => this.#state.save()),
      onNews: (event) => this.#tell(event),
      onOldNews: () => this.#emit(),
    });
    for (const [runtime, router] of this.#routers()) {
      router.setEventConsumer((event) => this.#state.apply(event));
      router.setPluginLifecycleConsumer?.((isActive) => this.#pluginChanged(runtime, isActive));
      router.setBridgeConsumers?.(this.dshConsumers);
    }
  }

  /** Resolves after the first discovery, which takes long when a tool hangs. */
  async initialize(): Promise<void> {
    const { clock, petIsDrawn } = this.#given;
    try {
      this.#state.initialize();
      await petIsDrawn?.();
      if (this.#hasEnded) return;
      await this.#inbox.open();
    } finally {
      this.#opened.resolve();
    }
    if (this.#hasEnded) return;
    await this.#discoveries.refresh();
    if (this.#hasEnded) return;
    this.#isReady = true;
    this.#emit();
    this.#timers.push(clock.every(agentDiscoveryIntervalMs, () => void this.#lookAgain()));
    for (const runtime of agentRuntimeIds) {
      const isThere = this.#given.adapters[runtime] && this.#isPluginActive.get(runtime) !== false;
      if (isThere && this.#state.isEnabled(runtime)) this.#restore(runtime);
    }
  }

  overview(): AgentRuntimeOverview {
    return structuredClone({
      ...this.#state.overview(),
      ...this.#signals.current,
      discovery: this.#discoveries.current,
      selfTests: this.#selfTests,
      dshWebPet: this.dshConsumers.webPet,
    });
  }

  subscribe(listener: (overview: AgentRuntimeOverview) => void): Off {
    return this.#listeners.on('overview', listener);
  }

  /** Asks every tool again. During the start it returns what is known so far. */
  async refreshDiscovery(emit = true): Promise<AgentRuntimeOverview> {
    await this.#opened.promise;
    if (this.#isReady) await this.#discoveries.refreshAnew();
    if (emit) this.#emit();
    return this.overview();
  }

  // ------------------------------------------------------------------ what the user can do

  install(runtime: AgentRuntimeId): Promise<AgentActionResult> {
    return this.#installOrUpdate(runtime, 'install');
  }

  async update(runtime: AgentRuntimeId): Promise<AgentActionResult> {
    const isNewer = this.#discoveries.statesOf(runtime).includes('newer_than_client');
    return isNewer ? this.#failure('NEWER_PLUGIN_VERSION') : this.#installOrUpdate(runtime, 'update');
  }

  async installDshWebPet(petId: string): Promise<AgentActionResult> {
    if (!nativePetIds.some((id) => id === petId)) return this.#failure('START_FAILED');
    return this.#link('dsh', (adapter) => {
      if (!adapter.installPet) throw agentRuntimeError('START_FAILED');
      return adapter.installPet(petId);
    });
  }

  async resume(runtime: AgentRuntimeId): Promise<AgentActionResult> {
    await this.#opened.promise;
    return this.#connect(runtime, async (adapter) => {
      this.#state.setEnabled(runtime, true);
      return adapter.resume();
    });
  }

  async pause(runtime: AgentRuntimeId): Promise<AgentActionResult> {
    await this.#opened.promise;
    const failed = this.#store(() => this.#state.setEnabled(runtime, false));
    await this.#pauseAdapter(runtime);
    this.#silence(runtime);
    this.#state.setStatus(runtime, { connection: 'disconnected', errorCode: null });
    return this.#answer(runtime, failed);
  }

  async uninstall(runtime: AgentRuntimeId): Promise<AgentActionResult> {
    await this.#opened.promise;
    try {
      await this.#adapter(runtime).uninstall();
    } catch (error) {
      const errorCode = agentRuntimeErrorCodeFor(error, 'UPDATE_FAILED');
      this.#state.setStatus(runtime, { connection: 'error', errorCode });
      this.#emit();
      return this.#failure(errorCode, error);
    }
    const failed = this.#store(() => this.#state.setEnabled(runtime, false));
    await this.#pauseAdapter(runtime);
    this.#silence(runtime);
    const failedToo = this.#store(() => this.#state.resetRuntimeActivity(runtime));
    this.#state.setStatus(runtime, { connection: 'disconnected', errorCode: null });
    return this.#answer(runtime, failed ?? failedToo);
  }

  async selfTest(runtime: AgentRuntimeId): Promise<AgentActionResult> {
    const finish = (status: 'running' | 'passed' | 'failed') => {
      const checkedAt = status === 'running' ? null : this.#now();
      this.#selfTests[runtime] = { status, checkedAt, errorCode: status === 'failed' ? 'SELF_TEST_FAILED' : null };
      this.#emit();
    };
    finish('running');
    try {
      await this.#adapter(runtime).selfTest();
    } catch (error) {
      finish('failed');
      return this.#failure('SELF_TEST_FAILED', error);
    }
    finish('passed');
    return this.#success();
  }

  previewPetFeedback(runtime: AgentRuntimeId): AgentActionResult {
    this.#signals.preview(runtime);
    return this.#success();
  }

  async open(target: AgentSourceId): Promise<AgentActionResult> {
    try {
      await this.#given.launcher.open(target);
    } catch (error) {
      return this.#failure(agentRuntimeErrorCodeFor(error, 'OPEN_FAILED'), error);
    }
    return this.#answer(runtimeForTarget(target));
  }

  // -------------------------------------------------------------------------------- the end

  /** Waits for running tools, so call `OutsideTools.close` before. */
  async shutdown(): Promise<void> {
    this.#isReady = false;
    this.#hasEnded = true;
    for (const end of this.#timers) end();
    this.dshConsumers.silence();
    this.#signals.dispose();
    await Promise.allSettled([...this.#tasks, this.#inbox.close()]);
    await this.#discoveries.settle();
    const adapters = Object.values(this.#given.adapters);
    await Promise.allSettled(adapters.map((adapter) => adapter.pause()));
    for (const [, router] of this.#routers()) {
      router.setEventConsumer(null);
      router.setPluginLifecycleConsumer?.(null);
      router.setBridgeConsumers?.(null);
    }
    await Promise.allSettled(adapters.map((adapter) => adapter.shutdown?.()));
  }

  // ------------------------------------------------------------------------------- linking

  #installOrUpdate(runtime: AgentRuntimeId, operation: 'install' | 'update'): Promise<AgentActionResult> {
    return this.#link(runtime, (adapter) => adapter[operation](), operation === 'update');
  }

  /** Enables the runtime for the installation, and restores the switch when that fails. */
  async #link(
    runtime: AgentRuntimeId,
    action: (adapter: AgentRuntimeAdapter) => Promise<AgentConnectionResult>,
    isUpdate = false,
  ): Promise<AgentActionResult> {
    await this.#opened.promise;
    const wasEnabled = this.#state.isEnabled(runtime);
    return this.#connect(
      runtime,
      (adapter) => {
        this.#state.setEnabled(runtime, true);
        this.#state.setStatus(runtime, { connection: 'connecting', errorCode: null });
        if (isUpdate) this.#discoveries.markIntegration(runtime, 'updating');
        this.#emit();
        return action(adapter);
      },
      {
        code: isUpdate ? 'UPDATE_FAILED' : 'START_FAILED',
        onFailure: () => {
          this.#store(() => this.#state.setEnabled(runtime, wasEnabled));
          if (isUpdate) this.#discoveries.markIntegration(runtime, 'update_failed');
        },
      },
    );
  }

  /** Runs an adapter's action and takes over the connection status that it returns. */
  async #connect(
    runtime: AgentRuntimeId,
    action: (adapter: AgentRuntimeAdapter) => Promise<AgentConnectionResult>,
    failing: { code?: AgentRuntimeErrorCode; onFailure?: () => void } = {},
  ): Promise<AgentActionResult> {
    let status: Partial<AgentRuntimeStatus>;
    try {
      const { connected, version } = await action(this.#adapter(runtime));
      status = { connection: connected ? 'connected' : 'disconnected', version, errorCode: null };
    } catch (error) {
      const errorCode = agentRuntimeErrorCodeFor(error, failing.code);
      failing.onFailure?.();
      this.#state.setStatus(runtime, { connection: connectionForErrorCode(errorCode), errorCode });
      this.#emit();
      return this.#failure(errorCode, error);
    }
    this.#state.setStatus(runtime, status);
    return this.#answer(runtime);
  }

  /** Reconnects an enabled runtime, and updates its integration first when that is outdated. */
  #restore(runtime: AgentRuntimeId): void {
    const bringBack = async () => {
      const states = this.#discoveries.statesOf(runtime);
      if (states.includes('newer_than_client')) {
        this.#state.setStatus(runtime, { connection: 'incompatible', errorCode: 'NEWER_PLUGIN_VERSION' });
        this.#emit();
      } else if (states.includes('update_available') || states.includes('stale')) {
        await this.#installOrUpdate(runtime, 'update');
      } else await this.#connect(runtime, (adapter) => adapter.resume());
      if (this.#isPluginActive.get(runtime) === false) await this.#given.adapters[runtime]?.pause();
    };
    this.#track(bringBack());
  }

  #pluginChanged(runtime: AgentRuntimeId, isActive: boolean): void {
    this.#isPluginActive.set(runtime, isActive);
    if (!this.#isReady) return;
    if (isActive) {
      if (this.#state.isEnabled(runtime)) this.#restore(runtime);
      return;
    }
    this.#silence(runtime);
    this.#signals.clearPreview(runtime);
    this.#store(() => this.#state.resetRuntimeActivity(runtime));
    this.#state.setStatus(runtime, { connection: 'disconnected', errorCode: null });
    this.#emit();
  }

  // -------------------------------------------------------------------------------- events

  #take(event: AgentRuntimeEvent): boolean | Promise<boolean> {
    const { runtime } = event.source;
    if (!this.#state.isEnabled(runtime)) return false;
    return this.#given.routers?.[runtime]?.routeEvent(event) ?? this.#state.apply(event);
  }

  #tell({ eventId, source, session, type }: AgentRuntimeEvent): void {
    const activity = activityForEvent(type);
    if (activity) this.#signals.setActivity({ eventId, source, session, activity });
    this.#tellAndLook();
  }

  // ------------------------------------------------------------------------------- helpers

  #routers() {
    return Object.entries(this.#given.routers ?? {}) as [AgentRuntimeId, PluginEventRouter][];
  }

  #adapter(runtime: AgentRuntimeId): AgentRuntimeAdapter {
    const adapter = this.#given.adapters[runtime];
    if (!adapter) throw agentRuntimeError('DEPENDENCY_UNAVAILABLE');
    return adapter;
  }

  /** An agent whose plugin is off is paused already. */
  async #pauseAdapter(runtime: AgentRuntimeId): Promise<void> {
    if (this.#isPluginActive.get(runtime) !== false) await this.#given.adapters[runtime]?.pause();
  }

  #silence(runtime: AgentRuntimeId): void {
    this.#signals.clearActivity(runtime);
    if (runtime === 'dsh') this.dshConsumers.silence();
  }

  /** Returns the error instead of throwing: when the disk is full, the change holds in memory until the next save. */
  #store(change: () => void): unknown {
    try {
      change();
      return undefined;
    } catch (error) {
      return error;
    }
  }

  #track(task: Promise<unknown>): void {
    const quiet = task.catch(() => {}).finally(() => this.#tasks.delete(quiet));
    this.#tasks.add(quiet);
  }

  /** Publishes at once, and again after a new discovery: an event can change what is installed. */
  #tellAndLook(): void {
    this.#emit();
    void this.#lookAgain();
  }

  async #lookAgain(): Promise<void> {
    if (!this.#isReady) return;
    await this.#discoveries.refresh();
    this.#emit();
  }

  #emit(): void {
    if (!this.#hasEnded) this.#listeners.emit('overview', this.overview());
  }

  /** Result of an action that may have changed this agent, whose tools are asked again first. */
  async #answer(runtime: AgentRuntimeId, failed?: unknown): Promise<AgentActionResult> {
    await this.#discoveries.refreshAnew(runtime);
    this.#emit();
    return failed ? this.#failure(agentRuntimeErrorCodeFor(failed, 'UPDATE_FAILED'), failed) : this.#success();
  }

  #success(): AgentActionResult {
    return { ok: true, overview: this.overview() };
  }

  #failure(errorCode: AgentRuntimeErrorCode, error?: unknown): AgentActionResult {
    this.#given.log.logInfo('agentRuntime.actionFailed', { errorCode, reason: loggedReasonOf(error) });
    return { ok: false, overview: this.overview(), errorCode };
  }

  #now(): string {
    return new Date(this.#given.clock.now()).toISOString();
  }
}
