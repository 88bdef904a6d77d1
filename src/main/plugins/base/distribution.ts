/*
 * Joins each plugin manifest with its ownership entry into a frozen list that tells how the plugin
 * is delivered, what its manifest becomes in a package, and the digest of that manifest. The join
 * runs once with the built-in tables while the module loads, so a contradiction there makes the
 * import fail. Entries keep the order of the ownership table, in which a plugin's required
 * dependencies have to stand before it; later code can thus walk the list once.
 * `requireDistributionEntry` looks up single entries and throws for an unknown id.
 */
import { hash } from 'node:crypto';
import { deepFreeze } from '../../../shared/json.ts';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';
import { builtinPluginManifests } from './builtinManifests.ts';
import { type PluginManifest, parsePluginManifest } from './manifest.ts';
import { type PluginOwnershipEntry, pluginOwnershipCatalog } from './ownership.ts';
import { PluginError } from './pluginError.ts';

/** Which plugins may travel as packages, and what each of them was reviewed for. */

type DistributionCode =
  | 'DUPLICATE_PLUGIN'
  | 'UNKNOWN_PLUGIN'
  | 'MISSING_PLUGIN'
  | 'INVALID_DELIVERY'
  | 'INVALID_STAGE'
  | 'INVALID_OWNERSHIP'
  | 'INVALID_DEPENDENCY'
  | 'INVALID_MIGRATION_STATE'
  | 'INVALID_ARTIFACT_IDENTITY'
  | 'INVALID_ARTIFACT_URL'
  | 'INVALID_CATALOG'
  | 'CATALOG_TOO_LARGE'
  | 'CATALOG_NOT_CANONICAL'
  | 'CATALOG_EXPIRED'
  | 'CATALOG_NOT_YET_VALID'
  | 'CATALOG_SECURITY_PROFILE_CHANGED';

export class FirstPartyPluginDistributionError extends PluginError<DistributionCode> {
  override readonly name = 'FirstPartyPluginDistributionError';
}

export interface DistributionEntry extends PluginOwnershipEntry {
  readonly delivery: 'bundled-required' | 'remote-optional';
  /** The manifest of the plugin as a part of the application. */
  readonly currentManifest: PluginManifest;
  /** Its manifest in a package. */
  readonly targetManifest: PluginManifest;
  readonly targetManifestSecurityProfileSha256: string;
}

/** Digest of a manifest, without the plugin's name and version. */
export function computeManifestSecurityProfile(manifest: PluginManifest): string {
  // The remaining fields all count, so one more permission gives another digest, while going from
  // 0.5.0 to 0.6.0 does not. The canonical form keeps the order of keys from mattering.
  const { displayName, version, ...profile } = manifest;
  return hash('sha256', canonicalizeJcs(profile));
}

/**
 * Joins the manifests with the table of ownership. Throws when a plugin is missing there, or the two contradict each
 * other.
 */
export function buildDistributionManifest(
  manifests: readonly PluginManifest[],
  ownership: readonly PluginOwnershipEntry[],
): readonly DistributionEntry[] {
  // Manifests leave this map once an entry claims them; what remains after the loop has no owner.
  const unowned = new Map<string, PluginManifest>();
  for (const manifest of manifests) {
    if (unowned.has(manifest.id)) throw invalid('DUPLICATE_PLUGIN', manifest.id, '插件清单 ID 重复');
    unowned.set(manifest.id, manifest);
  }
  const entries = new Map<string, DistributionEntry>();
  const ownedRoots = new Set<string>();
  for (const owned of ownership) {
    // Has to precede the lookup: the first entry already took the manifest, so a repeated id would
    // otherwise be reported as unknown.
    if (entries.has(owned.id)) throw invalid('DUPLICATE_PLUGIN', owned.id, '插件分发清单 ID 重复');
    const manifest = unowned.get(owned.id);
    if (!manifest) throw invalid('UNKNOWN_PLUGIN', owned.id, '分发清单包含未知插件');
    assertOwnershipEntry(owned);
    // Compares with earlier plugins only; a root repeated within one entry has already failed in
    // `assertOwnershipEntry`.
    if (owned.bundledResourceRoots.some((root) => ownedRoots.has(root))) {
      throw invalid('INVALID_OWNERSHIP', owned.id, '同一资源目录不能归属多个插件');
    }
    for (const root of owned.bundledResourceRoots) ownedRoots.add(root);
    assertDelivery(manifest, owned.stage);
    assertDependencies(manifest, entries);
    entries.set(owned.id, distributionEntry(manifest, owned));
    unowned.delete(owned.id);
  }
  for (const id of unowned.keys()) throw invalid('MISSING_PLUGIN', id, '现有插件没有分发归属');
  // Waits until the loop is done, because a consumer may stand later in the table than the plugin
  // that shares.
  for (const { id, sharedResourceConsumers = [] } of ownership) {
    if (sharedResourceConsumers.some((consumer) => consumer === id || !entries.has(consumer))) {
      throw invalid('INVALID_OWNERSHIP', id, '共享资源消费者必须是另一个已知插件');
    }
  }
  return deepFreeze([...entries.values()]);
}

/**
 * As constants, this and `isSourcePath` must be initialized before the module builds its own list
 * further down.
 */
const invalid = (...said: ConstructorParameters<typeof FirstPartyPluginDistributionError>) =>
  new FirstPartyPluginDistributionError(...said);

export function assertOwnershipEntry(entry: PluginOwnershipEntry): void {
  const { ownerPaths, bundledResourceRoots, retainedData, sharedResourceConsumers = [] } = entry;
  const paths = [...ownerPaths, ...bundledResourceRoots];
  // No list may repeat an item, and `paths` joins both kinds of path, so one path cannot be owner
  // path and resource root at once.
  const isSound =
    ownerPaths.length > 0 &&
    retainedData.length > 0 &&
    retainedData.every((item) => item !== '' && item === item.trim()) &&
    [retainedData, sharedResourceConsumers, paths].every((list) => new Set(list).size === list.length) &&
    paths.every(isSourcePath);
  if (!isSound) throw invalid('INVALID_OWNERSHIP', entry.id, '插件代码与资源归属路径不合法');
}

/**
 * The pattern allows dots, so `src/../etc` passes it and is stopped by the check of segments;
 * `src/a..b` remains valid.
 */
const isSourcePath = (path: string) =>
  /^(?:src|resources)\/[A-Za-z0-9._/-]+$/.test(path) &&
  !path.includes('//') &&
  !path.split('/').some((segment) => segment === '.' || segment === '..');

function assertDelivery(manifest: PluginManifest, stage: string): void {
  const { id, required, disableable, bundled } = manifest;
  if (required && (disableable || !bundled || stage !== 'core')) {
    throw invalid('INVALID_DELIVERY', id, '必装插件必须保持随应用安装');
  }
  if (!required && (!disableable || stage === 'core')) {
    throw invalid('INVALID_DELIVERY', id, '可选插件必须允许独立分发与停用');
  }
  // Only optional plugins get here with an unknown stage, as a required one outside `core` has
  // failed above.
  if (!['core', 'g8.3', 'g8.4', 'g8.5'].includes(stage)) {
    throw invalid('INVALID_STAGE', id, '插件迁移阶段不在冻结范围内');
  }
}

function assertDependencies(
  { id, required, dependencies }: PluginManifest,
  earlier: ReadonlyMap<string, DistributionEntry>,
): void {
  for (const dependency of dependencies.required) {
    const entry = earlier.get(dependency);
    if (!entry) throw invalid('INVALID_DEPENDENCY', id, '必需依赖必须在当前插件之前迁移');
    // A required plugin comes with the application and would otherwise depend on one that may be
    // absent.
    if (required && entry.delivery !== 'bundled-required') {
      throw invalid('INVALID_DEPENDENCY', id, '必装插件不能依赖可选远程插件');
    }
  }
}

function distributionEntry(manifest: PluginManifest, owned: PluginOwnershipEntry): DistributionEntry {
  const { required } = manifest;
  // Parsed again because the changed fields must still fit the rules of the manifest: a
  // `system-required` plugin that is not `required` is refused here.
  const targetManifest = parsePluginManifest({
    ...manifest,
    bundled: required,
    updatePolicy: required ? 'app-locked' : 'independent',
  });
  return {
    ...owned,
    delivery: required ? 'bundled-required' : 'remote-optional',
    currentManifest: parsePluginManifest(manifest),
    targetManifest,
    targetManifestSecurityProfileSha256: computeManifestSecurityProfile(targetManifest),
  };
}

/** Each plugin comes after those that it requires. */
export const builtinDistributionManifest = buildDistributionManifest(builtinPluginManifests, pluginOwnershipCatalog);

export function requireDistributionEntry(
  pluginId: string,
  entries: readonly DistributionEntry[] = builtinDistributionManifest,
): DistributionEntry {
  const entry = entries.find(({ id }) => id === pluginId);
  if (!entry) throw invalid('UNKNOWN_PLUGIN', pluginId, '没有受信的第一方插件分发条目');
  return entry;
}
