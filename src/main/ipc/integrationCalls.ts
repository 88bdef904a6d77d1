import { join } from 'node:path';
import { applicationRuntimeIds } from '../../shared/applicationRuntime.ts';
import type {
  agentRuntimeChannels,
  applicationRuntimeChannels,
  nativePetChannels,
  wechatChannels,
} from '../../shared/channels/integrations.ts';
import type { pluginChannels } from '../../shared/channels/plugins.ts';
import type { Desktop } from '../../shell/desktop.ts';
import { applicationActions, type FeatureHandles } from '../featurePorts.ts';
import { reach } from './reach.ts';
import type { HandlersOf } from './registerIpcHandlers.ts';

export function wechatCalls(features: FeatureHandles): HandlersOf<typeof wechatChannels> {
  const wechat = reach(features, 'wechat');
  return {
    'wechatExperiment:getStatus': () => wechat().getStatus(),
    'wechatExperiment:beginPairing': (_, consent) => wechat().beginPairing(consent),
    'wechatExperiment:restartPairing': (_, consent) => wechat().restartPairing(consent),
    'wechatExperiment:pollPairing': (_, request) => wechat().pollPairing(request),
    'wechatExperiment:stopLocalConnection': () => wechat().stopLocalConnection(),
  };
}

export function agentRuntimeCalls(features: FeatureHandles): HandlersOf<typeof agentRuntimeChannels> {
  const agents = reach(features, 'agentRuntime');
  return {
    'agentRuntime:getOverview': () => agents().refreshDiscovery(false),
    'agentRuntime:refreshDiscovery': () => agents().refreshDiscovery(),
    'agentRuntime:install': (_, runtime) => agents().install(runtime),
    'agentRuntime:update': (_, runtime) => agents().update(runtime),
    'agentRuntime:resume': (_, runtime) => agents().resume(runtime),
    'agentRuntime:pause': (_, runtime) => agents().pause(runtime),
    'agentRuntime:uninstall': (_, runtime) => agents().uninstall(runtime),
    'agentRuntime:selfTest': (_, runtime) => agents().selfTest(runtime),
    'agentRuntime:previewPet': (_, runtime) => agents().previewPetFeedback(runtime),
    'agentRuntime:open': (_, target) => agents().open(target),
    'agentRuntime:installDshWebPet': (_, petId) => agents().installDshWebPet(petId),
  };
}

export function applicationRuntimeCalls(features: FeatureHandles): HandlersOf<typeof applicationRuntimeChannels> {
  const applications = reach(features, 'applicationRuntime');
  type Calls = HandlersOf<typeof applicationRuntimeChannels>;
  const capitalised = (name: string) => name[0]?.toUpperCase() + name.slice(1);
  const actions = applicationRuntimeIds.flatMap((application) =>
    applicationActions.map((action) => [
      `applicationRuntime:${action}${capitalised(application)}`,
      () => applications()[action](application),
    ]),
  );
  return {
    'applicationRuntime:getOverview': () => applications().refreshDiscovery(false),
    'applicationRuntime:refreshDiscovery': () => applications().refreshDiscovery(),
    // One for each application and action, by the rule of their names.
    ...(Object.fromEntries(actions) as Omit<
      Calls,
      'applicationRuntime:getOverview' | 'applicationRuntime:refreshDiscovery'
    >),
  };
}

export function nativePetCalls(
  features: FeatureHandles,
  { app, dialog, shell }: Pick<Desktop, 'app' | 'dialog' | 'shell'>,
): HandlersOf<typeof nativePetChannels> {
  const pets = reach(features, 'nativePet');
  return {
    'nativePet:getOverview': (_, petId) => pets().overview(petId),
    'nativePet:installAndActivate': (_, petId) => pets().installAndActivate(petId),
    'nativePet:restore': (_, petId) => pets().restore(petId),
    'nativePet:confirm': (_, petId, surface) => pets().confirm(petId, surface),
    async 'nativePet:revealLocal'(_, petId) {
      shell.showItemInFolder(join(await pets().localPackageDirectory(petId), 'pet.json'));
      return pets().overview(petId);
    },
    async 'nativePet:exportWeb'({ window }, petId) {
      const destination = await dialog.showSaveDialog(window, {
        defaultPath: join(app.getPath('downloads'), await pets().suggestedWebFileName(petId)),
        filters: [{ name: 'PNG', extensions: ['png'] }],
      });
      if (!destination) return { ok: false, overview: await pets().overview(petId), errorCode: 'EXPORT_CANCELLED' };
      const result = await pets().exportWebAsset(petId, destination);
      if (result.ok) shell.showItemInFolder(destination);
      return result;
    },
  };
}

export function pluginCalls(features: FeatureHandles): HandlersOf<typeof pluginChannels> {
  const plugins = reach(features, 'plugins');
  return {
    'plugins:getOverview': () => plugins().overview(),
    'plugins:retryHost': () => plugins().retryHost(),
    'plugins:setEnabled': (_, pluginId, enabled) => plugins().setPluginEnabled(pluginId, enabled),
    'plugins:refreshCatalog': () => plugins().refreshPluginCatalog(),
    'plugins:install': (_, pluginId) => plugins().installPlugin(pluginId),
    'plugins:update': (_, pluginId) => plugins().updatePlugin(pluginId),
    'plugins:rollback': (_, pluginId) => plugins().rollbackPlugin(pluginId),
    'plugins:uninstall': (_, pluginId, { clearData }) => plugins().uninstallPlugin(pluginId, clearData),
  };
}
