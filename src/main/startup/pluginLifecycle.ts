import { join } from 'node:path';
import { type ApplicationRuntimeId, applicationRuntimeIds } from '../../shared/applicationRuntime.ts';
import { isCharacterImagePlugin } from '../../shared/characterResources/assets.ts';
import type { ApplicationRuntimeAdapter } from '../applicationRuntime/adapter.ts';
import { assertApplicationResourceIdentity } from '../applicationRuntime/deliveredPackage.ts';
import type { Log } from '../base/log.ts';
import { contentServer } from '../base/releaseSettings.ts';
import { SerialQueue } from '../base/serialQueue.ts';
import { verifyProactiveContentResources } from '../companion/deliveredContent.ts';
import { resolveNativePetResourceRoot } from '../nativePet/resourceRoot.ts';
import { computeManifestSecurityProfile, requireDistributionEntry } from '../plugins/base/distribution.ts';
import type { InstalledPluginSnapshot } from '../plugins/base/installedPlugin.ts';
import { generateReviewedEntryModule } from '../plugins/base/reviewedEntry.ts';
import {
  resolveApplicationResources,
  resolveVerifiedFeatureResources,
} from '../plugins/packages/installedResources.ts';
import { isReviewedFeaturePlugin } from '../plugins/packages/resources.ts';
import type { PluginHostServices } from '../plugins/platform.ts';
import type { FeatureResources } from './featureResources.ts';

const featureNotReady = '功能或 Agent 插件的资源校验与权限代理尚未就绪';

interface Given {
  resources: FeatureResources;
  /** The adapters of the applications. They are added after this object is made. */
  applications: { readonly [Id in ApplicationRuntimeId]?: ApplicationRuntimeAdapter };
  /** Verifies all files of the plugin. */
  readInstalledPlugin(pluginId: string): Promise<InstalledPluginSnapshot | null>;
  /** The services of the current plugin host. "Retry" in the plugin center makes a new one. */
  getServices(): PluginHostServices | undefined;
  log: Pick<Log, 'logError'>;
}

/** Connects a fetched plugin with its feature and its resources while its process runs. */
export class PluginLifecycle {
  readonly #given: Given;
  readonly #queue = new SerialQueue();
  /** What disconnects each plugin, by its id. */
  readonly #attached = new Map<string, () => Promise<void>>();

  constructor(given: Given) {
    this.#given = given;
  }

  /**
   * Has to be called at every change: also after a crash, after a failed start, and for a new plugin host. When it
   * throws, the plugin is disconnected and its feature is off.
   */
  onPluginLifecycleChanged(
    pluginId: string,
    { enabled, hostState }: { enabled: boolean; hostState: string },
  ): Promise<void> {
    const kind = this.#kindOf(pluginId);
    if (!kind) return Promise.resolve();
    const isOn = enabled && hostState === 'active';
    const { getServices, log } = this.#given;
    const switchOff = async () => getServices()?.setActive(pluginId, false);
    return this.#queue.run(async () => {
      try {
        const detach = this.#attached.get(pluginId);
        this.#attached.delete(pluginId);
        await detach?.();
        if (!isOn) {
          await switchOff();
          // Only logged: a plugin with damaged resources can still be switched off, changed and removed.
          return await kind
            .findResources(false)
            .catch((error) => log.logError('plugins.noResources', error, { pluginId }));
        }
        await kind.findResources(true);
        const services = getServices();
        if (!services) throw new Error(kind.notReady);
        this.#attached.set(pluginId, await services.attach(pluginId));
      } catch (error) {
        await switchOff().catch((cause) => log.logError('plugins.switchOffFailed', cause, { pluginId }));
        throw error;
      }
    });
  }

  /** Undefined for a plugin that only groups others. */
  #kindOf(pluginId: string): { notReady: string; findResources(isOn: boolean): Promise<void> } | undefined {
    if (pluginId === 'native-pet.codex-surfaces') {
      return { notReady: '原生宠物权限代理尚未就绪', findResources: () => this.#findNativePets() };
    }
    const application = applicationRuntimeIds.find((id) => pluginId === `application.${id}`);
    if (application) {
      return { notReady: '应用联动权限代理尚未就绪', findResources: () => this.#findPackageFor(application) };
    }
    if (!isReviewedFeaturePlugin(pluginId)) return undefined;
    return { notReady: featureNotReady, findResources: (isOn) => this.#findFeatureResources(pluginId, isOn) };
  }

  async #findNativePets(): Promise<void> {
    const { resources, readInstalledPlugin } = this.#given;
    resources.moveNativePets(resources.unavailable('native-pets'));
    const { rootDirectory } = await resolveNativePetResourceRoot({
      bundledRootDirectory: resources.bundledNativePets,
      allowBundledFallback: !resources.areFetched,
      plugins: {
        readInstalledPlugin,
        requireDistributionEntry,
        computeManifestSecurityProfile,
        generateReviewedEntryModule,
      },
    });
    if (rootDirectory) resources.moveNativePets(rootDirectory);
  }

  /** Also while the plugin is off: what it has installed in the program can be removed at any time. */
  async #findPackageFor(application: ApplicationRuntimeId): Promise<void> {
    const { resources, applications, readInstalledPlugin } = this.#given;
    const adapter = applications[application];
    if (!adapter) return;
    const pluginId = `application.${application}`;
    const nowhere = resources.unavailable(pluginId);
    adapter.setResourcePath(nowhere);
    const { adapterResourcePath } = await resolveApplicationResources({
      pluginId,
      bundledAdapterResourcePath: resources.bundledPackageFor(application),
      allowBundledFallback: !resources.areFetched,
      readInstalledPlugin: () => readInstalledPlugin(pluginId),
      assertIdentity: (files) => assertApplicationResourceIdentity(adapter, files),
    });
    adapter.setResourcePath(adapterResourcePath ?? nowhere);
  }

  async #findFeatureResources(pluginId: string, isOn: boolean): Promise<void> {
    const { resources, readInstalledPlugin } = this.#given;
    const speaks = pluginId === 'builtin.proactive-companion';
    const spokeFrom = resources.contentRoot;
    if (isCharacterImagePlugin(pluginId)) resources.images.setVerifiedRoot(pluginId, null);
    if (speaks) resources.contentRoot = null;
    if (!isOn) return;

    const installed = await readInstalledPlugin(pluginId);
    const found =
      installed &&
      (await resolveVerifiedFeatureResources(pluginId, installed, (folder) =>
        verifyProactiveContentResources(folder, contentServer.keys),
      ));
    if (!found) throw new Error(featureNotReady);
    if (isCharacterImagePlugin(pluginId)) resources.images.setVerifiedRoot(pluginId, found);
    if (!speaks || !found.rootDirectory) return;
    resources.contentRoot = join(found.rootDirectory, 'content');
    if (resources.contentRoot === spokeFrom) return;
    // The plugin's process has switched the feature on before its texts were found, so it starts again.
    await this.#given.getServices()?.setActive(pluginId, false);
    await this.#given.getServices()?.setActive(pluginId, true);
  }
}
