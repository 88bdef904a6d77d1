/*
 * Installs, checks and removes the link between Chrome or Edge and the application on macOS.
 * `invoke` finds the browsers, refuses missing or old ones unless it only probes, runs one action
 * and then reports what a new probe sees. An installation consists of the extension folder, an
 * installation id, a launcher if one is needed, and a manifest for each browser. Installing and
 * probing take the program's path from the same method, so a manifest that names another program
 * shows up as broken.
 */
import { isAbsolute, join } from 'node:path';
import type { OutsideTools } from '../base/outsideTools.ts';
import { statusOf } from '../base/realFile.ts';
import { mendSwap, swapFolder } from '../base/swapFolder.ts';
import { type ApplicationAdapterAction, type ApplicationDiscovery, emptyApplicationDiscovery } from './adapter.ts';
import { AdapterError } from './adapterError.ts';
import { assertBrowserExtensionPackage, copyBrowserExtension } from './browser/extensionPackage.ts';
import {
  isOurManifest,
  type NativeHostProgram,
  nativeHostLauncher,
  nativeHostManifest,
  readNativeHostManifest,
} from './browser/hostRegistration.ts';
import { browserIntegrationFolder, browserIntegrationVersion, nativeMessagingHostName } from './browser/identity.ts';
import { type BrowserProduct, browserPlaces, findBrowserProduct } from './browser/products.ts';
import { applicationOutbox } from './eventWriter.ts';
import { IntegrationFiles, newInstallationId, stagingNames } from './integrationFiles.ts';
import { type FoundIntegration, PackageAdapter, type PackageAdapterGiven } from './packageAdapter.ts';

const smallFileLimit = 32_768;

export interface BrowserAdapterGiven extends NativeHostProgram, PackageAdapterGiven {
  integrationDirectory?: string;
  outboxDirectory?: string;
  /** Used instead of searching the usual places. */
  browserAppPaths?: readonly string[];
  /**
   * Needed for the action "open" alone.
   */
  tools: Pick<OutsideTools, 'launch'>;
}

/**
 * Links Chrome and Edge. The user loads the extension by hand, from a folder that never moves. A manifest of ours tells
 * the browsers which program the extension may talk with.
 */
export class BrowserAdapter extends PackageAdapter<BrowserAdapterGiven> {
  readonly runtimeId = 'browser';
  readonly expectedExtensionVersion = browserIntegrationVersion;
  readonly #files: IntegrationFiles;
  readonly #outbox: string;
  readonly #extension: string;
  readonly #installationId: string;
  readonly #launcher: string;

  constructor(given: BrowserAdapterGiven) {
    const { homeDirectory } = given;
    const {
      integrationDirectory = browserIntegrationFolder(homeDirectory),
      outboxDirectory = applicationOutbox(homeDirectory),
    } = given;
    // Must come first, since `this.disk` is read further down and the language forbids `this`
    // before `super`.
    super(given, 'Browser', 'extension', [integrationDirectory, outboxDirectory]);
    this.#outbox = outboxDirectory;
    this.#extension = join(integrationDirectory, 'extension');
    this.#installationId = join(integrationDirectory, 'installation-id');
    this.#launcher = join(integrationDirectory, 'vantrel-browser-native-host');
    this.#files = new IntegrationFiles('browser', { own: [integrationDirectory, outboxDirectory], disk: this.disk });
  }

  async invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null> {
    const products = this.#findProducts();
    // Answered before the checks below, so that a missing or old browser is described rather than
    // reported as an error.
    if (action === 'probe') return this.#probe(products);
    const [first] = products;
    if (!first) throw new AdapterError('Chrome or Edge is unavailable', { code: 'SOFTWARE_NOT_FOUND' });
    // One old browser blocks the action for all: Chrome 119 beside Edge 130 is refused.
    if (!products.every(({ compatible }) => compatible))
      throw new AdapterError('Chrome or Edge version is unsupported', { code: 'UNSUPPORTED_VERSION' });
    if (action === 'open') {
      await this.#open(first);
      return null;
    }
    const manifests = manifestsOf(products);
    if (action === 'uninstall') this.#uninstall(manifests);
    else if (action === 'self-test') this.#selfTest(products);
    else await this.#install(manifests);
    // Reads the disk again, so the answer tells what is there and not what the action meant to do.
    return this.#probe(products);
  }

  #findProducts(): BrowserProduct[] {
    const { platform, homeDirectory, browserAppPaths = browserPlaces(homeDirectory) } = this.given;
    // With no products, a probe finds nothing and every other action throws.
    if (platform !== 'darwin') return [];
    return browserAppPaths.flatMap((path) => findBrowserProduct(path, homeDirectory) ?? []);
  }

  #probe(products: readonly BrowserProduct[]): ApplicationDiscovery {
    if (!products.length) return emptyApplicationDiscovery;
    // Two browsers give a text such as "131.0.1 / 130.2", cut after 80 characters.
    const list = (describe: (product: BrowserProduct) => string, separator: string) =>
      products.map(describe).join(separator).slice(0, 80);
    return {
      availability: 'detected',
      detectedVersion: list(({ version }) => version, ' / '),
      detectedProduct: list(({ name }) => name, ' + '),
      detectedBuild: list(({ label, version }) => `${label} ${version}`, ' · '),
      compatible: products.every(({ compatible }) => compatible),
      ...this.#look(manifestsOf(products)),
    };
  }

  #look(manifests: readonly string[]): FoundIntegration {
    let installedExtensionVersion: string | null = null;
    try {
      // A file at a manifest's path counts even if it belongs to others. It then fails a check
      // below and makes the result "broken".
      if (![this.#extension, this.#installationId, ...manifests].some((path) => this.#files.pathExists(path))) {
        return { integration: 'not_installed', installedExtensionVersion };
      }
      // Set before the remaining checks, so a broken result still names the version when the
      // extension is intact and something else is wrong.
      installedExtensionVersion = assertBrowserExtensionPackage(this.#extension, this.#files);
      if (this.#files.readInstallationId(this.#installationId) === null) {
        throw new AdapterError('Browser installation ID is invalid');
      }
      this.#validateNativeHost(manifests);
      return { integration: 'installed', installedExtensionVersion };
    } catch {
      return { integration: 'broken', installedExtensionVersion };
    }
  }

  #validateNativeHost(manifests: readonly string[]): void {
    const host = this.#hostPath();
    const state = statusOf(host);
    if (!state?.isFile()) throw new AdapterError('Browser native host executable is invalid');
    // Any execute bit will do: 0o700 passes, 0o600 does not. Windows has no such bits.
    if (process.platform !== 'win32' && !(state.mode & 0o111)) {
      throw new AdapterError('Browser native host executable is not executable');
    }
    for (const path of manifests) {
      const manifest = readNativeHostManifest(this.#files.readBoundedText(path, smallFileLimit));
      // A manifest of ours that names another program, say after a change of settings, is out of
      // date. Installing again rewrites it.
      if (!isOurManifest(manifest) || manifest.path !== host)
        throw new AdapterError('Browser native host manifest differs');
    }
  }

  /** `#probe` makes all checks before it reports "installed". */
  #selfTest(products: readonly BrowserProduct[]): void {
    if (this.#probe(products).integration !== 'installed') throw new AdapterError('Browser integration is not current');
    // Makes sure that the native host has a folder for its events.
    this.#files.preparePrivateDirectory(this.#outbox);
  }

  async #install(manifests: readonly string[]): Promise<void> {
    const files = this.#files;
    // This and the checks up to the swap can refuse the installation while the extension in place
    // is still untouched.
    assertBrowserExtensionPackage(this.resource, files);
    files.prepareOwnFolders();
    // An id that can be read is kept, so updates do not change it.
    const id = files.readInstallationId(this.#installationId) ?? newInstallationId();
    for (const path of manifests) {
      const manifest = files.readOptionalBoundedText(path, smallFileLimit);
      // Compares just the name. A manifest under our name is overwritten even if it serves another
      // extension, whereas `#uninstall` would leave that one alone.
      if (manifest !== null && readNativeHostManifest(manifest).name !== nativeMessagingHostName) {
        throw new AdapterError('Browser native host namespace is occupied', { code: 'NAME_TAKEN' });
      }
    }
    const launcher = nativeHostLauncher(this.given);
    this.#refuseForeignExtension();

    // The launcher is written before the manifests that point to it, so no new manifest names a
    // launcher that is still to come.
    const settle = () => {
      if (launcher !== null) files.writeIntegrationFileAtomic(this.#launcher, launcher, 0o700);
      files.writeIntegrationFileAtomic(this.#installationId, `${id}\n`);
      for (const path of manifests) {
        files.writeIntegrationFileAtomic(path, nativeHostManifest(this.#hostPath()));
      }
    };
    await swapFolder(this.#extension, (next) => copyBrowserExtension(this.resource, next, files, this.disk), {
      ...this.#swap,
      // Lists the same files that `settle` writes. A file added there belongs in this list too, or
      // a failure would not restore it.
      settle: () => files.changeTogether([this.#launcher, this.#installationId, ...manifests], settle, smallFileLimit),
    });
  }

  /** Removes only manifests that serve our extension, whichever program they name. */
  #uninstall(manifests: readonly string[]): void {
    const files = this.#files;
    // Manifests go first, so the browsers stop pointing at the host before its files vanish.
    for (const path of manifests) {
      const manifest = files.readOptionalBoundedText(path, smallFileLimit);
      if (manifest !== null && isOurManifest(readNativeHostManifest(manifest))) files.removeIntegrationFile(path);
    }
    this.#refuseForeignExtension();
    // Clears up after an interrupted swap. It needs the same names as the swap in `#install` to
    // find what was left.
    mendSwap(this.#extension, this.#swap);
    this.disk.removeFolder(this.#extension);
    // Without the stored id, the next installation gets a new one.
    for (const path of [this.#installationId, this.#launcher]) files.removeIntegrationFile(path);
  }

  /**
   * Opens the extensions page of the first browser, then shows the extension folder in the Finder,
   * where the user can pick it up to load it.
   */
  async #open({ appPath }: BrowserProduct): Promise<void> {
    const { tools } = this.given;
    await tools.launch('/usr/bin/open', ['-a', appPath, 'chrome://extensions/']);
    await tools.launch('/usr/bin/open', ['-R', this.#extension]);
  }

  get #swap() {
    return { names: stagingNames('.extension'), disk: this.disk };
  }

  #refuseForeignExtension(): void {
    // `undefined` means that nothing lies there, which is fine. Only something that exists and is
    // no folder, such as a symbolic link, is refused.
    if (statusOf(this.#extension)?.isDirectory() === false) {
      throw new AdapterError('Browser extension target must be a real directory');
    }
  }

  /**
   * A manifest can name a program but no arguments for it. When the program needs an application
   * path, the browser therefore starts the launcher, otherwise the executable itself.
   */
  #hostPath(): string {
    const { nativeHostAppPath, nativeHostExecutablePath } = this.given;
    if (nativeHostAppPath !== undefined) return this.#launcher;
    // Browsers on macOS require an absolute path in the manifest.
    if (!isAbsolute(nativeHostExecutablePath)) throw new AdapterError('Browser native host executable is unavailable');
    return nativeHostExecutablePath;
  }
}

/** Two copies of a browser share one manifest. */
const manifestsOf = (products: readonly BrowserProduct[]): string[] => [
  ...new Set(products.map(({ nativeManifestDirectory: folder }) => join(folder, `${nativeMessagingHostName}.json`))),
];
