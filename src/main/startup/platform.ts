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
 * Who stands between the features and everybody who asks them. Made once for a
 * run: nobody else needs to know whether the features are plugins.
 */
export interface Platform {
  /** What everybody reaches. */
  readonly answering: AnsweringFeatures;
  /** Takes in a feature that is connected with the rest. */
  connect<Name extends FeatureName>(name: Name, feature: Feature<Name>): unknown;
  /** How the manager of the agents reaches them, and what DeepSeek Harness says by itself. */
  agents(adapters: AgentAdapters): {
    adapters: AgentAdapters;
    routers?: AgentRouters;
    dshCallbacks?: DshBridgeConsumers;
  };
  /** How the manager of the applications reaches them. */
  applications(
    adapters: ApplicationRuntimeManagerGiven['adapters'],
  ): Pick<ApplicationRuntimeManagerGiven, 'adapters' | 'eventRouters'>;
  /** Everything is connected: what the user wants is switched on. When this fails, nothing is. */
  start(): Promise<void>;
  /**
   * Brings back the fetched plugins, once, as soon as the pet is drawn: each of them needs a process. Afterwards every
   * feature, agent and application that is on can be reached. Never fails.
   */
  complete(): Promise<void>;
  /** Other programs may be started now, to see which applications a new user has linked already. */
  settleApplications(): Promise<void>;
  /** After the last feature. */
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

/** The plugin center has nothing to show. */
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
