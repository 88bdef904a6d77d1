import type { DshBridgeStatus, DshPetActionRequest } from '../../../shared/dshBridge.ts';
import type { Off } from '../../../shared/emitter.ts';
import { type AgentPort, familyOf } from '../../ports/families.ts';
import type { Method, Operation } from '../../ports/row.ts';
import type { PluginOperationTracker } from '../base/operationTracker.ts';
import type { PluginRuntimeContext } from '../base/runtime.ts';
import { AnsweringRuntime } from './answeringRuntime.ts';
import { LinkBridge, type LinkEvent, type LinkProvider, publishEvent } from './linkBridge.ts';
import { PluginUnavailableError } from './providerSlot.ts';

/** The plugins of the coding agents: what the agent is called in its events, and the error of one that is off. */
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

/** What DeepSeek Harness says over its own line, which only its plugin hears. */
export interface DshConsumers {
  onBridgeLost(): unknown;
  onPetAction(request: DshPetActionRequest): unknown;
  onBridgeProof(status: DshBridgeStatus): unknown;
}

interface AgentProvider<Event> extends LinkProvider<Event> {
  dsh: DshConsumers;
}

/** One coding agent, as its manager reaches it through the agent's plugin. */
export class AgentBridge<Event extends AgentEvent = AgentEvent> extends LinkBridge<Event, AgentProvider<Event>> {
  declare readonly pluginId: AgentPluginId;
  /** The agent as its manager reaches it. */
  readonly adapter: AgentPort & { shutdown(): Promise<void> };
  #dshConsumers: DshConsumers | null = null;

  constructor(pluginId: AgentPluginId, tracker: Pick<PluginOperationTracker, 'whenFree'>) {
    super(pluginId, tracker);
    const rows = Object.entries<Operation>(familyOf('agentRuntime').operations);
    const port = Object.fromEntries(rows.map(([name, row]) => [name, this.#asks(row)])) as AgentPort;
    // Only DeepSeek Harness has a line that would stay open.
    const shutdown = async () => {
      if (pluginId === 'agent.dsh' && this.provider) await port.pause();
    };
    this.adapter = { ...port, shutdown };
  }

  setPluginLifecycleConsumer(consumer: ((isActive: boolean) => void) | null): void {
    this.setPresenceConsumer(consumer);
  }

  /** Who hears what DeepSeek Harness says. */
  setBridgeConsumers(consumers: DshConsumers | null): void {
    this.#dshConsumers = consumers;
  }

  get bridgeConsumers(): DshConsumers | null {
    return this.#dshConsumers;
  }

  /** What the adapter of DeepSeek Harness calls. It doesn't wait, and a failure is nothing to it. */
  get dshCallbacks(): { [Name in keyof DshConsumers]: (...told: Parameters<DshConsumers[Name]>) => void } {
    const lead = async (tell: (dsh: DshConsumers) => unknown) => {
      try {
        if (this.provider) await tell(this.provider.dsh);
      } catch {
        // Its plugin has gone.
      }
    };
    return {
      onBridgeLost: () => void lead((dsh) => dsh.onBridgeLost()),
      onPetAction: (request) => void lead((dsh) => dsh.onPetAction(request)),
      onBridgeProof: (status) => void lead((dsh) => dsh.onBridgeProof(status)),
    };
  }

  /** An operation of the agent as a request of its plugin. */
  #asks(row: Operation): Method {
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

/** The plugin of a coding agent. */
export class ReviewedAgentPluginRuntime<Event extends AgentEvent> extends AnsweringRuntime<AgentCapabilities> {
  readonly #pluginId: AgentPluginId;
  readonly #bridge: AgentBridge<Event>;
  readonly #managesAgent: boolean;

  /** `managesAgent` is off when the plugin's own process tells the agent to pause. */
  constructor(pluginId: AgentPluginId, bridge: AgentBridge<Event>, managesAgent = true) {
    if (bridge.pluginId !== pluginId) throw new Error('受审 Agent 插件 ID 与桥接类型不匹配');
    super();
    this.#pluginId = pluginId;
    this.#bridge = bridge;
    this.#managesAgent = managesAgent;
  }

  /** The manager hears of it and brings back the agents that the user has switched on. */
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
