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
import { attachRemotePlugin } from './host/life.ts';
import { PluginHost, type PluginHostOptions } from './host/pluginHost.ts';

export interface PluginHostNeeds<Agent extends AgentEvent, Discovery, Application extends ApplicationEvent> {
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
  /** Hears of every new host before it runs. */
  onReady?(services: PluginHostServices): void;
}

/** What whoever installs plugins needs of a host. */
export interface PluginHostServices {
  broker: CapabilityBroker;
  /** Leads callers to a plugin that runs in a process of its own, until what comes back is called. */
  attach(pluginId: string): Promise<() => Promise<void>>;
  /** Switches what a plugin is for, also when the plugin itself has died or may ask for nothing any more. */
  setActive(pluginId: string, active: boolean): Promise<void>;
}

/** What a plugin is for could not be made, which has been logged. Its card says that it failed. */
const withoutSubject: PluginRuntime<unknown> = {
  activate() {
    throw new Error('What this plugin leads to is missing');
  },
};

/**
 * Puts a plugin host together that does not run yet. Every plugin gets its runtime, and the rights to reach its own
 * feature, agent or application; the bridges stay the same from one host to the next.
 */
export function createPluginHost<Agent extends AgentEvent, Discovery, Application extends ApplicationEvent>(
  given: PluginHostNeeds<Agent, Discovery, Application>,
  options?: PluginHostOptions,
): PluginHost<CapabilityScope> {
  const { registry, features, agents, applications, tracker, clock, log } = given;
  const manifests = registry.plugins.map(({ manifest }) => manifest);
  const held = Object.fromEntries(Object.entries(features).map(([name, { feature }]) => [name, feature]));
  const agentAdapters = Object.fromEntries(Object.entries(agents).map(([id, { adapter }]) => [id, adapter]));
  const adapters = hostAdapters({ features: held, agents: agentAdapters, clock, log });
  const broker = new CapabilityBroker({
    manifests,
    adapters,
    operationTracker: tracker,
  });
  grantHostTargets(broker, manifests);

  /** By plugin. A plugin in a process of its own switches its feature or agent itself. */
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
    // What only stands for others has nothing to do by itself.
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
