import { join } from 'node:path';
import type { ApplicationRuntimeId } from '../../shared/applicationRuntime.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import type { App } from '../../shell/desktop.ts';
import { pluginServer } from '../base/releaseSettings.ts';
import { PluginAssetProtocolHandler } from '../characterImages/pluginAssetProtocolHandler.ts';
import { applicationResourceSpecs } from '../plugins/packages/resources.ts';
import type { Run } from './run.ts';

/**
 * Whether most plugins are downloaded. In a build without signing keys, or with plugins switched off, everything comes
 * with the application.
 */
export const arePluginsFetched = ({ environment, testSwitches }: Pick<Run, 'environment' | 'testSwitches'>): boolean =>
  [pluginServer.catalogSigningKeys, pluginServer.packageSigningKeys].every((keys) => Object.keys(keys).length > 0) &&
  environment.VANTREL_PLUGIN_REGISTRY_V0 !== '0' &&
  testSwitches.VANTREL_E2E_BUNDLED_FIRST_PARTY_PLUGINS !== '1';

interface Given {
  app: Pick<App, 'getAppPath' | 'getPath' | 'isPackaged'>;
  run: Pick<Run, 'testSwitches'>;
  areFetched: boolean;
}

/**
 * Where the features find their pictures, their texts and their packages for other programs: in the application or,
 * where plugins are downloaded, nowhere until the plugin runs.
 */
export class FeatureResources {
  readonly areFetched: boolean;
  readonly images: PluginAssetProtocolHandler;
  readonly bundledNativePets: string;
  /** Folder of what the pet says unasked. Null while the plugin for that does not run. */
  contentRoot: string | null;
  readonly #given: Given;
  readonly #moves = new Emitter<{ nativePets: [string] }>();
  #nativePetRoot: string;

  constructor(given: Given) {
    const { app, run, areFetched } = given;
    this.#given = given;
    this.areFetched = areFetched;
    this.images = new PluginAssetProtocolHandler({
      bundledRendererRoot: join(app.getAppPath(), app.isPackaged ? 'out/renderer' : 'src/renderer/public'),
      allowBundledFallback: !areFetched,
    });
    this.bundledNativePets =
      run.testSwitches.VANTREL_E2E_NATIVE_PET_RESOURCE_ROOT || join(app.getAppPath(), 'resources/native-pets');
    this.#nativePetRoot = areFetched ? this.unavailable('native-pets') : this.bundledNativePets;
    this.contentRoot = areFetched ? null : join(app.getAppPath(), 'resources/content');
  }

  /** For a run in which plugins cannot start: all resources are those that come with the application. */
  withoutPlugins(): FeatureResources {
    return new FeatureResources({ ...this.#given, areFetched: false });
  }

  /** Path of a folder that never exists, for resources that are not there. */
  unavailable(name: string): string {
    return join(this.#given.app.getPath('userData'), 'plugin-distribution', `${name}-unavailable`);
  }

  /** The package for another program that comes with the application. */
  bundledPackageFor(application: ApplicationRuntimeId): string {
    const spec = applicationResourceSpecs.find(({ pluginId }) => pluginId === `application.${application}`)!;
    return join(this.#given.app.getAppPath(), 'resources', spec.resourceDirectory, spec.adapterResource);
  }

  /** Where an adapter finds its package until its plugin has been verified. */
  packageFor(application: ApplicationRuntimeId): string {
    return this.areFetched ? this.unavailable(`application.${application}`) : this.bundledPackageFor(application);
  }

  get nativePetRoot(): string {
    return this.#nativePetRoot;
  }

  moveNativePets(root: string): void {
    this.#nativePetRoot = root;
    this.#moves.emit('nativePets', root);
  }

  onNativePetsMoved(listener: (root: string) => void): Off {
    return this.#moves.on('nativePets', listener);
  }
}
