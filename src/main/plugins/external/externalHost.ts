/*
 * Starts a plugin's process, leads it through its hooks and keeps the one state that tells which
 * operation is allowed next. Public operations that change the state pass through a queue, check
 * the state when their turn comes, send a numbered request and move on once it is answered.
 * Failures reported by the process come from outside that queue at any moment; they meet the
 * errors of failed requests in one place, where the first of them ends the process and is
 * reported. After a failure, stop() has to come before the next start().
 */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { deepFreeze } from '../../../shared/json.ts';
import { statusOf } from '../../base/realFile.ts';
import { SerialQueue } from '../../base/serialQueue.ts';
import { assertUiActionDeclared, loadDeclarativeUi, type PluginUiContribution } from '../base/declarativeUi.ts';
import { type InstalledPluginSnapshot, mainEntry } from '../base/installedPlugin.ts';
import type { ExternalPluginHostState } from '../base/localLifecycle.ts';
import { type Capabilities, dispatchCapabilityRequest } from './capabilityCalls.ts';
import { type ExternalHostInvokeMessage, type HostRequest, type RuntimeHook, runtimeHooks } from './hostProtocol.ts';
import { type ExternalPluginHostCode, ExternalPluginHostV1Error, PluginProcess } from './pluginProcess.ts';
import type { ExternalPluginProcessSpawner } from './processSpawner.ts';

export interface ExternalPluginHostSnapshot {
  readonly schemaVersion: 1;
  readonly pluginId: string;
  readonly pluginVersion: string;
  readonly state: ExternalPluginHostState;
  /**
   * Null as soon as the host has let go of the process, even if the system is still ending it.
   */
  readonly pid: number | null;
  /**
   * Set only in the state failed; moving to another state clears it.
   */
  readonly errorCode: string | null;
  readonly hooks: readonly RuntimeHook[];
  readonly uiContributions: readonly PluginUiContribution[];
}

export interface ExternalPluginHostFailure {
  readonly schemaVersion: 1;
  readonly pluginId: string;
  readonly pluginVersion: string;
  /**
   * The state just before the failure, such as starting for a hook that fails during start().
   */
  readonly failedFrom: ExternalPluginHostState;
  readonly errorCode: ExternalPluginHostCode;
}

export interface ExternalPluginGiven {
  readonly installed: InstalledPluginSnapshot;
  /** The program that runs the plugin. */
  readonly hostEntryPath: string;
  readonly processSpawner: Pick<ExternalPluginProcessSpawner, 'spawn'>;
  /** How long the plugin may take for each answer. */
  readonly timeoutMs?: number | undefined;
}

interface ExternalPluginHostGiven extends ExternalPluginGiven {
  /** Asked at each call, so that a plugin that keeps running reaches the current plugin host. */
  readonly capabilityBroker: { scope(pluginId: string): Capabilities };
  readonly clock?: Pick<Clock, 'after' | 'now'>;
  /** Called for the first failure after each start. */
  onFailure?(failure: ExternalPluginHostFailure): void;
}

const defaultTimeoutMs = 2000;
/**
 * Seven hooks exist, so a list of seven names passes and one of eight does not; repeated names
 * count too. Unknown names and extra fields are refused, and start() then fails with HOOK_FAILED.
 */
const initializeResult = z.strictObject({ hooks: z.array(z.enum(runtimeHooks)).max(runtimeHooks.length) });

const refusal = (...said: ConstructorParameters<typeof ExternalPluginHostV1Error>) =>
  new ExternalPluginHostV1Error(...said);

/** Runs one installed plugin in a process of its own. However that process ends, nothing else ends with it. */
export class ExternalPluginHost {
  readonly #given: ExternalPluginHostGiven;
  /**
   * Keeps a state check and the change that follows it together, so that a second operation cannot
   * slip in between while the first waits for the plugin.
   */
  readonly #queue = new SerialQueue();
  #state: ExternalPluginHostState = 'stopped';
  #errorCode: ExternalPluginHostCode | null = null;
  /**
   * Undefined while there is no process to talk to. It is also compared after an answer, to notice
   * that the process was given up in the meantime.
   */
  #process: PluginProcess | undefined;
  #hooks: readonly RuntimeHook[] = [];
  /**
   * Filled at start() and still there after stop(). Only terminateForSafety() empties them.
   */
  #contributions: readonly PluginUiContribution[] = [];
  /**
   * Counts on across restarts, so an id is not used twice by one host.
   */
  #requests = 0;

  constructor(given: ExternalPluginHostGiven) {
    const { installed, timeoutMs = defaultTimeoutMs } = given;
    // Both ends are allowed: 50 and 30000 pass, while 49, 30001 and 1000.5 are refused.
    if (!Number.isInteger(timeoutMs) || timeoutMs < 50 || timeoutMs > 30_000) {
      throw new Error('external plugin timeout必须是50-30000ms整数');
    }
    const { pluginId, current } = installed;
    // The id decides whose capabilities the process gets, so the snapshot, its current package and
    // the manifest must agree on it.
    if (current.pluginId !== pluginId || current.manifest.id !== pluginId) {
      throw refusal('INVALID_STATE', '安装快照身份不一致');
    }
    this.#given = given;
  }

  snapshot(): ExternalPluginHostSnapshot {
    // The lists are copied before freezing, so a snapshot taken earlier does not change with the
    // host.
    return deepFreeze({
      ...this.#identity(),
      state: this.#state,
      pid: this.#process?.pid ?? null,
      errorCode: this.#errorCode,
      hooks: [...this.#hooks],
      uiContributions: [...this.#contributions],
    });
  }

  start(): Promise<ExternalPluginHostSnapshot> {
    return this.#queue.run(async () => {
      this.#require(['stopped'], 'start');
      // These two steps come before the move to starting. If one throws, the host stays stopped,
      // nothing is reported, and start() can be called again at once. An error in #run instead
      // leaves the state failed.
      const packageDirectory = await this.#findPackage();
      this.#contributions = this.#loadContributions();
      this.#move('starting');
      try {
        await this.#run(packageDirectory);
      } catch (error) {
        throw this.#giveUp(error);
      }
      return this.#move('active');
    });
  }

  pause(): Promise<ExternalPluginHostSnapshot> {
    return this.#change('pause', ['active'], 'paused');
  }

  resume(): Promise<ExternalPluginHostSnapshot> {
    return this.#change('resume', ['paused'], 'active');
  }

  /**
   * There is no way back from inactive but through stop() and start(), since resume() accepts only
   * paused.
   */
  deactivate(): Promise<ExternalPluginHostSnapshot> {
    return this.#change('deactivate', ['active', 'paused'], 'inactive');
  }

  dispatchUiAction(contributionId: string, actionId: string): Promise<ExternalPluginHostSnapshot> {
    return this.#queue.run(async () => {
      this.#require(['active'], 'dispatch-ui-action');
      // Stands outside the guarded call, so an undeclared action rejects without costing the
      // plugin its process.
      assertUiActionDeclared(this.#contributions, contributionId, actionId);
      await this.#invokeGuarded({ operation: 'ui-action', action: { contributionId, actionId } });
      return this.snapshot();
    });
  }

  /** Asks the process to end, and kills it if it does not. */
  stop(): Promise<ExternalPluginHostSnapshot> {
    // Has no state check: it is allowed in every state, and without a process it only resets the
    // host to stopped.
    return this.#queue.run(async () => {
      const process = this.#process;
      if (process) {
        // Must come before the first request. From here on #spawn's listener ignores failures, so
        // the expected exit is not reported as a crash.
        this.#move('stopping');
        try {
          if (this.#hooks.includes('dispose')) await this.#invoke({ operation: 'dispose' });
          await this.#send({ type: 'shutdown' });
          await process.whenExited();
        } catch {
          // The process is killed below.
        }
        // Reached after an orderly exit as well as after a refusal or a timeout, so no path leaves
        // the process behind.
        process.end();
      }
      this.#process = undefined;
      this.#hooks = [];
      return this.#move('stopped');
    });
  }

  /** Kills the process without waiting for the plugin. */
  terminateForSafety(code: ExternalPluginHostCode): Promise<ExternalPluginHostSnapshot> {
    return this.#queue.run(() => {
      this.#process?.end(code);
      this.#process = undefined;
      this.#hooks = [];
      this.#contributions = [];
      // #move clears the error code, so the code is set afterwards and a second snapshot is taken.
      // The one that #move returns would still lack it.
      this.#move('failed');
      this.#errorCode = code;
      return this.snapshot();
    });
  }

  #identity() {
    const { pluginId, current } = this.#given.installed;
    return { schemaVersion: 1, pluginId, pluginVersion: current.version } as const;
  }

  #require(states: readonly ExternalPluginHostState[], operation: string): void {
    if (!states.includes(this.#state)) throw refusal('INVALID_STATE', `插件宿主状态不允许${operation}`);
  }

  #move(state: ExternalPluginHostState): ExternalPluginHostSnapshot {
    this.#state = state;
    this.#errorCode = null;
    return this.snapshot();
  }

  /** Returns the real path of the package, since the process may read nothing else. */
  async #findPackage(): Promise<string> {
    const { installed, hostEntryPath } = this.#given;
    const { entrypoints, packageDirectory } = installed.current;
    // Only the one fixed path for the main module is accepted, and a package without a main entry
    // is refused here too.
    if (entrypoints.main !== mainEntry) throw refusal('NOT_EXECUTABLE', '插件没有可执行main入口');
    const folder = await realpath(packageDirectory);
    if (![hostEntryPath, join(folder, mainEntry)].every(isRealFile)) {
      throw refusal('NOT_EXECUTABLE', '插件宿主入口不是普通文件');
    }
    return folder;
  }

  #loadContributions(): readonly PluginUiContribution[] {
    try {
      return loadDeclarativeUi(this.#given.installed.current);
    } catch (error) {
      throw refusal('UI_INVALID', '声明式UI校验失败', error);
    }
  }

  async #run(packageDirectory: string): Promise<void> {
    const { pluginId, pluginVersion } = this.#identity();
    const started = this.#spawn(packageDirectory);
    // Stored before the first wait, so that a failure during the start finds a process to end, and
    // because #send reads it from here.
    this.#process = started;
    await started.whenSpawned();
    const plugin = { id: pluginId, version: pluginVersion, packageDirectory, mainEntry };
    this.#hooks = initializeResult.parse(await this.#send({ type: 'initialize', plugin })).hooks;
    // Both hooks are called whatever the plugin named in its answer to initialize, unlike dispose,
    // which stop() sends only if it was named.
    await this.#invoke({ operation: 'register' });
    await this.#invoke({ operation: 'activate' });
  }

  #spawn(packageDirectory: string): PluginProcess {
    const {
      hostEntryPath,
      processSpawner,
      capabilityBroker,
      timeoutMs = defaultTimeoutMs,
      clock = systemClock,
    } = this.#given;
    const { pluginId } = this.#identity();
    try {
      return new PluginProcess({
        process: processSpawner.spawn({ hostEntryPath, packageDirectory, pluginId }),
        timeoutMs,
        clock,
        // Being async, this turns an error thrown by scope() into a rejected promise instead of
        // letting it escape into the caller.
        serve: async (method, payload) => dispatchCapabilityRequest(capabilityBroker.scope(pluginId), method, payload),
        onFailure: (code) => {
          if (this.#state !== 'stopping') this.#fail(code);
        },
      });
    } catch (error) {
      throw refusal('SPAWN_FAILED', '插件宿主创建失败', error);
    }
  }

  async #send(request: HostRequest): Promise<unknown> {
    // Held in a local variable because a failure can clear the field during the wait. Without a
    // process nothing is sent, and the check below throws PROCESS_EXITED.
    const process = this.#process;
    this.#requests++;
    // Counting before use makes the first id h-1, as the protocol's pattern does not allow h-0. A
    // first start sends h-1 for initialize, h-2 for register and h-3 for activate.
    const answer = await process?.sendRequest(`h-${this.#requests}`, request);
    // The process may have failed right after its answer.
    if (!process || process !== this.#process) throw refusal('PROCESS_EXITED', '插件宿主不存在');
    return answer;
  }

  #invoke(fields: Omit<ExternalHostInvokeMessage, 'type'>): Promise<unknown> {
    return this.#send({ type: 'invoke', ...fields });
  }

  /** Ends the process when the hook fails. */
  async #invokeGuarded(fields: Omit<ExternalHostInvokeMessage, 'type'>): Promise<void> {
    try {
      await this.#invoke(fields);
    } catch (error) {
      throw this.#giveUp(error);
    }
  }

  #change(
    operation: 'pause' | 'resume' | 'deactivate',
    from: readonly ExternalPluginHostState[],
    to: ExternalPluginHostState,
  ): Promise<ExternalPluginHostSnapshot> {
    return this.#queue.run(async () => {
      this.#require(from, operation);
      await this.#invokeGuarded({ operation });
      return this.#move(to);
    });
  }

  /**
   * Keeps the code of an error that is already of the host's own kind, such as a timeout. Anything
   * else, for instance an unfit answer to initialize, becomes HOOK_FAILED with the original as its
   * cause. The error is returned for the caller to throw, even if #fail had nothing left to do.
   */
  #giveUp(reason: unknown): ExternalPluginHostV1Error {
    const isOurs = reason instanceof ExternalPluginHostV1Error;
    const error = isOurs ? reason : refusal('HOOK_FAILED', '插件宿主操作失败', reason);
    this.#fail(error.code);
    return error;
  }

  /** Only the first failure counts: those after it are its consequences. */
  #fail(errorCode: ExternalPluginHostCode): void {
    // Read first, because #move below overwrites the state that the report has to name.
    const failedFrom = this.#state;
    if (failedFrom === 'failed') return;
    this.#process?.end(errorCode);
    this.#process = undefined;
    this.#move('failed');
    this.#errorCode = errorCode;
    try {
      // Comes last, so a listener that asks for a snapshot already sees failed and the code.
      this.#given.onFailure?.(deepFreeze({ ...this.#identity(), failedFrom, errorCode }));
    } catch {
      // An error of the listener does not concern the plugin.
    }
  }
}

function isRealFile(path: string): boolean {
  // A path without a status and one whose status cannot be read both count as no file, so
  // #findPackage has a single refusal for them.
  try {
    return statusOf(path)?.isFile() ?? false;
  } catch {
    return false;
  }
}
