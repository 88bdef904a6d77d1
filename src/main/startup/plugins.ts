import { join } from 'node:path';
import { type ApplicationRuntimeId, applicationRuntimeIds } from '../../shared/applicationRuntime.ts';
import { systemClock } from '../../shared/clock.ts';
import type { PluginLifecycleState } from '../../shared/plugins.ts';
import { type AgentRuntimeId, agentRuntimeIds } from '../../shared/values.ts';
import type { Desktop } from '../../shell/desktop.ts';
import type { AgentRuntimeEvent } from '../agentRuntime/events.ts';
import type { ApplicationDiscovery, ApplicationRuntimeAdapter } from '../applicationRuntime/adapter.ts';
import type { ApplicationRuntimeEvent } from '../applicationRuntime/events.ts';
import { findUninstalledApplicationPlugins } from '../applicationRuntime/uninstalledPlugins.ts';
import type { Log } from '../base/log.ts';
import { remoteOptionalPluginIds } from '../plugins/base/builtinManifests.ts';
import { PluginOperationTracker } from '../plugins/base/operationTracker.ts';
import { createBuiltinPluginRegistry, type ResolvedPluginRegistry } from '../plugins/base/registry.ts';
import { PluginStorageManager } from '../plugins/base/storage.ts';
import { AgentBridge } from '../plugins/bridges/agents.ts';
import { ApplicationPluginBridge } from '../plugins/bridges/applications.ts';
import { CharacterResourcesBridge } from '../plugins/bridges/characterResources.ts';
import { FeatureBridge } from '../plugins/bridges/featureBridge.ts';
import { PluginRegistryService } from '../plugins/center/registryService.ts';
import { createPluginHost, type PluginHostServices, type PluginPlatformGiven } from '../plugins/platform.ts';
import { type PluginFeatureName, pluginFeatures } from '../ports/families.ts';
import type { AnsweringFeatures, Feature } from '../ports/handles.ts';
import type { FeatureResources } from './featureResources.ts';
import { type AgentAdapters, type Platform, withoutPlugins } from './platform.ts';
import type { Run } from './run.ts';

/** Only the type: the module is imported in builds with signing keys. */
export type FetchingPlugins = typeof import('./fetchedPlugins.ts');

interface PluginsGiven {
  desktop: Pick<Desktop, 'app' | 'utilityProcess'>;
  run: Pick<Run, 'environment'>;
  log: Log;
  hasPriorLaunch: boolean;
  petIsDrawn(): Promise<void>;
  resources: FeatureResources;
  fetching: FetchingPlugins | undefined;
}

/**
 * Every feature is a plugin, unless plugins are switched off or their registry fails. Then features are called
 * directly, with the resources of the application.
 */
export function choosePlatform(given: PluginsGiven): { platform: Platform; resources: FeatureResources } {
  const { desktop, run, log, resources, fetching } = given;
  try {
    const registry = createBuiltinPluginRegistry(desktop.app.getVersion(), process.platform, run.environment, {
      remotePluginIds: fetching ? remoteOptionalPluginIds : [],
    });
    log.logInfo('plugins.registryInitialized', {
      apiVersion: registry.apiVersion,
      enabled: registry.enabled,
      registeredCount: registry.orderedPluginIds.length,
      incompatibleCount: registry.plugins.filter(({ state }) => state === 'incompatible').length,
    });
    if (registry.enabled) return { platform: withPlugins(given, registry), resources };
  } catch (error) {
    log.logError('plugins.registryFailed', error);
  }
  return { platform: withoutPlugins(), resources: resources.withoutPlugins() };
}

type PlatformGiven = PluginPlatformGiven<AgentRuntimeEvent, ApplicationDiscovery, ApplicationRuntimeEvent>;

/** Calls reach a feature only while its plugin is on, and as far as the plugin's manifest permits. */
function withPlugins(given: PluginsGiven, registry: ResolvedPluginRegistry): Platform {
  const { desktop, log, hasPriorLaunch, petIsDrawn, resources, fetching } = given;
  const userDataDirectory = desktop.app.getPath('userData');
  const tracker = new PluginOperationTracker();
  const shared = { clock: systemClock, log };
  /** The features, agents and applications behind the plugins. They are added before the first host is made. */
  const targets: Pick<PlatformGiven, 'features' | 'agents' | 'applications'> = {
    features: {},
    agents: {},
    applications: {},
  };
  const characters = new CharacterResourcesBridge();
  const linkers: { [Id in ApplicationRuntimeId]?: ApplicationRuntimeAdapter } = {};
  let services: PluginHostServices | undefined;

  const distribution = fetching?.fetchPlugins({
    ...{ desktop, registry, log, getServices: () => services },
    lifecycle: { resources, applications: linkers },
  });
  const service = new PluginRegistryService({
    ...{ registry, tracker, log },
    storageManager: new PluginStorageManager({ rootDirectory: join(userDataDirectory, 'plugins'), ...shared }),
    hostFactory: (options) =>
      createPluginHost(
        {
          ...{ registry, userDataDirectory, characters, tracker, ...targets, ...shared },
          onReady: (ready) => {
            services = ready;
          },
        },
        options,
      ),
    ...(distribution && { distribution }),
    resolveInitialDisabledPluginIds: () =>
      findUninstalledApplicationPlugins(
        Object.values(targets.applications).map(({ adapter }) => adapter),
        hasPriorLaunch,
      ),
  });
  const answering: AnsweringFeatures = { plugins: { answers: service } };
  let completed: Promise<void> | undefined;
  let migration: ReturnType<FetchingPlugins['startUpgradeMigration']> | undefined;
  let hasEnded = false;
  const startFetched = async () => {
    if (!fetching || !distribution) return;
    await petIsDrawn();
    await service.startFetched();
    if (hasEnded) return;
    try {
      migration = fetching.startUpgradeMigration({
        ...{ userDataDirectory, registry, service, distribution, hasPriorLaunch, log },
      });
    } catch (error) {
      log.logError('plugins.restoreFailed', error);
    }
  };

  return {
    answering,
    connect(name, feature) {
      const isPlugin = pluginFeatures.some((known) => known === name);
      const bridge = isPlugin && new FeatureBridge(name as PluginFeatureName, feature as Feature<PluginFeatureName>);
      if (bridge) Object.assign(targets.features, { [name]: bridge });
      Object.assign(answering, { [name]: bridge || feature });
      // The managers of agents and applications have no plugin. Each agent and application has its own.
      if (!bridge) return feature.setActive(true);
    },
    agents(adapters) {
      const bridges = {} as Record<AgentRuntimeId, AgentBridge<AgentRuntimeEvent>>;
      const bridged = {} as AgentAdapters;
      for (const id of agentRuntimeIds) {
        bridges[id] = new AgentBridge(`agent.${id}`, tracker);
        bridged[id] = bridges[id].adapter;
        Object.assign(targets.agents, { [id]: { adapter: adapters[id], bridge: bridges[id] } });
      }
      return { adapters: bridged, routers: bridges, dshCallbacks: bridges.dsh.dshCallbacks };
    },
    applications(adapters) {
      Object.assign(linkers, adapters);
      const bridgeTo = (application: ApplicationRuntimeId) => {
        const adapter = adapters[application];
        const bridge = new ApplicationPluginBridge<ApplicationDiscovery, ApplicationRuntimeEvent>(adapter, tracker);
        Object.assign(targets.applications, { [application]: { adapter, bridge } });
        return [application, bridge];
      };
      const bridges = Object.fromEntries(applicationRuntimeIds.map(bridgeTo));
      return { adapters: bridges, eventRouters: bridges };
    },
    async start() {
      const { safeMode, items } = await service.initialize();
      const count = (state: PluginLifecycleState) => items.filter((item) => item.lifecycleState === state).length;
      log.logInfo('plugins.hostInitialized', { safeMode, activeCount: count('active'), failedCount: count('failed') });
      if (items.some(({ id, lifecycleState }) => id === 'resource.characters' && lifecycleState === 'active')) {
        const { characterIds, ...summary } = characters.snapshot();
        log.logInfo('plugins.characterResourcesReady', { ...summary, characterCount: characterIds.length });
      }
    },
    complete() {
      completed ??= startFetched();
      return completed;
    },
    settleApplications: () => service.settleApplicationDefaults(),
    end() {
      hasEnded = true;
      migration?.end();
      distribution?.end();
      return service.shutdown();
    },
  };
}
