import { basename, dirname, join } from 'node:path';
import type { OutsideTools } from '../base/outsideTools.ts';
import { mendSwap, swapFolder } from '../base/swapFolder.ts';
import { type ApplicationAdapterAction, type ApplicationDiscovery, emptyApplicationDiscovery } from './adapter.ts';
import { AdapterError } from './adapterError.ts';
import { openBundle } from './bundledApplication.ts';
import { IntegrationFiles, newInstallationId, stagingNames } from './integrationFiles.ts';
import {
  brokenIntegration,
  type FoundIntegration,
  notInstalled,
  PackageAdapter,
  type PackageAdapterGiven,
} from './packageAdapter.ts';
import {
  assertWpsComponentDigests,
  digestsOf,
  readWpsAddinSource,
  type WpsComponent,
  wpsComponentFiles,
} from './wps/component.ts';
import { type WpsAppType, wpsAddinFolder, wpsAddinVersion, wpsAppTypes } from './wps/names.ts';
import { readWpsProduct, type WpsProduct } from './wps/product.ts';
import {
  assertOwnedPublishEntries,
  buildWpsPublishManifest,
  countOwnedEntries,
  parseWpsPublishManifest,
  type WpsPublishManifest,
  withOwnedEntries,
  withoutOwnedEntries,
} from './wps/publishManifest.ts';
import {
  parseWpsBridgeState,
  parseWpsOwnershipState,
  type WpsOwnershipState,
  writeWpsBridgeState,
  writeWpsOwnershipState,
} from './wps/state.ts';

const publishLimit = 128 * 1024;
const stateLimit = 4096;

interface WpsAdapterGiven extends PackageAdapterGiven {
  /** The home that WPS has in its sandbox. */
  runtimeHomeDirectory?: string | undefined;
  /** Used instead of searching the usual places. */
  appPath?: string | undefined;
  tools: Pick<OutsideTools, 'run' | 'launch'>;
}

/** An installation that counts as ours: the recorded one, or the one that this build makes. */
type Claim = Pick<WpsOwnershipState, 'extensionVersion' | 'fileDigests'>;

/**
 * Installs an add-in in each of the three programs of WPS, and lists them in `publish.xml` among those of others.
 * Missing parts of ours are restored or ignored. Changed ones are refused, since they may belong to somebody else.
 */
export class WpsAdapter extends PackageAdapter<WpsAdapterGiven> {
  readonly runtimeId = 'wps';
  readonly expectedExtensionVersion = wpsAddinVersion;
  /** In the sandbox of WPS, since add-ins can write nowhere else. */
  readonly eventOutboxDirectory: string;
  readonly #jsAddonsDirectory: string;
  readonly #publishPath: string;
  readonly #bridgePath: string;
  readonly #ownershipPath: string;
  readonly #files: IntegrationFiles;

  constructor(given: WpsAdapterGiven) {
    const { homeDirectory } = given;
    const runtimeHome =
      given.runtimeHomeDirectory ?? join(homeDirectory, 'Library/Containers/com.kingsoft.wpsoffice.mac/Data');
    super(given, 'WPS', 'add-in source', [runtimeHome]);
    this.#jsAddonsDirectory = join(runtimeHome, '.kingsoft/wps/jsaddons');
    const integrationDirectory = join(runtimeHome, '.vantrel-pal/wps-integration-v1');
    this.eventOutboxDirectory = join(runtimeHome, '.vantrel-pal/wps-runtime-outbox');
    this.#publishPath = join(this.#jsAddonsDirectory, 'publish.xml');
    this.#bridgePath = join(integrationDirectory, 'bridge.json');
    this.#ownershipPath = join(integrationDirectory, 'ownership.json');
    this.#files = new IntegrationFiles('wps', {
      own: [integrationDirectory, this.eventOutboxDirectory],
      disk: this.disk,
    });
  }

  async invoke(action: ApplicationAdapterAction): Promise<ApplicationDiscovery | null> {
    if (action === 'uninstall') await this.#uninstall();
    else if (action !== 'probe') {
      const product = await this.#resolveProduct();
      if (!product) throw new AdapterError('WPS Office is unavailable', { code: 'SOFTWARE_NOT_FOUND' });
      if (action === 'self-test') this.#selfTest(product);
      else if (!product.compatible)
        throw new AdapterError('WPS version is unsupported', { code: 'UNSUPPORTED_VERSION' });
      else if (action === 'open') {
        await openBundle(this.given, product);
        return null;
      } else await this.#install(product);
    }
    return this.#probe();
  }

  async #resolveProduct(): Promise<WpsProduct | undefined> {
    const { appPath, homeDirectory, tools } = this.given;
    const usual = ['/Applications/wpsoffice.app', '/Applications/WPS Office.app'];
    for (const place of appPath ? [appPath] : [...usual, join(homeDirectory, 'Applications/wpsoffice.app')]) {
      const product = await readWpsProduct(place, tools);
      if (product) return product;
    }
    return undefined;
  }

  // ------------------------------------------------------------------------- what is there

  async #probe(): Promise<ApplicationDiscovery> {
    const product = await this.#resolveProduct();
    const found = product && {
      availability: 'detected' as const,
      detectedVersion: product.version,
      detectedProduct: 'WPS Office',
      detectedBuild: `macOS ${product.version}`,
      compatible: product.compatible,
    };
    return { ...emptyApplicationDiscovery, ...found, ...this.#look(product) };
  }

  #look(product: WpsProduct | undefined): FoundIntegration {
    try {
      return this.#hasTraces()
        ? { integration: 'installed', installedExtensionVersion: this.#assertWhole(product) }
        : notInstalled;
    } catch {
      return brokenIntegration;
    }
  }

  #hasTraces(): boolean {
    const ours = [this.#bridgePath, this.#ownershipPath, ...wpsAppTypes.map((type) => this.#componentPath(type))];
    return ours.some((path) => this.#files.pathExists(path)) || countOwnedEntries(this.#readPublish() ?? none) > 0;
  }

  /**
   * Throws unless everything is as it was installed, and for this version of WPS. Returns the version of the add-ins.
   */
  #assertWhole(product: WpsProduct | undefined): string {
    const record = parseWpsOwnershipState(this.#readState(this.#ownershipPath));
    const { extensionVersion } = record;
    const { hostVersion } = parseWpsBridgeState(this.#readState(this.#bridgePath), [extensionVersion]);
    if (product && hostVersion !== `wps-${product.version}`) throw new AdapterError('WPS bridge state is invalid');
    const publish = this.#readPublish();
    if (!publish) throw new AdapterError('WPS publish manifest is missing');
    assertOwnedPublishEntries(publish, [extensionVersion]);
    if (countOwnedEntries(publish) !== wpsAppTypes.length) {
      throw new AdapterError('WPS publish manifest is missing owned entries');
    }
    for (const type of wpsAppTypes) {
      assertWpsComponentDigests(this.#files, this.#componentPath(type, extensionVersion), [record.fileDigests[type]]);
    }
    return extensionVersion;
  }

  /** Throws if a folder or entry with a name of ours fits none of the claims. */
  #assertOurs(publish: WpsPublishManifest, claims: readonly Claim[], refusal?: string): void {
    const versions = claims.map(({ extensionVersion }) => extensionVersion);
    assertOwnedPublishEntries(publish, versions, refusal);
    for (const version of versions) {
      const made = claims.filter(({ extensionVersion }) => extensionVersion === version);
      for (const type of wpsAppTypes) {
        const folder = this.#componentPath(type, version);
        if (!this.#files.pathExists(folder)) continue;
        const digests = made.map(({ fileDigests }) => fileDigests[type]);
        assertWpsComponentDigests(this.#files, folder, digests);
      }
    }
  }

  #selfTest(product: WpsProduct): void {
    this.#assertWhole(product);
    this.#files.preparePrivateDirectory(this.eventOutboxDirectory);
  }

  // ------------------------------------------------------------------------------- changes

  async #install(product: WpsProduct): Promise<void> {
    const source = readWpsAddinSource(this.#files, this.resource);
    this.#files.prepareApplicationDirectory(this.#jsAddonsDirectory);
    this.#files.prepareOwnFolders();
    const recorded = this.#readState(this.#ownershipPath);
    const record = recorded === null ? null : parseWpsOwnershipState(recorded);
    const made = { extensionVersion: wpsAddinVersion, fileDigests: digestsOf(source) };
    const claims = record ? [record, made] : [made];
    this.#mend(claims);
    const publish = this.#readPublish();
    this.#assertOurs(publish ?? none, claims, record ? undefined : 'WPS add-in namespace is occupied');
    const installationId = this.#readInstallationId(claims) ?? newInstallationId();

    const write = (path: string, content: string) => this.#files.writeIntegrationFileAtomic(path, content);
    const publishExistedBefore = record?.publishExistedBefore ?? publish !== null;
    const ownership = writeWpsOwnershipState({ ...made, publishExistedBefore });
    await this.#changeTogether(async () => {
      // Records first what is ours, so that an interrupted installation can be removed.
      if (!record) write(this.#ownershipPath, ownership);
      await this.#place(wpsAppTypes, source, () => {
        write(this.#publishPath, buildWpsPublishManifest(withOwnedEntries(publish ?? none, wpsAddinVersion)));
        const bridge = { installationId, hostVersion: `wps-${product.version}`, extensionVersion: wpsAddinVersion };
        write(this.#bridgePath, writeWpsBridgeState(bridge));
        write(this.#ownershipPath, ownership);
        this.#selfTest(product);
      });
    });
    if (record && record.extensionVersion !== wpsAddinVersion) {
      for (const folder of this.#foldersOf([record])) this.disk.removeFolder(this.#setAside(folder));
    }
  }

  /**
   * Recursive, so that each exchange encloses the next: when anything fails, all programs get their old add-in back.
   */
  async #place(
    [type, ...others]: readonly WpsAppType[],
    source: Readonly<Record<WpsAppType, WpsComponent>>,
    settle: () => void,
  ): Promise<void> {
    if (!type) return settle();
    const folder = this.#componentPath(type);
    const build = (next: string) => {
      this.disk.createFolder(next);
      for (const name of wpsComponentFiles) {
        this.#files.writeIntegrationFileAtomic(join(next, name), source[type][name]);
      }
    };
    const options = { names: namesBeside(folder), disk: this.disk, settle: () => this.#place(others, source, settle) };
    await swapFolder(folder, build, options);
  }

  /** Removes the record last, so that an interrupted removal can be repeated. */
  async #uninstall(): Promise<void> {
    if (!this.#hasTraces()) return;
    const record = parseWpsOwnershipState(this.#readState(this.#ownershipPath));
    const claims = [record, ...this.#claimOfThisBuild()];
    this.#mend(claims);
    const publish = this.#readPublish();
    this.#assertOurs(publish ?? none, claims);
    this.#readInstallationId(claims);

    const aside: (readonly [folder: string, to: string])[] = [];
    await this.#changeTogether(() => {
      try {
        if (publish) this.#writeWithoutOurs(publish, record);
        for (const folder of this.#foldersOf(claims)) aside.push([folder, this.#setAside(folder)]);
      } catch (error) {
        for (const [folder, to] of aside) this.disk.rename(to, folder);
        throw error;
      }
    });
    for (const [, to] of aside) this.disk.removeFolder(to);
    this.#files.removeIntegrationFile(this.#bridgePath);
    this.#files.removeIntegrationFile(this.#ownershipPath);
  }

  #writeWithoutOurs(publish: WpsPublishManifest, { publishExistedBefore }: WpsOwnershipState): void {
    const others = withoutOwnedEntries(publish);
    if (others.offline.length + others.online.length === 0 && !publishExistedBefore) {
      this.#files.removeIntegrationFile(this.#publishPath);
    } else if (countOwnedEntries(publish) > 0) {
      this.#files.writeIntegrationFileAtomic(this.#publishPath, buildWpsPublishManifest(others));
    }
  }

  #changeTogether(change: () => void | Promise<void>): Promise<void> {
    return this.#files.changeTogether([this.#publishPath, this.#bridgePath, this.#ownershipPath], change);
  }

  /** Cleans up after an interrupted installation. */
  #mend(claims: readonly Claim[]): void {
    for (const { extensionVersion } of claims) {
      for (const type of wpsAppTypes) {
        const folder = this.#componentPath(type, extensionVersion);
        mendSwap(folder, { names: namesBeside(folder), disk: this.disk });
      }
    }
  }

  /** Renames a folder before its removal, so that WPS never finds half an add-in. */
  #setAside(folder: string): string {
    const to = join(dirname(folder), namesBeside(folder)('', crypto.randomUUID()).next);
    this.disk.rename(folder, to);
    return to;
  }

  // ------------------------------------------------------------------------------- reading

  #componentPath(type: WpsAppType, version = wpsAddinVersion): string {
    return join(this.#jsAddonsDirectory, wpsAddinFolder(type, version));
  }

  #foldersOf(claims: readonly Claim[]): string[] {
    const folders = claims.flatMap(({ extensionVersion }) =>
      wpsAppTypes.map((type) => this.#componentPath(type, extensionVersion)),
    );
    return [...new Set(folders)].filter((folder) => this.#files.pathExists(folder));
  }

  /** Empty if the add-ins of this build cannot be read, since the installed ones can be removed all the same. */
  #claimOfThisBuild(): Claim[] {
    try {
      const fileDigests = digestsOf(readWpsAddinSource(this.#files, this.resource));
      return [{ extensionVersion: wpsAddinVersion, fileDigests }];
    } catch {
      return [];
    }
  }

  #readState(path: string): string | null {
    return this.#files.readOptionalBoundedText(path, stateLimit);
  }

  #readPublish(): WpsPublishManifest | null {
    const text = this.#files.readOptionalBoundedText(this.#publishPath, publishLimit);
    return text === null ? null : parseWpsPublishManifest(text);
  }

  #readInstallationId(claims: readonly Claim[]): string | null {
    const bridge = this.#readState(this.#bridgePath);
    if (bridge === null) return null;
    const versions = claims.map(({ extensionVersion }) => extensionVersion);
    return parseWpsBridgeState(bridge, versions).installationId;
  }
}

const none: WpsPublishManifest = { offline: [], online: [] };

const namesBeside = (folder: string) => stagingNames(`.${basename(folder)}`);
