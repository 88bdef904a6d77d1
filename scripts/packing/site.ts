import { hash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { canonicalizeJcs } from '../../src/main/base/canonicalJson.ts';
import { pluginServer } from '../../src/main/base/releaseSettings.ts';
import { remoteOptionalPluginIds } from '../../src/main/plugins/base/builtinManifests.ts';
import { requireDistributionEntry } from '../../src/main/plugins/base/distribution.ts';
import type { PluginManifest } from '../../src/main/plugins/base/manifest.ts';
import { compareSemver } from '../../src/main/plugins/base/semver.ts';
import { readPluginArchive } from '../../src/main/plugins/packages/archive.ts';
import {
  catalogLimits,
  type PluginCatalog,
  type PluginCatalogEntry,
  parsePluginCatalog,
  pluginArtifactUrl,
  pluginDistributionBaseUrl,
  verifyCatalog,
} from '../../src/main/plugins/packages/catalog.ts';
import { type PluginPackageFile, packageExtension } from '../../src/main/plugins/packages/packageFormat.ts';
import { archivePackage, signCatalog, signPackage } from '../../src/main/plugins/packages/packing.ts';
import { signingKeysOf } from '../../src/main/plugins/packages/trustRoots.ts';
import { verifyPluginPackage } from '../../src/main/plugins/packages/verifyPackage.ts';
import { Hindrance, root } from '../setup.mjs';
import type { MakerKeys } from './keys.ts';
import { payloadOf } from './payloads.ts';

/** The folder that a web server offers to all pets. All that goes in is first checked as in the application. */
export class Site {
  readonly #folder: string;
  readonly #keys: MakerKeys;
  readonly #trusted = signingKeysOf(pluginServer);

  constructor(folder: string, keys: MakerKeys) {
    this.#folder = folder;
    this.#keys = keys;
  }

  /** Packs every plugin, in its version from `versions` or else the one that is offered already. */
  async pack(versions: ReadonlyMap<string, string>, now: number): Promise<PluginCatalog> {
    const offered = this.#offered();
    const plugins: PluginCatalogEntry[] = [];
    for (const id of remoteOptionalPluginIds) {
      const before = offered?.find(({ manifest }) => manifest.id === id);
      plugins.push(await this.#packPlugin(id, versions.get(id), before));
    }
    return this.#offer(plugins, now);
  }

  /** Signs the catalog again, with the same packages. */
  sign(now: number): PluginCatalog {
    const offered = this.#offered();
    if (!offered) throw new Hindrance('Nothing has been packed into that folder yet.');
    return this.#offer(offered, now);
  }

  #offered(): PluginCatalogEntry[] | undefined {
    const path = join(this.#folder, 'catalog.json');
    if (!existsSync(path)) return undefined;
    const bytes = readFileSync(path);
    try {
      return parsePluginCatalog(bytes, Date.parse(JSON.parse(bytes.toString()).generatedAt)).plugins;
    } catch (error) {
      const { pluginId } = error as { pluginId?: string };
      throw pluginId ? misfit(pluginId) : error;
    }
  }

  async #packPlugin(id: string, wanted?: string, before?: PluginCatalogEntry): Promise<PluginCatalogEntry> {
    const { targetManifest, targetManifestSecurityProfileSha256 } = requireDistributionEntry(id);
    const version = wanted ?? before?.manifest.version ?? targetManifest.version;
    const manifest = { ...targetManifest, version };
    const files = signPackage(manifest, await payloadOf(id, version), this.#keys.package);
    const archive = await archivePackage(files);
    const sha256 = hash('sha256', archive);
    if (before && before.artifact.sha256 !== sha256) {
      const offered = join(this.#folder, before.artifact.url.slice(pluginDistributionBaseUrl.length));
      if (fixedPartsOf(await readPluginArchive(offered)) !== fixedPartsOf(files)) throw misfit(id);
      assertNewer(before.manifest, version);
    }
    const url = pluginArtifactUrl(id, version, sha256);
    await this.#store(url.slice(pluginDistributionBaseUrl.length), archive);
    return {
      manifest,
      manifestSecurityProfileSha256: targetManifestSecurityProfileSha256,
      signerKeyId: this.#keys.package.keyId,
      artifact: { url, bytes: archive.length, sha256 },
    };
  }

  async #store(name: string, archive: Uint8Array): Promise<void> {
    const path = join(this.#folder, name);
    mkdirSync(dirname(path), { recursive: true });
    const unchecked = join(dirname(path), `unchecked${packageExtension}`);
    writeFileSync(unchecked, archive);
    await verifyPluginPackage(await readPluginArchive(unchecked), {
      appVersion: JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version,
      platform: 'linux',
      trustedKeys: this.#trusted.packageSigningKeys,
    });
    renameSync(unchecked, path);
  }

  #offer(plugins: PluginCatalogEntry[], now: number): PluginCatalog {
    const generatedAt = new Date(now).toISOString();
    const expiresAt = new Date(now + catalogLimits.maxLifetimeMs).toISOString();
    // The time as sequence number grows with every catalog, also in a new folder.
    const catalog = { schemaVersion: 1 as const, sequence: now, generatedAt, expiresAt, plugins };
    const bytes = Buffer.from(canonicalizeJcs(catalog));
    const signature = signCatalog(bytes, this.#keys.catalog);
    verifyCatalog(bytes, signature, { ...this.#trusted, now });
    writeFileSync(join(this.#folder, 'catalog.json'), bytes);
    writeFileSync(join(this.#folder, 'catalog.sig.json'), signature);
    return catalog;
  }
}

/** Pets refuse a different package with a version that they have already. */
function assertNewer({ id, version: offered }: PluginManifest, version: string): void {
  const order = compareSemver(version, offered);
  if (order > 0) return;
  throw new Hindrance(
    order < 0
      ? `${id} has been offered as ${offered} already, and nobody goes back to ${version}.`
      : `${id} has changed since ${version} was packed. Give it a later version: ${id}@…`,
  );
}

/** What pets know of a package by heart: its file names, the manifests for other programs and the keys for texts. */
const fixedPartsOf = (files: readonly PluginPackageFile[]): string =>
  files
    .map(({ path, bytes }) => (/application-resources.*manifest|signing-keys/.test(path) ? path + bytes : path))
    .toSorted()
    .join();

const misfit = (pluginId: string) =>
  new Hindrance(
    `Pets of an earlier release would refuse the new ${pluginId}. Give this release a server name and a folder of its\n` +
      'own, and raise "version" in src/main/plugins/base/builtinManifests.ts, or nobody is offered the new packages.\n' +
      'The catalog of an earlier release is signed with the sources of that release.',
  );
