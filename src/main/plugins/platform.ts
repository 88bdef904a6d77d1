import { join } from 'node:path';
import type { ApplicationRuntimeId } from '../../shared/applicationRuntime.ts';
import type { Clock } from '../../shared/clock.ts';
import type { AgentRuntimeId } from '../../shared/values.ts';
import type { Disk } from '../base/disk.ts';
import type { Log } from '../base/log.ts';
import { type PluginFeatureName, pluginFeatures, pluginOf } from '../ports/families.ts';
import { isPluginHostRuntime, remoteOptionalPluginIds } from './base/builtinManifests.ts';
import type { PluginManifest } from './base/manifest.ts';
import type { PluginOperationTracker } from './base/operationTracker.ts';
import type { ResolvedPluginRegistry } from './base/registry.ts';
import type { PluginRuntime } from './base/runtime.ts';
import { PluginStorageManager } from './base/storage.ts';
import { type AgentBridge, type AgentEvent, ReviewedAgentPluginRuntime } from './bridges/agents.ts';
import {
  type ApplicationEvent,
  type ApplicationLinker,
  type ApplicationPluginBridge,
  ReviewedApplicationCapability,
  ReviewedApplicationPluginRuntime,
} from './bridges/applications.ts';
import { type CharacterResourcesBridge, CharacterResourcesRuntime } from './bridges/characterResources.ts';
import type { FeatureBridges } from './bridges/featureBridge.ts';
import { ReviewedFeaturePluginRuntime } from './bridges/featureRuntime.ts';
import { CapabilityBroker, type CapabilityScope } from './capabilities/capabilityBroker.ts';
import { hostAdapters } from './capabilities/hostAdapters.ts';
import { grantHostTargets } from './capabilities/hostTargets.ts';
import { PluginEventBus } from './host/eventBus.ts';
import { PluginHost, type PluginHostOptions } from './host/pluginHost.ts';
import { attachRemotePlugin } from './host/runtimeInstance.ts';

export interface PluginPlatformGiven<Agent extends AgentEvent, Discovery, Application extends ApplicationEvent> {
  registry: ResolvedPluginRegistry;
  userDataDirectory: string;
  characters: CharacterResourcesBridge;
  features: FeatureBridges;
  agents: { readonly [Id in AgentRuntimeId]?: { adapter: object; bridge: AgentBridge<Agent> } };
  applications: {
    readonly [Id in ApplicationRuntimeId]?: {
      adapter: ApplicationLinker<Discovery>;
      bridge: ApplicationPluginBridge<Discovery, Application>;
    };
  };
  tracker: PluginOperationTracker;
  clock: Clock;
  log: Log;
  disk?: Disk;
  /** Called with the services of each new host, before it runs. */
  onReady?(services: PluginHostServices): void;
}

/** What fetched plugins need of the current plugin host. */
export interface PluginHostServices {
  broker: CapabilityBroker;
  /** Connects callers with a plugin that runs in a process of its own. The returned function disconnects them. */
  attach(pluginId: string): Promise<() => Promise<void>>;
  /** Switches the feature or agent behind a plugin directly, for when the plugin has crashed or lost its rights. */
  setActive(pluginId: string, active: boolean): Promise<void>;
}

/**
 * For a plugin whose feature, agent or application could not be made, which has been logged. The plugin center shows it
 * as failed.
 */
const withoutSubject: PluginRuntime<unknown> = {
  activate() {
    throw new Error('What this plugin leads to is missing');
  },
};

/**
 * Makes a plugin host that does not run yet. Every plugin gets its runtime, and the rights to reach its own feature,
 * agent or application. The bridges stay the same from one host to the next.
 */
export function createPluginHost<Agent extends AgentEvent, Discovery, Application extends ApplicationEvent>(
  given: PluginPlatformGiven<Agent, Discovery, Application>,
  options?: PluginHostOptions,
): PluginHost<CapabilityScope> {
  const { registry, features, agents, applications, tracker, clock, log } = given;
  const manifests = registry.plugins.map(({ manifest }) => manifest);
  const ownFeatures = Object.fromEntries(Object.entries(features).map(([name, { feature }]) => [name, feature]));
  const agentAdapters = Object.fromEntries(Object.entries(agents).map(([id, { adapter }]) => [id, adapter]));
  const adapters = hostAdapters({ features: ownFeatures, agents: agentAdapters, clock, log });
  const broker = new CapabilityBroker({
    manifests,
    adapters,
    operationTracker: tracker,
  });
  grantHostTargets(broker, manifests);

  /**
   * By plugin id. `isRemote`: the plugin runs in a process of its own, and switches its feature or agent from there.
   */
  const runtimes: Record<string, (isRemote?: boolean) => PluginRuntime<CapabilityScope>> = {
    'resource.characters': () => new CharacterResourcesRuntime(given.characters),
  };
  const addFeature = <Name extends PluginFeatureName>(name: Name) => {
    const { id } = pluginOf(name);
    const bridge: FeatureBridges[Name] = features[name];
    if (!bridge) return;
    const grantFile = broker.grantFile.bind(broker, id);
    runtimes[id] = (isRemote) =>
      new ReviewedFeaturePluginRuntime({ name, bridge, grantFile, log, managesFeature: !isRemote });
  };
  for (const name of pluginFeatures) addFeature(name);
  for (const { bridge } of Object.values(agents)) {
    runtimes[bridge.pluginId] = (isRemote) => new ReviewedAgentPluginRuntime(bridge.pluginId, bridge, !isRemote);
  }
  for (const { adapter, bridge } of Object.values(applications)) {
    const { pluginId } = bridge;
    const capability = new ReviewedApplicationCapability(pluginId, adapter, tracker);
    runtimes[pluginId] = () => new ReviewedApplicationPluginRuntime(pluginId, bridge, capability);
  }

  const runtimeFactory = ({ id }: PluginManifest, isRemote?: boolean): PluginRuntime<CapabilityScope> =>
    // A plugin that only groups others has nothing to do.
    runtimes[id]?.(isRemote) ?? (isPluginHostRuntime(id) ? withoutSubject : {});
  const services = {
    eventBus: new PluginEventBus({
      pluginIds: manifests.map(({ id }) => id),
      clock,
      onDeliveryError: (pluginId, type, error) => log.logError('plugins.eventFailed', error, { pluginId, type }),
    }),
    storageManager: new PluginStorageManager({
      ...given,
      rootDirectory: join(given.userDataDirectory, 'plugins/data'),
    }),
    capabilityBroker: broker,
  };
  given.onReady?.({
    broker,
    attach: async (pluginId) => {
      const remote = { ...services, runtimeFactory: (manifest: PluginManifest) => runtimeFactory(manifest, true) };
      return attachRemotePlugin(remote, remoteManifest(manifests, pluginId));
    },
    setActive: (pluginId, active) => adapters.setActive(pluginId, active),
  });
  return new PluginHost({
    ...services,
    registry,
    runtimeFactory: (manifest) => runtimeFactory(manifest),
    log,
    clock,
    options,
  });
}

function remoteManifest(manifests: readonly PluginManifest[], pluginId: string): PluginManifest {
  const isApplication = pluginId.startsWith('application.');
  if (!remoteOptionalPluginIds.includes(pluginId)) throw new Error('功能或 Agent 插件不在经过审核的 G8.5 远程清单内');
  const manifest = manifests.find(({ id }) => id === pluginId);
  if (manifest && !manifest.bundled) return manifest;
  throw new Error(`只有真正迁移的${isApplication ? '官方应用联动' : '一方功能或 Agent '}插件可以连接远程桥接`);
}
