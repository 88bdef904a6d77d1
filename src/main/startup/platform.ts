import type { PluginActionResult, PluginCenterOverview } from '../../shared/plugins.ts';
import type { AgentRuntimeId } from '../../shared/values.ts';
import type { AgentRuntimeAdapter, DshBridgeConsumers } from '../agentRuntime/adapter.ts';
import type { AgentRuntimeManagerGiven } from '../agentRuntime/manager.ts';
import type { ApplicationRuntimeManagerGiven } from '../applicationRuntime/manager.ts';
import type { AnsweringFeatures, Feature } from '../ports/handles.ts';
import type { FeatureName, Port } from '../ports/table.ts';

export type AgentAdapters = Record<AgentRuntimeId, AgentRuntimeAdapter>;
type AgentRouters = AgentRuntimeManagerGiven['routers'];

/**
 * What stands between the features and their callers: their plugins, or nothing. Chosen once for a run, so that nobody
 * else needs to know which.
 */
export interface Platform {
  /** What calls of a feature reach: its plugin's bridge, or the feature itself. */
  readonly answering: AnsweringFeatures;
  /** Makes a feature reachable in `answering`. */
  connect<Name extends FeatureName>(name: Name, feature: Feature<Name>): unknown;
  /** What `AgentRuntimeManager` gets in place of the adapters, and the callbacks for messages of DeepSeek Harness. */
  agents(adapters: AgentAdapters): {
    adapters: AgentAdapters;
    routers?: AgentRouters;
    dshCallbacks?: DshBridgeConsumers;
  };
  /** What `ApplicationRuntimeManager` gets in place of the adapters. */
  applications(
    adapters: ApplicationRuntimeManagerGiven['adapters'],
  ): Pick<ApplicationRuntimeManagerGiven, 'adapters' | 'eventRouters'>;
  /** Switches on what the user wants, after all features are connected. When it throws, nothing is on. */
  start(): Promise<void>;
  /**
   * Starts the fetched plugins, once, as soon as the pet is drawn: each of them needs a process. Afterwards every
   * feature, agent and application that is on can be reached. Never rejects.
   */
  complete(): Promise<void>;
  /** For a new user: finds out which applications are linked already. This may start other programs. */
  settleApplications(): Promise<void>;
  /** Comes after the end of the last feature. */
  end(): Promise<void>;
}

const overview: PluginCenterOverview = {
  schemaVersion: 2,
  enabled: false,
  safeMode: false,
  safeModeReason: null,
  items: [],
};

const refuse = async (): Promise<PluginActionResult> => ({ ok: false, overview, errorCode: 'REGISTRY_DISABLED' });

/** A plugin center without plugins. */
const plugins: Port<'plugins'> = {
  overview: () => overview,
  subscribe: () => () => {},
  retryHost: refuse,
  setPluginEnabled: refuse,
  refreshPluginCatalog: refuse,
  installPlugin: refuse,
  updatePlugin: refuse,
  rollbackPlugin: refuse,
  uninstallPlugin: refuse,
};

/** A run without plugins: every feature is on and answers by itself. */
export function withoutPlugins(answering: AnsweringFeatures = {}): Platform {
  answering.plugins = { answers: plugins };
  return {
    answering,
    connect(name, feature) {
      Object.assign(answering, { [name]: feature });
      return feature.setActive(true);
    },
    agents: (adapters) => ({ adapters }),
    applications: (adapters) => ({ adapters }),
    async start() {},
    async complete() {},
    async settleApplications() {},
    async end() {},
  };
}
