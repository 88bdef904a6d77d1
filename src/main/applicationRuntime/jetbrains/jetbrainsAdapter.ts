/*
 * Finds an IDE of the user, puts the plugin's jar into its plugins folder and reports what lies
 * there. `invoke` looks for the IDE anew at each action, and everything but a probe needs a
 * compatible one. Installing, updating and uninstalling end with a probe, so their answer comes
 * from the disk and not from what was intended. The expected version is part of the jar's name, so
 * all steps work on the same path.
 */
import { dirname, isAbsolute, join, normalize } from 'node:path';
import type { OutsideTools } from '../../base/outsideTools.ts';
import { mendSwap } from '../../base/swapFolder.ts';
import type { Environment } from '../../base/userEnvironment.ts';
import { type ApplicationAdapterAction, type ApplicationDiscovery, emptyApplicationDiscovery } from '../adapter.ts';
import { AdapterError } from '../adapterError.ts';
import { IntegrationFiles, stagingNames } from '../integrationFiles.ts';
import {
  brokenIntegration,
  type FoundIntegration,
  notInstalled,
  PackageAdapter,
  type PackageAdapterGiven,
} from '../packageAdapter.ts';
import { readPluginVersion } from './pluginArchive.ts';
import { type JetbrainsProduct, listJetbrainsApplicationBundles, readJetbrainsProduct } from './products.ts';

const expectedVersion = '0.1.0';
/**
 * Bounds in bytes for the bundled archive as well as the installed one, applied when the file is
 * read and so before it is parsed as a ZIP.
 */
const smallestArchive = 512;
const largestArchive = 2 * 1_048_576;

export interface JetbrainsAdapterGiven extends PackageAdapterGiven {
  tools: Pick<OutsideTools, 'launch'>;
  /**
   * Picks the launcher among those the IDE describes. If missing, the architecture of the running
   * process counts.
   */
  architecture?: string;
  /** Used instead of searching for an IDE. */
  idePath?: string;
  /** Used instead of the IDE's own folder. */
  pluginsDirectory?: string;
  openArguments?: readonly string[];
  /** Additional environment variables for the IDE. */
  environment?: Environment;
}

/** Installs the plugin in the user's IDE, which loads it at its next start. */
export class JetbrainsAdapter extends PackageAdapter<JetbrainsAdapterGiven> {
  readonly runtimeId = 'jetbrains';
  readonly expectedExtensionVersion = expectedVersion;
  readonly #files: IntegrationFiles;

  constructor(given: JetbrainsAdapterGiven) {
    super(given, 'JetBrains', 'plugin');
    // `super` must come first, since `disk` belongs to the base class. `mendSwap` gets the same
    // disk below.
    this.#files = new IntegrationFiles('jetbrains', { own: [], disk: this.disk });
  }

  async invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null> {
    const product = this.#resolveProduct();
    // Comes before the checks, because a probe answers for a missing or unsupported IDE too
    // instead of throwing.
    if (action === 'probe') return this.#probe(product);
    if (!product) throw new AdapterError('JetBrains IDE is unavailable', { code: 'SOFTWARE_NOT_FOUND' });
    if (!product.compatible)
      throw new AdapterError('JetBrains IDE build is unsupported', { code: 'UNSUPPORTED_VERSION' });
    // Opening needs no plugin path, so it works even if `pluginsDirectory` is refused below.
    if (action === 'open') {
      const { tools, openArguments = [], environment } = this.given;
      await tools.launch(product.executablePath, openArguments, { environment });
      return null;
    }
    const plugin = this.#pluginPath(product);
    if (action === 'self-test') return this.#selfTest(product, plugin);
    // `install` and `update` share the other branch: writing the bundled archive replaces whatever
    // version is there.
    if (action === 'uninstall') this.#files.removeIntegrationFile(plugin);
    else await this.#installPlugin(plugin);
    return this.#probe(product);
  }

  #resolveProduct(): JetbrainsProduct | null {
    const { idePath, platform, homeDirectory, architecture = process.arch } = this.given;
    let first: JetbrainsProduct | null = null;
    for (const bundle of idePath ? [idePath] : listJetbrainsApplicationBundles(platform, homeDirectory)) {
      const product = readJetbrainsProduct(bundle, architecture);
      // A compatible IDE ends the search. Otherwise the first readable one is remembered: with
      // builds 242 and 241, the one with 242 is returned and shown as incompatible. Unreadable
      // bundles give null and leave `first` open for the next.
      if (product?.compatible) return product;
      first ??= product;
    }
    return first;
  }

  #pluginPath({ dataDirectory }: JetbrainsProduct): string {
    const { homeDirectory, pluginsDirectory } = this.given;
    const folder = pluginsDirectory ?? join(homeDirectory, 'Library/Application Support', dataDirectory, 'plugins');
    // A relative folder would depend on the directory in which the process happens to run.
    if (!isAbsolute(folder)) throw new AdapterError('JetBrains plugins directory must be absolute');
    return join(normalize(folder), `vantrel-pal-jetbrains-${expectedVersion}.jar`);
  }

  async #probe(product: JetbrainsProduct | null): Promise<ApplicationDiscovery> {
    if (!product) return emptyApplicationDiscovery;
    return {
      availability: 'detected',
      detectedVersion: product.version,
      detectedProduct: product.name,
      detectedBuild: product.buildNumber,
      compatible: product.compatible,
      ...(await this.#look(product)),
    };
  }

  async #look(product: JetbrainsProduct): Promise<FoundIntegration> {
    // Failures in here become `broken`, for example a wrong size, a file that is no ZIP or a
    // missing description, so one bad jar cannot make the probe reject.
    try {
      const plugin = this.#pluginPath(product);
      if (!this.#files.pathExists(plugin)) return notInstalled;
      // Must be awaited inside the `try`, or a rejection would pass by the `catch`. A description
      // without a version gives null, which counts as not installed.
      const version = await readPluginVersion(this.#read(plugin));
      return { integration: version ? 'installed' : 'not_installed', installedExtensionVersion: version };
    } catch {
      return brokenIntegration;
    }
  }

  #read(archive: string): Buffer {
    return this.#files.readBoundedFile(archive, largestArchive, smallestArchive);
  }

  /** Replaces the old archive in a single step. */
  async #installPlugin(plugin: string): Promise<void> {
    // The bundled archive is read and its version checked before anything changes, so a bad one
    // leaves the IDE's folder as it was.
    const archive = this.#read(this.resource);
    if ((await readPluginVersion(archive)) !== expectedVersion) {
      throw new AdapterError('Bundled JetBrains plugin version is invalid');
    }
    this.#files.prepareApplicationDirectory(dirname(plugin));
    // Settles what an interrupted replacement has left beside the jar. This must precede the check
    // and the write, so that both start from a settled state.
    mendSwap(plugin, { names: stagingNames('.vantrel-pal', { next: '.tmp', previous: '.backup' }), disk: this.disk });
    this.#files.hasOwnFile(plugin);
    this.#files.writeIntegrationFileAtomic(plugin, archive);
  }

  async #selfTest(product: JetbrainsProduct, plugin: string): Promise<ApplicationDiscovery> {
    if (!this.#read(this.resource).equals(this.#read(plugin)))
      throw new AdapterError('Installed JetBrains plugin differs');
    const found = await this.#probe(product);
    // The bytes are equal by now, so this catches a bundled archive that itself names another
    // version or none.
    if (found.integration !== 'installed' || found.installedExtensionVersion !== expectedVersion) {
      throw new AdapterError('JetBrains plugin is not current');
    }
    return found;
  }
}
