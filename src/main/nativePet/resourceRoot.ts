/*
 * Decides which folder the pets are read from. An installed plugin comes first: its identity is
 * checked, then the position of its folder, then the whole file tree. A failure on that path
 * throws and does not lead to the bundled pets. Without a plugin, the caller's flag chooses
 * between the bundled folder, whose content is not examined here, and a null root.
 */
import { isAbsolute, relative, resolve, sep } from 'node:path';
import { type NativePetId, nativePetIds } from '../../shared/nativePets.ts';
import { canonicalizeJcs } from '../base/canonicalJson.ts';
import {
  nativePetPayloadDirectory,
  nativePetResourceError,
  type PluginPackageFile,
  verifyNativePetFiles,
} from './resourceTree.ts';

/**
 * Lookups and comparisons use this constant, not the id that the installed plugin reports about
 * itself.
 */
const resourcePluginId = 'native-pet.codex-surfaces';

interface InstalledPluginSnapshot {
  pluginId: string;
  current: { pluginId: string; manifest: object; packageDirectory: string; installId: string; version: string };
}

/** Access to the installed plugins, and to what this release expects of them. */
export interface PluginPackages {
  /**
   * Null means not installed, and is the only result that leads to the bundled or missing answer.
   */
  readInstalledPlugin(pluginId: string): Promise<InstalledPluginSnapshot | null>;
  requireDistributionEntry(pluginId: string): { targetManifest: object; targetManifestSecurityProfileSha256: string };
  /**
   * The result is compared as a string with `targetManifestSecurityProfileSha256`, so both need
   * the same format.
   */
  computeManifestSecurityProfile(manifest: object): string;
  generateReviewedEntryModule(pluginId: string): Uint8Array;
}

type NativePetResourceRootResolution = Readonly<
  | {
      source: 'verified-plugin';
      pluginId: string;
      installId: string;
      pluginVersion: string;
      rootDirectory: string;
      petIds: readonly NativePetId[];
      assetBytes: number;
    }
  | { source: 'bundled'; rootDirectory: string }
  | { source: 'missing'; rootDirectory: null }
>;

/** Finds the pet packages. Throws if an installed plugin has invalid ones, instead of using those of this build. */
export async function resolveNativePetResourceRoot(given: {
  bundledRootDirectory: string;
  allowBundledFallback: boolean;
  plugins: PluginPackages;
}): Promise<NativePetResourceRootResolution> {
  const { bundledRootDirectory, allowBundledFallback, plugins } = given;
  // Checked even if a plugin is going to be used, so a wrong argument fails regardless of what is
  // installed.
  if (!isAbsolute(bundledRootDirectory)) {
    throw nativePetResourceError('INVALID_RESOURCE_ROOT', '原生宠物回退资源目录必须是绝对路径');
  }
  const installed = await plugins.readInstalledPlugin(resourcePluginId);
  // The function called here is synchronous. What it throws becomes a rejection, because this
  // function is async.
  if (installed) return nativePetResourcesFromPlugin(installed, plugins);
  return Object.freeze(
    allowBundledFallback
      ? { source: 'bundled', rootDirectory: bundledRootDirectory }
      : { source: 'missing', rootDirectory: null },
  );
}

function nativePetResourcesFromPlugin(
  { pluginId, current }: InstalledPluginSnapshot,
  plugins: PluginPackages,
): NativePetResourceRootResolution {
  const entry = plugins.requireDistributionEntry(resourcePluginId);
  // The id is stated both in the snapshot and in its current installation, and both have to agree
  // with ours.
  const isReviewed =
    pluginId === resourcePluginId &&
    current.pluginId === resourcePluginId &&
    plugins.computeManifestSecurityProfile(current.manifest) === entry.targetManifestSecurityProfileSha256;
  if (!isReviewed) {
    throw nativePetResourceError('INVALID_PLUGIN_IDENTITY', '已安装插件不是经过审核的原生宠物资源插件');
  }
  const rootDirectory = resolve(current.packageDirectory, nativePetPayloadDirectory);
  const inside = relative(current.packageDirectory, rootDirectory);
  // `resolve` would complete a relative package directory from the working directory, so that is
  // refused. For `/p` the inner path is `payload/native-pets`, which passes. On Windows,
  // `relative` gives an absolute path between two drives. Comparing the whole first segment with
  // `..` avoids refusing a folder whose name merely begins with two dots.
  if (!isAbsolute(current.packageDirectory) || isAbsolute(inside) || inside.split(sep)[0] === '..') {
    throw nativePetResourceError('INVALID_RESOURCE_ROOT', '原生宠物资源目录超出已验证插件包');
  }
  const files = verifyNativePetResourceTree(rootDirectory, plugins);
  // Leaves out `plugin.json` and `payload/main.mjs`, so `assetBytes` counts the files of the pets,
  // including their manifests.
  const assets = files.filter(({ path }) => path.startsWith(`${nativePetPayloadDirectory}/`));
  return Object.freeze({
    source: 'verified-plugin',
    pluginId: resourcePluginId,
    installId: current.installId,
    pluginVersion: current.version,
    rootDirectory,
    petIds: nativePetIds,
    assetBytes: assets.reduce((sum, { bytes }) => sum + bytes.length, 0),
  });
}

/** All files of the plugin: the pets, and two files that we generate to compare. */
function verifyNativePetResourceTree(root: string, plugins: PluginPackages): readonly PluginPackageFile[] {
  // The first two entries below are built from the expected release data, not read from the
  // package. The canonical form makes the bytes independent of the order of keys in the manifest.
  const { targetManifest } = plugins.requireDistributionEntry(resourcePluginId);
  return Object.freeze([
    { path: 'plugin.json', bytes: Buffer.from(canonicalizeJcs(targetManifest)) },
    { path: 'payload/main.mjs', bytes: plugins.generateReviewedEntryModule(resourcePluginId) },
    ...verifyNativePetFiles(root),
  ]);
}
