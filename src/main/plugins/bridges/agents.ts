import type { DshBridgeStatus, DshPetActionRequest } from '../../../shared/dshBridge.ts';
import type { Off } from '../../../shared/emitter.ts';
import { type AgentPort, familyOf } from '../../ports/families.ts';
import type { Method, Operation } from '../../ports/row.ts';
import type { PluginOperationTracker } from '../base/operationTracker.ts';
import type { PluginRuntimeContext } from '../base/runtime.ts';
import { AnsweringRuntime } from './answeringRuntime.ts';
import { LinkBridge, type LinkEvent, type LinkProvider, publishEvent } from './linkBridge.ts';
import { PluginUnavailableError } from './providerSlot.ts';

/** By plugin id: the agent's id in its events, and the name of the error that callers get while the plugin is off. */
const agentPlugins = {
  'agent.codex': ['codex', 'AgentCodexPluginUnavailableError'],
  'agent.dsh': ['dsh', 'AgentDshPluginUnavailableError'],
  'agent.qwenwork': ['qwenwork', 'AgentQwenWorkPluginUnavailableError'],
  'agent.workbuddy': ['workbuddy', 'AgentWorkBuddyPluginUnavailableError'],
} as const;
export type AgentPluginId = keyof typeof agentPlugins;

export interface AgentEvent extends LinkEvent {
  source: { runtime: string };
}

/** Handlers for what DeepSeek Harness reports over its own connection. It passes through the agent's plugin. */
export interface DshConsumers {
  onBridgeLost(): unknown;
  onPetAction(request: DshPetActionRequest): unknown;
  onBridgeProof(status: DshBridgeStatus): unknown;
}

interface AgentProvider<Event> extends LinkProvider<Event> {
  dsh: DshConsumers;
}

/** Connects `AgentRuntimeManager` with one coding agent, through the agent's plugin. */
export class AgentBridge<Event extends AgentEvent = AgentEvent> extends LinkBridge<Event, AgentProvider<Event>> {
  declare readonly pluginId: AgentPluginId;
  /** The agent's operations, as requests of its plugin. */
  readonly adapter: AgentPort & { shutdown(): Promise<void> };
  #dshConsumers: DshConsumers | null = null;

  constructor(pluginId: AgentPluginId, tracker: Pick<PluginOperationTracker, 'whenFree'>) {
    super(pluginId, tracker);
    const rows = Object.entries<Operation>(familyOf('agentRuntime').operations);
    const port = Object.fromEntries(rows.map(([name, row]) => [name, this.#requestFor(row)])) as AgentPort;
    // Only DeepSeek Harness has a connection that would stay open.
    const shutdown = async () => {
      if (pluginId === 'agent.dsh' && this.provider) await port.pause();
    };
    this.adapter = { ...port, shutdown };
  }

  setPluginLifecycleConsumer(consumer: ((isActive: boolean) => void) | null): void {
    this.setPresenceConsumer(consumer);
  }

  setBridgeConsumers(consumers: DshConsumers | null): void {
    this.#dshConsumers = consumers;
  }

  get bridgeConsumers(): DshConsumers | null {
    return this.#dshConsumers;
  }

  /** For the adapter of DeepSeek Harness, which neither waits for these calls nor hears of their errors. */
  get dshCallbacks(): { [Name in keyof DshConsumers]: (...told: Parameters<DshConsumers[Name]>) => void } {
    const lead = async (tell: (dsh: DshConsumers) => unknown) => {
      try {
        if (this.provider) await tell(this.provider.dsh);
      } catch {
        // The plugin was switched off meanwhile.
      }
    };
    return {
      onBridgeLost: () => void lead((dsh) => dsh.onBridgeLost()),
      onPetAction: (request) => void lead((dsh) => dsh.onPetAction(request)),
      onBridgeProof: (status) => void lead((dsh) => dsh.onBridgeProof(status)),
    };
  }

  /** Turns an operation of the agent into a request of its plugin. */
  #requestFor(row: Operation): Method {
    return async (resourceId?: string) => {
      if (this.provider) {
        const answer = await this.provider.invoke(row.asks!, resourceId);
        return row.answers ? answer : undefined;
      }
      if ('missing' in row) return row.missing;
      throw new PluginUnavailableError(agentPlugins[this.pluginId][1], this.pluginId);
    };
  }
}

interface AgentCapabilities {
  invokeAgentRuntime(request: { target: string; operation: string; resourceId?: string }): Promise<unknown>;
}
type Context = PluginRuntimeContext<AgentCapabilities>;

/** Runtime of a coding agent's plugin. */
export class ReviewedAgentPluginRuntime<Event extends AgentEvent> extends AnsweringRuntime<AgentCapabilities> {
  readonly #pluginId: AgentPluginId;
  readonly #bridge: AgentBridge<Event>;
  readonly #managesAgent: boolean;

  /** `managesAgent` is false for a plugin in a process of its own, which pauses the agent itself. */
  constructor(pluginId: AgentPluginId, bridge: AgentBridge<Event>, managesAgent = true) {
    if (bridge.pluginId !== pluginId) throw new Error('受审 Agent 插件 ID 与桥接类型不匹配');
    super();
    this.#pluginId = pluginId;
    this.#bridge = bridge;
    this.#managesAgent = managesAgent;
  }

  /** `AgentRuntimeManager` hears of it from the bridge, and connects the agent again if the user has switched it on. */
  protected attach(context: Context): Off {
    const { manifest, events } = context;
    const id = this.#pluginId;
    const [runtime] = agentPlugins[id];
    if (manifest.id !== id) throw new Error('受审 Agent 插件身份与运行时不一致');
    if (!manifest.permissions.includes('local-bridge')) throw new Error(`${id} 缺少 local-bridge 权限`);
    return this.#bridge.attach({
      invoke: (operation, resourceId) => this.#invoke(context, operation, resourceId),
      routeEvent: async (event) =>
        event.source.runtime === runtime && publishEvent(context, 'agent.lifecycle.observed', event, this.#bridge),
      dsh: {
        onBridgeLost: async () => {
          await events.publish({ type: 'agent.dsh.bridge-lost', payload: { runtime } });
          await this.#bridge.bridgeConsumers?.onBridgeLost();
        },
        onPetAction: async (request) => {
          const { requestId, action, requestedAt } = request;
          const payload = { runtime, requestId, action, requestedAt };
          const type = 'agent.pet-action.requested';
          const { deduplicated } = await events.publish({ type, idempotencyKey: requestId, payload });
          if (!deduplicated) await this.#bridge.bridgeConsumers?.onPetAction(request);
        },
        onBridgeProof: async (status) => {
          const { installationId, instanceId, pluginVersion, protocolVersion, capabilityDigest, webPet } = status;
          const who = { schemaVersion: 1, observer: true, installationId, instanceId };
          const payload = { ...who, pluginVersion, protocolVersion, capabilityDigest, webPet };
          await events.publish({ type: 'agent.dsh.bridge-proof', payload });
          await this.#bridge.bridgeConsumers?.onBridgeProof(status);
        },
      },
    });
  }

  override async deactivate(context: Context): Promise<void> {
    try {
      if (this.#managesAgent) await this.#invoke(context, 'pause');
    } finally {
      this.detach();
    }
  }

  #invoke({ capabilities }: Context, operation: string, resourceId?: string): Promise<unknown> {
    const request = { target: this.#pluginId, operation };
    return capabilities.invokeAgentRuntime(resourceId === undefined ? request : { ...request, resourceId });
  }
}
