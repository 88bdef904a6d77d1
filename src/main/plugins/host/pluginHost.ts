/*
 * Starts, pauses, resumes and stops plugins by calling the hooks of their runtimes, and keeps one
 * status per plugin. The public operations take turns in one serial queue: each checks whether it
 * is allowed, sets a passing state, awaits a hook under a time limit and sets the final state. A
 * refused operation rejects its promise, while a plugin that fails shows up as `failed` in the
 * snapshot that the promise resolves to. Failure leads to disposal and, for a required plugin, to
 * safe mode. Starts follow the registry's order; shutdown and safe mode go through it backwards.
 */
import type { Clock } from '../../../shared/clock.ts';
import { deepFreeze } from '../../../shared/json.ts';
import type { PluginLifecycleState } from '../../../shared/plugins.ts';
import type { Log } from '../../base/log.ts';
import { SerialQueue } from '../../base/serialQueue.ts';
import { activeDependents, hasAllDependencies } from '../base/dependencies.ts';
import type { PluginManifest } from '../base/manifest.ts';
import { PluginError } from '../base/pluginError.ts';
import type { ResolvedPluginRegistry } from '../base/registry.ts';
import type { PluginErrorCode, PluginHostSnapshot, PluginRuntime, PluginRuntimeStatus } from '../base/runtime.ts';
import type { PluginEventBus } from './eventBus.ts';
import { createRuntimeInstance, type RuntimeInstance, type RuntimeInstanceGiven } from './runtimeInstance.ts';

export type PluginHostCode =
  'PLUGIN_NOT_FOUND' | 'PLUGIN_NOT_DISABLEABLE' | 'INVALID_STATE' | 'DEPENDENTS_ACTIVE' | 'HOST_STOPPED';

/** The host refuses an operation. Nothing has changed. */
export class PluginHostOperationError extends PluginError<PluginHostCode> {
  override readonly name = 'PluginHostOperationError';
}

class PluginHookTimeoutError extends Error {
  override readonly name = 'PluginHookTimeoutError';

  constructor(hook: Hook) {
    super(`plugin hook timeout: ${hook}`);
  }
}

export interface PluginHostOptions {
  hookTimeoutMs?: number;
  /** Starts only the required plugins. */
  forceSafeMode?: boolean;
  /** They start only when they are activated. */
  initiallyInactivePluginIds?: readonly string[];
}

/**
 * The whole object is passed on to `createRuntimeInstance`, which needs the inherited part.
 * `disposePlugin` and `revokePlugin` are the counterparts of the two `scope` calls made there, and
 * `#dispose` calls them.
 */
export interface PluginHostGiven<Capabilities> extends RuntimeInstanceGiven<Capabilities> {
  registry: ResolvedPluginRegistry;
  eventBus: Pick<PluginEventBus, 'scope' | 'disposePlugin'>;
  capabilityBroker: { scope(pluginId: string): Capabilities; revokePlugin(pluginId: string): void };
  log: Pick<Log, 'logError'>;
  clock: Pick<Clock, 'now' | 'after'>;
  options?: PluginHostOptions;
}

type Hook = keyof PluginRuntime<unknown>;

/**
 * `instance` exists from the first start until `#dispose`. It outlives a deactivation, so an
 * inactive plugin may still have one.
 */
interface Entry<Capabilities> {
  readonly manifest: PluginManifest;
  status: PluginRuntimeStatus;
  instance?: RuntimeInstance<Capabilities>;
}

const shortestHookTimeoutMs = 10;

/**
 * Runs the plugins, one operation at a time. An error in a plugin is kept in its status, and stops only the plugins
 * that require it. When a required plugin fails, all optional ones stop: safe mode, which lasts as long as this host.
 */
export class PluginHost<Capabilities> {
  readonly #given: PluginHostGiven<Capabilities>;
  readonly #clock: Pick<Clock, 'now' | 'after'>;
  readonly #hookTimeoutMs: number;
  readonly #entries: ReadonlyMap<string, Entry<Capabilities>>;
  readonly #queue = new SerialQueue();
  #isStopped = false;
  #ended: Promise<void> | undefined;
  #safeModeReason: PluginHostSnapshot['safeModeReason'];

  constructor(given: PluginHostGiven<Capabilities>) {
    const { hookTimeoutMs = 2000, forceSafeMode = false, initiallyInactivePluginIds = [] } = given.options ?? {};
    // The integer check also refuses NaN and Infinity, with which no sensible timer could be set.
    // 10 passes, while 9 and 10.5 throw.
    if (!Number.isInteger(hookTimeoutMs) || hookTimeoutMs < shortestHookTimeoutMs) {
      throw new Error('plugin hookTimeoutMs 必须是至少 10ms 的整数');
    }
    this.#given = given;
    this.#clock = given.clock;
    this.#hookTimeoutMs = hookTimeoutMs;
    this.#safeModeReason = forceSafeMode ? 'forced' : null;
    const { plugins } = given.registry;
    // Checked before any entry exists, so an unknown or required id makes the construction fail
    // instead of being ignored.
    for (const id of initiallyInactivePluginIds) {
      const manifest = plugins.find((plugin) => plugin.manifest.id === id)?.manifest;
      if (!manifest) throw new PluginHostOperationError('PLUGIN_NOT_FOUND', id, `初始停用插件不存在：${id}`);
      if (manifest.required || !manifest.disableable) {
        throw new PluginHostOperationError('PLUGIN_NOT_DISABLEABLE', id, `插件不可初始停用：${id}`);
      }
    }
    // `#status` reads `#clock`, which must therefore be assigned before this. The first matching
    // case decides: an incompatible plugin stays incompatible, and forced safe mode disables an
    // optional plugin even if it is also listed as initially inactive.
    this.#entries = new Map(
      plugins.map(({ manifest, state }) => {
        const { id, required } = manifest;
        if (state === 'incompatible') return [id, { manifest, status: this.#status(id, state) }];
        if (forceSafeMode && !required) return [id, { manifest, status: this.#status(id, 'disabled', 'SAFE_MODE') }];
        const isInactive = initiallyInactivePluginIds.includes(id);
        return [id, { manifest, status: this.#status(id, isInactive ? 'inactive' : 'registered') }];
      }),
    );
  }

  /** The states at the moment, also during an operation. */
  snapshot(): PluginHostSnapshot {
    // Freezing the statuses does no harm to later operations, because `#set` puts a new object in
    // place of the old one. A snapshot handed out earlier keeps its values.
    return deepFreeze({
      safeMode: this.#safeModeReason !== null,
      safeModeReason: this.#safeModeReason,
      plugins: [...this.#entries.values()].map(({ status }) => status),
    });
  }

  /** Starts all plugins but those that are inactive at first. */
  initialize(): Promise<PluginHostSnapshot> {
    return this.#inTurn(async () => {
      for (const entry of this.#inStartOrder()) {
        // The state is read anew for each entry. When a required plugin fails on the way, safe
        // mode has already disabled the optional ones that were still `registered`, and they are
        // skipped here.
        if (entry.status.state === 'registered') await this.#start(entry);
      }
    });
  }

  activate(pluginId: string): Promise<PluginHostSnapshot> {
    return this.#inTurn(async () => {
      const entry = this.#find(pluginId);
      // No operation accepts `failed` or `disabled`, so a plugin in either state stays down for
      // the life of this host.
      assertState(entry, 'activate', ['registered', 'inactive']);
      if (this.#safeModeReason && !entry.manifest.required) this.#set(entry, 'disabled', 'SAFE_MODE');
      else await this.#start(entry);
    });
  }

  pause(pluginId: string): Promise<PluginHostSnapshot> {
    return this.#inTurn(async () => {
      const entry = this.#find(pluginId);
      // A hook that fails while pausing counts as an ordinary failure: the plugin is disposed, and
      // a required one brings on safe mode.
      this.#assertMayStop(entry, 'pause', ['active']);
      await this.#move(entry, 'pausing', 'pause', 'paused');
    });
  }

  resume(pluginId: string): Promise<PluginHostSnapshot> {
    return this.#inTurn(async () => {
      const entry = this.#find(pluginId);
      assertState(entry, 'resume', ['paused']);
      // The dependencies are looked at again, as at a start. If one is unavailable, the plugin
      // fails for good and the call still resolves; it is not a refusal that leaves the plugin
      // paused.
      if (this.#hasAllDependencies(entry)) await this.#move(entry, 'activating', 'resume', 'active');
      else await this.#fail(entry, 'DEPENDENCY_UNAVAILABLE');
    });
  }

  deactivate(pluginId: string): Promise<PluginHostSnapshot> {
    return this.#inTurn(async () => {
      const entry = this.#find(pluginId);
      this.#assertMayStop(entry, 'deactivate', ['active', 'paused']);
      await this.#stop(entry);
    });
  }

  shutdown(): Promise<void> {
    // Later calls get the same promise, so the plugins are ended once. Operations queued earlier
    // still run; the flag is set at the end of this turn, and whatever is queued behind it is
    // refused with HOST_STOPPED.
    this.#ended ??= this.#queue.run(async () => {
      for (const entry of this.#inStartOrder().reverse()) {
        await this.#end(entry);
        if (entry.status.state !== 'failed' && entry.status.state !== 'disabled') this.#set(entry, 'inactive');
      }
      this.#isStopped = true;
    });
    return this.#ended;
  }

  /**
   * The snapshot is taken before the turn ends, so it shows the result of this operation and not
   * of the next. Code inside an operation must use the private methods: awaiting a public one
   * there would wait for a turn that cannot come.
   */
  #inTurn(operation: () => Promise<void>): Promise<PluginHostSnapshot> {
    return this.#queue.run(async () => {
      if (this.#isStopped) throw new PluginHostOperationError('HOST_STOPPED', null, 'Plugin Host 已关闭');
      await operation();
      return this.snapshot();
    });
  }

  #find(pluginId: string): Entry<Capabilities> {
    const entry = this.#entries.get(pluginId);
    if (!entry) throw new PluginHostOperationError('PLUGIN_NOT_FOUND', pluginId, `插件不存在：${pluginId}`);
    return entry;
  }

  /** Without incompatible plugins, which never run. */
  #inStartOrder(): Entry<Capabilities>[] {
    return this.#given.registry.orderedPluginIds.map((id) => this.#find(id));
  }

  /**
   * An arrow function in a field, because it is handed to the dependency helpers as a plain
   * function and has to keep `this`.
   */
  readonly #stateOf = (pluginId: string) => this.#entries.get(pluginId)?.status.state;

  #hasAllDependencies({ manifest }: Entry<Capabilities>): boolean {
    return hasAllDependencies(this.#given.registry, manifest, this.#stateOf);
  }

  #assertMayStop(
    entry: Entry<Capabilities>,
    operation: 'pause' | 'deactivate',
    states: readonly PluginLifecycleState[],
  ): void {
    const { id, disableable } = entry.manifest;
    // Whether the plugin may be stopped at all comes first, then its state, then its dependents.
    // All three are checked before the status is touched.
    if (!disableable) {
      const message = operation === 'pause' ? `插件不可暂停：${id}` : `插件不可停用：${id}`;
      throw new PluginHostOperationError('PLUGIN_NOT_DISABLEABLE', id, message);
    }
    assertState(entry, operation, states);
    const dependents = activeDependents(this.#given.registry, id, this.#stateOf);
    if (dependents.length === 0) return;
    throw new PluginHostOperationError('DEPENDENTS_ACTIVE', id, `插件仍有活动依赖方：${dependents.join(', ')}`);
  }

  async #start(entry: Entry<Capabilities>): Promise<void> {
    if (!this.#hasAllDependencies(entry)) return this.#fail(entry, 'DEPENDENCY_UNAVAILABLE');
    // `register` runs once per instance. After a deactivation the instance is still there, so the
    // next activation goes straight to `activate`.
    const isReady =
      entry.instance !== undefined ||
      (await this.#guard(entry, async () => {
        // Stored before `register` is called: if that hook fails, `#fail` finds the instance and
        // can dispose of it. A factory that throws is caught by the same guard and counts as
        // HOOK_FAILED.
        entry.instance = createRuntimeInstance(this.#given, entry.manifest);
        await this.#call(entry.instance, 'register');
      }));
    if (isReady) await this.#move(entry, 'activating', 'activate', 'active');
  }

  async #stop(entry: Entry<Capabilities>): Promise<void> {
    const { state } = entry.status;
    if (state === 'active' || state === 'paused') await this.#move(entry, 'deactivating', 'deactivate', 'inactive');
  }

  async #end(entry: Entry<Capabilities>): Promise<void> {
    await this.#stop(entry);
    await this.#dispose(entry);
  }

  async #move(
    entry: Entry<Capabilities>,
    during: PluginLifecycleState,
    hook: Hook,
    after: PluginLifecycleState,
  ): Promise<void> {
    this.#set(entry, during);
    // After a failure the state is already `failed`, and `after` must not overwrite it.
    if (await this.#guard(entry, () => this.#call(entry.instance, hook))) this.#set(entry, after);
  }

  /** Runs a step of a plugin. Returns false when it has failed. */
  async #guard(entry: Entry<Capabilities>, step: () => Promise<void>): Promise<boolean> {
    try {
      await step();
      return true;
    } catch (error) {
      this.#given.log.logError('plugins.hookFailed', error, { pluginId: entry.manifest.id });
      await this.#fail(entry, error instanceof PluginHookTimeoutError ? 'HOOK_TIMEOUT' : 'HOOK_FAILED');
      return false;
    }
  }

  async #fail(entry: Entry<Capabilities>, errorCode: PluginErrorCode): Promise<void> {
    // Read before the state is overwritten. A required plugin that fails in its `deactivate` hook
    // was being stopped anyway, for example by `shutdown`, and must not set off safe mode.
    const wasStopping = entry.status.state === 'deactivating';
    this.#set(entry, 'failed', errorCode);
    await this.#dispose(entry);
    if (entry.manifest.required && !wasStopping) await this.#enterSafeMode();
  }

  async #enterSafeMode(): Promise<void> {
    this.#safeModeReason = 'required-plugin-failure';
    // Required plugins keep running. Optional ones that never started have nothing to stop and are
    // merely marked as disabled, while one that fails on the way down keeps `failed` and its error
    // code.
    for (const entry of this.#inStartOrder().reverse()) {
      if (entry.manifest.required) continue;
      await this.#end(entry);
      if (entry.status.state !== 'failed') this.#set(entry, 'disabled', 'SAFE_MODE');
    }
  }

  /** Rejects when the hook takes too long. The hook learns from the context's signal that its plugin has ended. */
  #call(instance: RuntimeInstance<Capabilities> | undefined, hook: Hook): Promise<void> {
    return new Promise((resolve, reject) => {
      // With the default of 2000 ms, an `activate` hook that hangs is given up after 2 seconds,
      // and the `dispose` hook that follows gets 2 seconds of its own. The queue is never held up
      // by a hook that does not settle.
      const stopWaiting = this.#clock.after(this.#hookTimeoutMs, () => reject(new PluginHookTimeoutError(hook)));
      // The async wrapper turns an error thrown synchronously into a rejection. A hook that the
      // runtime lacks counts as done.
      const run = async () => void (await instance?.runtime[hook]?.(instance.context));
      // The timer is cancelled however the hook ends. If the hook settles after the timeout, the
      // promise is already rejected and the late result is dropped.
      run().finally(stopWaiting).then(resolve, reject);
    });
  }

  async #dispose(entry: Entry<Capabilities>): Promise<void> {
    const { instance, manifest } = entry;
    if (!instance) return;
    try {
      // The hook runs first, while the signal is not yet aborted and the events and capabilities
      // have not been withdrawn. Its failure is only logged, so the steps below happen in either
      // case.
      await this.#call(instance, 'dispose');
    } catch (error) {
      this.#given.log.logError('plugins.disposeFailed', error, { pluginId: manifest.id });
    }
    instance.abortController.abort();
    this.#given.eventBus.disposePlugin(manifest.id);
    this.#given.capabilityBroker.revokePlugin(manifest.id);
    // Makes a second call do nothing, as when `#end` comes here after a failed `deactivate` has
    // already led to disposal.
    entry.instance = undefined;
  }

  #set(entry: Entry<Capabilities>, state: PluginLifecycleState, errorCode?: PluginErrorCode): void {
    entry.status = this.#status(entry.manifest.id, state, errorCode);
  }

  #status(pluginId: string, state: PluginLifecycleState, errorCode: PluginErrorCode | null = null) {
    return { pluginId, state, errorCode, updatedAt: new Date(this.#clock.now()).toISOString() };
  }
}

function assertState(
  { manifest: { id }, status: { state } }: Pick<Entry<unknown>, 'manifest' | 'status'>,
  operation: string,
  allowed: readonly PluginLifecycleState[],
): void {
  if (allowed.includes(state)) return;
  throw new PluginHostOperationError('INVALID_STATE', id, `${id} 无法从 ${state} 执行 ${operation}`);
}
