import { join } from 'node:path';
import type { ApplicationRuntimeId } from '../../shared/applicationRuntime.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import type { App } from '../../shell/desktop.ts';
import { pluginServer } from '../base/releaseSettings.ts';
import { PluginAssetProtocolHandler } from '../characterImages/pluginAssetProtocolHandler.ts';
import { applicationResourceSpecs } from '../plugins/packages/resources.ts';
import type { Run } from './run.ts';

/** Whether the user fetches most plugins. Without keys, or without plugins, everything comes with the application. */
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
 * Where the features find their pictures, their texts and what they put into other programs: in the application, or,
 * where plugins are fetched, nowhere until the plugin is there.
 */
export class FeatureResources {
  readonly areFetched: boolean;
  readonly images: PluginAssetProtocolHandler;
  readonly bundledNativePets: string;
  /** Of what the pet says of its own accord. None while its plugin does not run. */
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

  /** Everything as it comes with the application, for a run in which no plugin can be had. */
  withoutPlugins(): FeatureResources {
    return new FeatureResources({ ...this.#given, areFetched: false });
  }

  /** A folder that is never there. */
  unavailable(name: string): string {
    return join(this.#given.app.getPath('userData'), 'plugin-distribution', `${name}-unavailable`);
  }

  /** What the application itself has for a program. */
  bundledPackageFor(application: ApplicationRuntimeId): string {
    const spec = applicationResourceSpecs.find(({ pluginId }) => pluginId === `application.${application}`)!;
    return join(this.#given.app.getAppPath(), 'resources', spec.resourceDirectory, spec.adapterResource);
  }

  /** Where the package for a program lies when the application starts. */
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
