import { mkdtemp, readdir } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { patientDisk } from '../../base/disk.ts';
import type { Log } from '../../base/log.ts';
import { SerialQueue } from '../../base/serialQueue.ts';
import {
  builtinDistributionManifest,
  computeManifestSecurityProfile,
  type DistributionEntry,
  requireDistributionEntry,
} from '../base/distribution.ts';
import type { PluginInstallResult } from '../base/installedPlugin.ts';
import { type PluginPlatform, pluginPlatforms } from '../base/manifest.ts';
import { isSemver, isVersionInRange } from '../base/semver.ts';
import { PluginStorageManager, type PluginStorageScope } from '../base/storage.ts';
import {
  assertPluginArtifactUrl,
  catalogLimits,
  FirstPartyRemoteDistributionError,
  type PluginCatalogEntry,
  pinnedPackageSigner,
  pluginDistributionBaseUrl,
  type VerifiedCatalog,
  verifyCatalog,
} from './catalog.ts';
import { persistMonotonicCatalog } from './catalogMemory.ts';
import { DistributionServer, writeVerifiedArchive } from './distributionServer.ts';
import type { PluginInstaller } from './install/installer.ts';
import { packageExtension, type TrustedSigningKey, type VerifiedPluginPackage } from './packageFormat.ts';
import { buildTrustedKeyMap } from './trustedKeys.ts';
import type { SigningKeyMaps } from './trustRoots.ts';

const distributionRequestTimeoutMs = 15_000;
const distributionMaxTimeoutMs = 60_000;
const downloadPrefix = '.download-';

export interface RemoteDistributionGiven extends SigningKeyMaps {
  readonly stateRootDirectory: string;
  readonly appVersion: string;
  readonly platform: PluginPlatform;
  readonly installer: Pick<PluginInstaller, 'installArchiveForPlugin'>;
  readonly log: Pick<Log, 'logError'>;
  readonly entries?: readonly DistributionEntry[];
  readonly fetchImpl?: typeof globalThis.fetch;
  readonly clock?: Pick<Clock, 'now'>;
  readonly timeoutMs?: number;
}

const refusal = (...said: ConstructorParameters<typeof FirstPartyRemoteDistributionError>) =>
  new FirstPartyRemoteDistributionError(...said);

/**
 * Downloads the catalog of plugins, and the plugins in it. When the server fails, the last valid catalog stays in use.
 */
export class FirstPartyRemoteDistribution {
  readonly #host: { readonly appVersion: string; readonly platform: PluginPlatform };
  readonly #keys: SigningKeyMaps;
  readonly #installer: RemoteDistributionGiven['installer'];
  readonly #entries: readonly DistributionEntry[];
  readonly #clock: Pick<Clock, 'now'>;
  readonly #server: DistributionServer;
  readonly #log: RemoteDistributionGiven['log'];
  readonly #downloads: string;
  readonly #memory: PluginStorageScope;
  readonly #queue = new SerialQueue();
  #catalog: VerifiedCatalog | null = null;

  constructor(given: RemoteDistributionGiven) {
    const { stateRootDirectory, appVersion, platform, catalogSigningKeys, packageSigningKeys, log } = given;
    const { timeoutMs = distributionRequestTimeoutMs, clock = systemClock } = given;
    const isTimeout = Number.isInteger(timeoutMs) && timeoutMs >= 1 && timeoutMs <= distributionMaxTimeoutMs;
    if (!isAbsolute(stateRootDirectory) || !isSemver(appVersion) || !pluginPlatforms.includes(platform) || !isTimeout) {
      throw refusal('INVALID_CONFIGURATION', null, '官方插件分发宿主配置无效');
    }
    if (!catalogSigningKeys.size || !packageSigningKeys.size) {
      throw refusal('TRUST_ROOT_UNCONFIGURED', null, '尚未配置宿主固定的官方插件签名公钥');
    }
    this.#host = { appVersion, platform };
    this.#entries = given.entries ?? builtinDistributionManifest;
    this.#keys = {
      catalogSigningKeys: buildTrustedKeyMap(catalogSigningKeys, this.#entries, false),
      packageSigningKeys: buildTrustedKeyMap(packageSigningKeys, this.#entries, true),
    };
    this.#installer = given.installer;
    this.#log = log;
    this.#clock = clock;
    this.#server = new DistributionServer({ fetch: given.fetchImpl ?? globalThis.fetch, timeoutMs });
    this.#downloads = join(stateRootDirectory, 'downloads');
    const storage = new PluginStorageManager({ rootDirectory: stateRootDirectory, clock, log });
    this.#memory = storage.scope('host.first-party-remote-distribution', 1);
  }

  /** The application quits, and does not wait for the server. */
  end(): void {
    this.#server.end();
  }

  /** The last valid catalog. It may have expired. */
  currentCatalog(): VerifiedCatalog | null {
    return this.#catalog;
  }

  refreshCatalog(): Promise<VerifiedCatalog> {
    return this.#queue.run(async () => {
      const { maxBytes, maxSignatureBytes } = catalogLimits;
      const bytes = await this.#server.requestBytes(`${pluginDistributionBaseUrl}catalog.json`, maxBytes);
      const signature = await this.#server.requestBytes(
        `${pluginDistributionBaseUrl}catalog.sig.json`,
        maxSignatureBytes,
      );
      const trust = { ...this.#keys, now: this.#clock.now(), entries: this.#entries };
      const catalog = verifyCatalog(bytes, signature, trust);
      await persistMonotonicCatalog(catalog, this.#memory);
      this.#catalog = catalog;
      return catalog;
    });
  }

  /** Does not start the plugin. */
  downloadAndInstall(pluginId: string): Promise<PluginInstallResult> {
    return this.#queue.run(() => {
      const entry = this.#offered(pluginId);
      const reviewed = requireDistributionEntry(pluginId, this.#entries);
      const key = pinnedPackageSigner(entry, this.#keys.packageSigningKeys);
      const { appVersion, platform } = this.#host;
      const { manifest, artifact } = entry;
      if (!isVersionInRange(appVersion, manifest.appVersion) || !manifest.platforms.includes(platform)) {
        throw refusal('PLUGIN_INCOMPATIBLE', pluginId, '插件不兼容当前桌宠版本或操作系统');
      }
      const url = assertPluginArtifactUrl(artifact.url, pluginId, manifest.version, artifact.sha256, this.#entries);
      return this.#withDownloadFolder(async (folder) => {
        const archive = join(folder, `${pluginId}${packageExtension}`);
        await writeVerifiedArchive(await this.#server.request(url, artifact.bytes, pluginId), archive, entry);
        return this.#installer.installArchiveForPlugin(archive, pluginId, (verified) =>
          assertVerifiedPackage(verified, entry, reviewed, key),
        );
      });
    });
  }

  #offered(pluginId: string): PluginCatalogEntry {
    if (!this.#catalog) throw refusal('CATALOG_NOT_LOADED', pluginId, '请先获取经过验签的官方插件目录');
    if (Date.parse(this.#catalog.expiresAt) <= this.#clock.now()) {
      throw refusal('CATALOG_EXPIRED', pluginId, '已缓存的官方插件目录已经过期');
    }
    const entry = this.#catalog.plugins.find(({ manifest }) => manifest.id === pluginId);
    if (!entry) throw refusal('PLUGIN_NOT_LISTED', pluginId, '官方目录没有该插件');
    return entry;
  }

  async #withDownloadFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
    await patientDisk.createFolder(this.#downloads);
    await patientDisk.setMode(this.#downloads, 0o700);
    try {
      return await work(await mkdtemp(join(this.#downloads, downloadPrefix)));
    } finally {
      await this.#removeDownloads();
    }
  }

  /** Also those that a killed process has left. */
  async #removeDownloads(): Promise<void> {
    try {
      for (const name of await readdir(this.#downloads)) {
        if (name.startsWith(downloadPrefix)) await patientDisk.removeFolder(join(this.#downloads, name));
      }
    } catch (error) {
      this.#log.logError('plugins.downloadStays', error);
    }
  }
}

/** Throws unless the package is the one in the catalog, and declares no more than was reviewed. */
function assertVerifiedPackage(
  { manifest, signer }: VerifiedPluginPackage,
  offered: PluginCatalogEntry,
  reviewed: DistributionEntry,
  key: TrustedSigningKey,
): void {
  const { id, version } = offered.manifest;
  if (manifest.id !== id || manifest.version !== version) {
    throw refusal('PACKAGE_IDENTITY_MISMATCH', id, '已签名插件包身份与官方目录不一致');
  }
  if (signer.keyId !== offered.signerKeyId || signer.publicKeySha256 !== key.publicKeySha256) {
    throw refusal('PACKAGE_SIGNATURE_MISMATCH', id, '插件包签名者与官方目录不一致');
  }
  if (computeManifestSecurityProfile(manifest) !== reviewed.targetManifestSecurityProfileSha256) {
    throw refusal('PACKAGE_PROFILE_CHANGED', id, '插件包权限画像偏离已审核合同');
  }
}
