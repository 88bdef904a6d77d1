/*
 * Answers the calls about agents, applications, native pets and plugins that need a fixed
 * argument, a generated channel name or the desktop itself. Reading an overview and refreshing it
 * lead to the same `refreshDiscovery`, the former with `false`. The calls for single applications
 * are built from two lists and spread in among the handlers written out by hand.
 */
import { join } from 'node:path';
import { applicationRuntimeIds } from '../../shared/applicationRuntime.ts';
import type {
  agentRuntimeChannels,
  applicationRuntimeChannels,
  nativePetChannels,
} from '../../shared/channels/integrations.ts';
import type { pluginChannels } from '../../shared/channels/plugins.ts';
import type { Desktop } from '../../shell/desktop.ts';
import { applicationActions, type FeatureHandles } from '../ports/table.ts';
import type { OwnHandlersOf } from './passedCalls.ts';

type ApplicationCalls = OwnHandlersOf<typeof applicationRuntimeChannels>;

/** One call for each application and action, such as `applicationRuntime:installBlender`. */
function applicationCalls({ applicationRuntime }: FeatureHandles) {
  const capitalised = (name: string) => name[0]?.toUpperCase() + name.slice(1);
  const actions = Object.keys(applicationActions) as (keyof typeof applicationActions)[];
  // The action is both the start of the channel name and the method to call, while the application
  // is the end of the name and the argument. Two applications and three actions would give six
  // handlers.
  const calls = applicationRuntimeIds.flatMap((application) =>
    actions.map((action) => [
      `applicationRuntime:${action}${capitalised(application)}`,
      () => applicationRuntime[action](application),
    ]),
  );
  // `Object.fromEntries` forgets which keys it was given, so the cast vouches for them. The
  // compiler will not notice a channel whose name departs from the pattern of action and
  // application.
  return Object.fromEntries(calls) as Omit<
    ApplicationCalls,
    'applicationRuntime:getOverview' | 'applicationRuntime:refreshDiscovery'
  >;
}

export function integrationCalls(given: {
  features: FeatureHandles;
  desktop: Pick<Desktop, 'app' | 'dialog' | 'shell'>;
}): ApplicationCalls & OwnHandlersOf<typeof agentRuntimeChannels & typeof nativePetChannels & typeof pluginChannels> {
  const { app, dialog, shell } = given.desktop;
  const { agentRuntime, applicationRuntime, nativePet, plugins } = given.features;
  return {
    'agentRuntime:getOverview': () => agentRuntime.refreshDiscovery(false),
    'agentRuntime:refreshDiscovery': () => agentRuntime.refreshDiscovery(),
    'applicationRuntime:getOverview': () => applicationRuntime.refreshDiscovery(false),
    'applicationRuntime:refreshDiscovery': () => applicationRuntime.refreshDiscovery(),
    ...applicationCalls(given.features),
    'plugins:uninstall': (_, pluginId, { clearData }) => plugins.uninstallPlugin(pluginId, clearData),

    async 'nativePet:revealLocal'(_, petId) {
      // Pointing at `pet.json` and not at the folder makes the file manager open the package
      // itself.
      shell.showItemInFolder(join(await nativePet.localPackageDirectory(petId), 'pet.json'));
      return nativePet.overview(petId);
    },
    async 'nativePet:exportWeb'({ window }, petId) {
      const destination = await dialog.showSaveDialog(window, {
        defaultPath: join(app.getPath('downloads'), await nativePet.suggestedWebFileName(petId)),
        filters: [{ name: 'PNG', extensions: ['png'] }],
      });
      // Cancelling is reported as `ok: false` with its own code, still with an overview, so the
      // page can tell it from a failed export.
      if (!destination) return { ok: false, overview: await nativePet.overview(petId), errorCode: 'EXPORT_CANCELLED' };
      const result = await nativePet.exportWebAsset(petId, destination);
      // Only a successful export is revealed, as after a failure there may be no file at the
      // destination.
      if (result.ok) shell.showItemInFolder(destination);
      return result;
    },
  };
}
