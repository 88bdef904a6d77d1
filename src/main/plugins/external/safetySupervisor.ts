import { type Clock, systemClock } from '../../../shared/clock.ts';
import { Emitter, type Off } from '../../../shared/emitter.ts';
import { deepFreeze } from '../../../shared/json.ts';
import type { Log } from '../../base/log.ts';
import { SerialQueue } from '../../base/serialQueue.ts';
import { dottedNamePattern } from '../base/dottedName.ts';
import type { ExternalPluginHostState } from '../base/localLifecycle.ts';
import { isSemver } from '../base/semver.ts';
import type { PluginStorageManager } from '../base/storage.ts';
import type { Capabilities } from './capabilityCalls.ts';
import {
  type ExternalPluginGiven,
  ExternalPluginHost,
  type ExternalPluginHostFailure,
  type ExternalPluginHostSnapshot,
} from './externalHost.ts';
import {
  defaultSafetyState,
  type ExternalPluginFailureRecord,
  type ExternalPluginSafetyCode,
  ExternalPluginSafetyRepository,
  type ExternalPluginSafetyState,
  ExternalPluginSafetyV1Error,
  failureThreshold,
  failureWindowMs,
  maxPlugins,
  momentOf,
} from './safetyState.ts';

/** What is used of the current plugin host's broker. */
export interface SupervisedBroker {
  scope(pluginId: string): Capabilities;
  revokePlugin(pluginId: string): void;
  restorePluginAfterReview(pluginId: string): void;
}

export interface ExternalPluginDiagnosticEntry {
  readonly pluginId: string;
  readonly pluginVersion: string;
  readonly hostState: ExternalPluginHostState;
  readonly hostErrorCode: string | null;
  readonly circuitState: 'open' | 'closed';
  readonly circuitOpenedAt: string | null;
  readonly recentFailureCount: number;
  readonly lastFailure: ExternalPluginFailureRecord | null;
  readonly permissionsRevoked: boolean;
  readonly permissionsRevokedAt: string | null;
}

export interface ExternalPluginSafetyDiagnostics {
  readonly schemaVersion: 1;
  readonly generatedAt: string;
  readonly storageStatus: 'healthy' | 'corrupt' | 'unavailable';
  readonly policy: { failureWindowMs: number; failureThreshold: number; manualResetRequired: true };
  readonly safeMode: {
    readonly enabled: boolean;
    readonly reason: 'forced' | 'state-corrupt' | 'state-unavailable' | null;
    readonly changedAt: string | null;
  };
  readonly plugins: readonly ExternalPluginDiagnosticEntry[];
}

interface Registered {
  readonly given: ExternalPluginGiven;
  readonly pluginVersion: string;
  host: ExternalPluginHost | null;
}

const maxDiagnosticBytes = 256 * 1024;

const refusal = (code: ExternalPluginSafetyCode, pluginId: string | null, message: string, cause?: unknown) =>
  new ExternalPluginSafetyV1Error(code, pluginId, message, cause);

const isRunning = ({ host }: Registered) => host !== null && !['stopped', 'failed'].includes(host.snapshot().state);

/**
 * Starts and ends the processes of all plugins. It does not start those that keep failing or have lost their
 * permissions.
 */
export class ExternalPluginSafetySupervisor {
  readonly #resolveBroker: () => SupervisedBroker;
  readonly #clock: Pick<Clock, 'after' | 'now'>;
  readonly #repository: ExternalPluginSafetyRepository;
  readonly #registrations = new Map<string, Registered>();
  readonly #operations = new SerialQueue();
  readonly #failures = new SerialQueue();
  readonly #news = new Emitter<{ failure: [ExternalPluginHostFailure] }>();
  readonly #log: Pick<Log, 'logError'>;

  constructor(given: {
    /** For the supervisor alone. */
    storage: Pick<PluginStorageManager, 'scope'>;
    /** Asked each time: the plugin host may have been replaced. */
    resolveBroker: () => SupervisedBroker;
    log: Pick<Log, 'logError'>;
    clock?: Pick<Clock, 'after' | 'now'>;
  }) {
    this.#resolveBroker = given.resolveBroker;
    this.#log = given.log;
    this.#clock = given.clock ?? systemClock;
    this.#repository = new ExternalPluginSafetyRepository(given.storage, this.#clock);
  }

  /** Calls the listener for each plugin that did not start, or whose process has ended by itself. */
  onFailure(listener: (failure: ExternalPluginHostFailure) => void): Off {
    return this.#news.on('failure', listener);
  }

  register(given: ExternalPluginGiven): void {
    const { pluginId } = given.installed;
    assertInstalled(given);
    if (this.#registrations.has(pluginId)) throw refusal('DUPLICATE_PLUGIN', pluginId, 'external plugin重复注册');
    this.#register(given);
  }

  replaceInactiveRegistration(given: ExternalPluginGiven): void {
    assertInstalled(given);
    const old = this.#registrations.get(given.installed.pluginId);
    if (old) assertInactive(old);
    this.#register(given);
  }

  start(pluginId: string): Promise<ExternalPluginHostSnapshot> {
    return this.#operations.run(async () => {
      await this.#failuresStored();
      const registered = this.#registered(pluginId);
      assertMayStart(pluginId, await this.#repository.read());
      if (isRunning(registered)) throw refusal('INVALID_STATE', pluginId, 'external plugin已经启动');
      const host = new ExternalPluginHost({
        ...registered.given,
        capabilityBroker: { scope: (id) => this.#resolveBroker().scope(id) },
        clock: this.#clock,
        onFailure: (failure) => this.#note(failure),
      });
      registered.host = host;
      try {
        return await host.start();
      } catch (error) {
        await this.#failuresStored();
        throw error;
      }
    });
  }

  pause(pluginId: string): Promise<ExternalPluginHostSnapshot> {
    return this.#withHost(pluginId, (host) => host.pause());
  }

  resume(pluginId: string): Promise<ExternalPluginHostSnapshot> {
    return this.#withHost(pluginId, (host) => host.resume());
  }

  deactivate(pluginId: string): Promise<ExternalPluginHostSnapshot> {
    return this.#withHost(pluginId, (host) => host.deactivate());
  }

  dispatchUiAction(pluginId: string, contributionId: string, actionId: string): Promise<ExternalPluginHostSnapshot> {
    return this.#withHost(pluginId, (host) => host.dispatchUiAction(contributionId, actionId));
  }

  stop(pluginId: string): Promise<ExternalPluginHostSnapshot> {
    return this.#withHost(pluginId, async (host, registered) => {
      const stopped = await host.stop();
      registered.host = null;
      return stopped;
    });
  }

  enterSafeMode(): Promise<ExternalPluginSafetyDiagnostics> {
    return this.#thenDiagnose(async () => {
      for (const registered of this.#registrations.values()) {
        if (isRunning(registered)) await registered.host?.terminateForSafety('INVALID_STATE');
      }
      await this.#repository.setSafeMode(true);
    });
  }

  /** Starts no plugin. */
  leaveSafeMode(): Promise<ExternalPluginSafetyDiagnostics> {
    return this.#thenDiagnose(() => this.#repository.setSafeMode(false));
  }

  /**
   * Lets a plugin start again that has failed too often. If the stored failures are damaged, those of all plugins are
   * forgotten.
   */
  resetCircuit(pluginId: string): Promise<ExternalPluginSafetyDiagnostics> {
    return this.#thenDiagnose(async () => {
      await this.#failuresStored();
      const registered = this.#registered(pluginId);
      assertInactive(registered);
      const state = await this.#repository.read().catch((error) => {
        if (error.code !== 'STATE_CORRUPT') throw error;
      });
      const record = state?.plugins[pluginId];
      if (record?.permissionsRevokedAt) {
        throw refusal('PERMISSIONS_REVOKED', pluginId, '权限撤销后必须先重新授权');
      }
      if (!state || record?.circuitOpenedAt) await this.#repository.resetCircuit(pluginId, registered.pluginVersion);
    });
  }

  revokePermissions(pluginId: string): Promise<ExternalPluginSafetyDiagnostics> {
    return this.#thenDiagnose(async () => {
      const { host, pluginVersion } = this.#registered(pluginId);
      this.#resolveBroker().revokePlugin(pluginId);
      await host?.terminateForSafety('CAPABILITY_DENIED');
      await this.#repository.markPermissionsRevoked(pluginId, pluginVersion);
    });
  }

  /** `grant` gives the plugin its rights again: none of them come back by themselves. */
  reauthorizePermissions(
    pluginId: string,
    grant: (broker: SupervisedBroker) => unknown,
  ): Promise<ExternalPluginSafetyDiagnostics> {
    return this.#thenDiagnose(async () => {
      const registered = this.#registered(pluginId);
      assertInactive(registered);
      const { plugins } = await this.#repository.read();
      if (!plugins[pluginId]?.permissionsRevokedAt) {
        throw refusal('INVALID_STATE', pluginId, '插件权限没有处于撤销状态');
      }
      const broker = this.#resolveBroker();
      broker.restorePluginAfterReview(pluginId);
      try {
        await grant(broker);
        await this.#repository.clearPermissionsRevoked(pluginId, registered.pluginVersion);
      } catch (error) {
        broker.revokePlugin(pluginId);
        throw error;
      }
    });
  }

  /** Only ids, versions, states, codes and times, so that it may be shown to anybody. */
  diagnostics(): Promise<ExternalPluginSafetyDiagnostics> {
    return this.#thenDiagnose(() => {});
  }

  exportDiagnostics(write: (bytes: Uint8Array) => unknown): Promise<ExternalPluginSafetyDiagnostics> {
    return this.#operations.run(async () => {
      const diagnostics = await this.#diagnose();
      const bytes = new TextEncoder().encode(`${JSON.stringify(diagnostics)}\n`);
      if (bytes.length > maxDiagnosticBytes) {
        throw refusal('DIAGNOSTIC_TOO_LARGE', null, 'external plugin诊断超过大小上限');
      }
      try {
        await write(bytes);
      } catch (error) {
        throw refusal('DIAGNOSTIC_WRITE_FAILED', null, 'external plugin诊断写入失败', error);
      }
      return diagnostics;
    });
  }

  #register(given: ExternalPluginGiven): void {
    const { pluginId, current } = given.installed;
    if (!this.#registrations.has(pluginId) && this.#registrations.size >= maxPlugins) {
      throw refusal('INVALID_PLUGIN', pluginId, 'external plugin注册数量超过上限');
    }
    this.#registrations.set(pluginId, { given, pluginVersion: current.version, host: null });
  }

  #registered(pluginId: string): Registered {
    const registered = this.#registrations.get(pluginId);
    if (registered) return registered;
    throw refusal('PLUGIN_NOT_REGISTERED', pluginId, 'external plugin未注册');
  }

  #withHost(
    pluginId: string,
    operation: (host: ExternalPluginHost, registered: Registered) => Promise<ExternalPluginHostSnapshot>,
  ): Promise<ExternalPluginHostSnapshot> {
    return this.#operations.run(() => {
      const registered = this.#registered(pluginId);
      if (!registered.host) throw refusal('INVALID_STATE', pluginId, 'external plugin尚未启动');
      return operation(registered.host, registered);
    });
  }

  #thenDiagnose(operation: () => unknown): Promise<ExternalPluginSafetyDiagnostics> {
    return this.#operations.run(async () => {
      await operation();
      return this.#diagnose();
    });
  }

  #note(failure: ExternalPluginHostFailure): void {
    this.#failures
      .run(() => this.#repository.recordFailure(failure))
      .catch((error) => this.#log.logError('plugins.failureNotRemembered', error, { pluginId: failure.pluginId }));
    this.#news.emit('failure', failure);
  }

  #failuresStored(): Promise<void> {
    return this.#failures.run(() => {});
  }

  async #diagnose(): Promise<ExternalPluginSafetyDiagnostics> {
    const generatedAt = momentOf(this.#clock);
    const policy = { failureWindowMs, failureThreshold, manualResetRequired: true } as const;
    const common = { schemaVersion: 1, generatedAt, policy } as const;
    try {
      await this.#failuresStored();
      const state = await this.#repository.read();
      const plugins = this.#describe(state, generatedAt);
      return deepFreeze({ ...common, storageStatus: 'healthy', safeMode: state.safeMode, plugins });
    } catch (error) {
      const code = error instanceof ExternalPluginSafetyV1Error ? error.code : undefined;
      if (code !== 'STATE_CORRUPT' && code !== 'STATE_IO_FAILED') throw error;
      const storageStatus = code === 'STATE_CORRUPT' ? 'corrupt' : 'unavailable';
      const safeMode = { enabled: true, reason: `state-${storageStatus}`, changedAt: null } as const;
      const plugins = this.#describe(defaultSafetyState, generatedAt);
      return deepFreeze({ ...common, storageStatus, safeMode, plugins });
    }
  }

  #describe({ plugins }: ExternalPluginSafetyState, now: string): ExternalPluginDiagnosticEntry[] {
    const since = Date.parse(now) - failureWindowMs;
    const ids = [...new Set([...this.#registrations.keys(), ...Object.keys(plugins)])].sort();
    return ids.map((pluginId) => {
      const registered = this.#registrations.get(pluginId);
      const record = plugins[pluginId];
      const host = registered?.host?.snapshot();
      const { failures = [], circuitOpenedAt = null, permissionsRevokedAt = null } = record ?? {};
      return {
        pluginId,
        pluginVersion: registered?.pluginVersion ?? record!.pluginVersion,
        hostState: host?.state ?? 'stopped',
        hostErrorCode: host?.errorCode ?? null,
        circuitState: circuitOpenedAt === null ? 'closed' : 'open',
        circuitOpenedAt,
        recentFailureCount: failures.filter(({ occurredAt }) => Date.parse(occurredAt) >= since).length,
        lastFailure: failures.at(-1) ?? null,
        permissionsRevoked: permissionsRevokedAt !== null,
        permissionsRevokedAt,
      };
    });
  }
}

function assertInstalled({ installed: { pluginId, current } }: ExternalPluginGiven): void {
  if (!dottedNamePattern.test(pluginId) || !isSemver(current.version)) {
    throw refusal('INVALID_PLUGIN', null, 'external plugin身份无效');
  }
  const { manifest } = current;
  if (current.pluginId !== pluginId || manifest.id !== pluginId || manifest.version !== current.version) {
    throw refusal('INVALID_PLUGIN', pluginId, 'external plugin安装身份不一致');
  }
}

function assertInactive(registered: Registered): void {
  if (!isRunning(registered)) return;
  const { pluginId } = registered.given.installed;
  throw refusal('INVALID_STATE', pluginId, 'external plugin运行中不能执行恢复操作');
}

function assertMayStart(pluginId: string, { safeMode, plugins }: ExternalPluginSafetyState): void {
  const record = plugins[pluginId];
  if (safeMode.enabled) throw refusal('SAFE_MODE', pluginId, '安全模式禁止外部插件启动');
  if (record?.permissionsRevokedAt) throw refusal('PERMISSIONS_REVOKED', pluginId, 'external plugin权限已撤销');
  if (record?.circuitOpenedAt) throw refusal('CIRCUIT_OPEN', pluginId, 'external plugin已自动熔断');
}
