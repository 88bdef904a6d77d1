/*
 * Carries requests from the host to an application's adapter, and events back, by way of the
 * application's plugin. A request enters at the bridge, goes to the provider that the runtime
 * attached, passes the capability's checks of manifest and permissions, and ends at the adapter.
 * Bridge and adapter share one interface, so a caller can hold either. An event goes through the
 * same provider to the plugin event bus and comes back to the bridge's consumer. Until the runtime
 * is activated the bridge has no provider.
 */
import type { ApplicationRuntimeId } from '../../../shared/applicationRuntime.ts';
import type { Off } from '../../../shared/emitter.ts';
import type { PluginPermission } from '../../../shared/plugins.ts';
import type { PluginManifest } from '../base/manifest.ts';
import type { PluginOperationTracker } from '../base/operationTracker.ts';
import type { PluginRuntimeContext } from '../base/runtime.ts';
import { AnsweringRuntime } from './answeringRuntime.ts';
import { LinkBridge, type LinkEvent, publishEvent } from './linkBridge.ts';
import { PluginUnavailableError } from './providerSlot.ts';

export type ApplicationPluginId = `application.${ApplicationRuntimeId}`;

export interface ApplicationEvent extends LinkEvent {
  source: { application: string };
}

/**
 * Both the type below and the check at run time derive from this list, so a new operation is added
 * here.
 */
const operations = ['install', 'update', 'probe', 'self-test', 'uninstall', 'open'] as const;
type ApplicationOperation = (typeof operations)[number];
/**
 * These need `host-config.write` on top of the two permissions that every operation needs.
 */
const changesApplication: readonly ApplicationOperation[] = ['install', 'update', 'uninstall'];

/** The adapter of one application, or its bridge. */
export interface ApplicationLinker<Discovery> {
  readonly runtimeId: ApplicationRuntimeId;
  /** Version of the package that it installs in the application. */
  readonly expectedExtensionVersion: string;
  invoke(operation: ApplicationOperation): Promise<Discovery | null>;
}

/** Connects `ApplicationRuntimeManager` with one application, through the application's plugin. */
export class ApplicationPluginBridge<Discovery, Event extends ApplicationEvent>
  extends LinkBridge<Event>
  implements ApplicationLinker<Discovery>
{
  /**
   * Only narrows the type of the inherited field. A plain redeclaration could, with native class
   * fields, reset to undefined what `super` has just set.
   */
  declare readonly pluginId: ApplicationPluginId;
  readonly runtimeId: ApplicationRuntimeId;
  readonly expectedExtensionVersion: string;

  constructor(
    { runtimeId, expectedExtensionVersion }: ApplicationLinker<Discovery>,
    tracker: Pick<PluginOperationTracker, 'whenFree'>,
  ) {
    super(`application.${runtimeId}`, tracker);
    this.runtimeId = runtimeId;
    this.expectedExtensionVersion = expectedExtensionVersion;
  }

  /**
   * The consumer hears the present state at once. A later `true` waits until the tracker no longer
   * blocks the plugin. `null` ends the notices.
   */
  setIngressConsumer(consumer: ((isActive: boolean) => void) | null): void {
    this.setPresenceConsumer(consumer);
  }

  /** While the plugin is off, "probe" finds nothing and all else throws. */
  async invoke(operation: ApplicationOperation): Promise<Discovery | null> {
    if (this.provider) return (await this.provider.invoke(operation)) as Discovery | null;
    if (operation === 'probe') return null;
    throw new PluginUnavailableError('ReviewedApplicationPluginUnavailableErrorV1', this.pluginId);
  }
}

/** Calls the adapter of one application for its plugin, as far as the plugin's manifest permits. */
export class ReviewedApplicationCapability<Discovery> {
  readonly #pluginId: ApplicationPluginId;
  readonly #adapter: ApplicationLinker<Discovery>;
  readonly #tracker: Pick<PluginOperationTracker, 'run'>;

  constructor(
    pluginId: ApplicationPluginId,
    adapter: ApplicationLinker<Discovery>,
    tracker: Pick<PluginOperationTracker, 'run'>,
  ) {
    // Keeps a plugin from driving another application's adapter: `application.obsidian` goes only
    // with the runtime id `obsidian`.
    if (pluginId !== `application.${adapter.runtimeId}`) throw new Error(`${pluginId} 与宿主适配器身份不匹配`);
    this.#pluginId = pluginId;
    this.#adapter = adapter;
    this.#tracker = tracker;
  }

  /**
   * Checks identity, then the operation's name, then permissions, and calls the adapter only when
   * all three pass. A failure rejects the promise.
   */
  async invoke(manifest: Pick<PluginManifest, 'id' | 'permissions'>, operation: string): Promise<Discovery | null> {
    if (manifest.id !== this.#pluginId) throw new Error('应用联动目标未获得授权');
    if (!isOperation(operation)) throw new Error('应用联动操作无效');
    const needed: PluginPermission[] = ['local-bridge', 'process.launch'];
    if (changesApplication.includes(operation)) needed.push('host-config.write');
    // Finds the first gap only. For "uninstall" with `local-bridge` and `process.launch`, it is
    // `host-config.write`.
    const missing = needed.find((permission) => !manifest.permissions.includes(permission));
    if (missing) throw new Error(`${this.#pluginId} 缺少 ${missing} 权限`);
    // Kept as a function, so that a tracked call starts inside the tracker's `run` and not before
    // it.
    const act = () => this.#adapter.invoke(operation);
    // A probe changes nothing, so the plugin can be switched off meanwhile.
    return operation === 'probe' ? act() : this.#tracker.run(this.#pluginId, act);
  }
}

const isOperation = (name: string): name is ApplicationOperation => operations.some((operation) => operation === name);

/** Runtime of an application's plugin. */
export class ReviewedApplicationPluginRuntime<
  Discovery,
  Event extends ApplicationEvent,
> extends AnsweringRuntime<unknown> {
  readonly #pluginId: ApplicationPluginId;
  readonly #bridge: ApplicationPluginBridge<Discovery, Event>;
  readonly #capability: ReviewedApplicationCapability<Discovery>;

  constructor(
    pluginId: ApplicationPluginId,
    bridge: ApplicationPluginBridge<Discovery, Event>,
    capability: ReviewedApplicationCapability<Discovery>,
  ) {
    if (bridge.pluginId !== pluginId) throw new Error(`${pluginId} 与宿主桥接身份不匹配`);
    super();
    this.#pluginId = pluginId;
    this.#bridge = bridge;
    this.#capability = capability;
  }

  /**
   * A throw in these checks comes before the bridge is touched, so an earlier attachment stays in
   * place.
   */
  protected attach(context: PluginRuntimeContext<unknown>): Off {
    const { manifest } = context;
    if (manifest.id !== this.#pluginId) throw new Error('应用联动运行时身份不匹配');
    if (!manifest.permissions.includes('local-bridge')) throw new Error(`${this.#pluginId} 缺少 local-bridge 权限`);
    return this.#bridge.attach({
      invoke: (operation) => this.#capability.invoke(manifest, operation),
      // An event from another application resolves to false and is never published. So does a
      // repeated one, which `publishEvent` drops.
      routeEvent: async (event) =>
        event.source.application === this.#bridge.runtimeId &&
        publishEvent(context, 'application.lifecycle.observed', event, this.#bridge),
    });
  }
}
