/*
 * Validates the public keys from the settings and turns them into maps by key id. Control enters
 * at `signingKeysOf`, which has the structure, the fingerprints and the plugin ids checked, then
 * looks at the server name, and only then builds the maps. Every refusal is a
 * `ProductPluginTrustRootsErrorV1`.
 */
import { z } from 'zod';
import { deepFreeze } from '../../../shared/json.ts';
import { sha256Digest } from '../../../shared/schemas.ts';
import type { PluginServer } from '../../base/releaseSettings.ts';
import { remoteOptionalPluginIds } from '../base/builtinManifests.ts';
import type { TrustedSigningKeys } from './packageFormat.ts';
import { fingerprintOf, importEd25519PublicKey } from './signatures.ts';

/** The public keys that the application was built with. Only what they have signed is valid. */

export const signingKeyIdPattern = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;

const keyId = z.string().regex(signingKeyIdPattern);
const signingKey = z.strictObject({ publicKeyPem: z.string().min(1).max(8192), publicKeySha256: sha256Digest });
/**
 * Unknown fields are refused at each level, so a misspelt one cannot pass unnoticed. Empty records
 * are still valid here; whether they are acceptable is decided in `validateProductTrustRoots`.
 */
const trustRootsSchema = z.strictObject({
  schemaVersion: z.literal(1),
  catalogSigningKeys: z.record(keyId, signingKey),
  packageSigningKeys: z.record(
    keyId,
    signingKey.extend({ allowedPluginIds: z.array(z.string().min(1).max(128)).min(1).max(128) }),
  ),
});
export type ProductTrustRoots = z.infer<typeof trustRootsSchema>;

export class ProductPluginTrustRootsErrorV1 extends Error {
  override readonly name = 'ProductPluginTrustRootsErrorV1';
}

/**
 * Sorting makes the order of the checks, and so the id that an error names, independent of the
 * order in the settings.
 */
const byId = <Value>(record: Record<string, Value>) =>
  Object.keys(record)
    .sort()
    .map((id) => [id, record[id]!] as const);

export function validateProductTrustRoots(
  roots: unknown,
  { requireConfigured = false }: { requireConfigured?: boolean } = {},
): ProductTrustRoots {
  const { success, data, error } = trustRootsSchema.safeParse(roots);
  if (!success) throw new ProductPluginTrustRootsErrorV1('正式插件公钥配置结构无效', { cause: error });
  const [catalogKeys, packageKeys] = [byId(data.catalogSigningKeys), byId(data.packageSigningKeys)];
  if (Boolean(catalogKeys.length) !== Boolean(packageKeys.length)) {
    throw new ProductPluginTrustRootsErrorV1('正式插件目录与插件包公钥必须同时配置或同时留空');
  }
  if (!catalogKeys.length && requireConfigured) {
    throw new ProductPluginTrustRootsErrorV1('正式插件目录与插件包公钥尚未配置');
  }
  // Catalog and package keys share this set, so one key cannot serve both purposes or stand under
  // two ids. Comparing the declared fingerprints is enough, because `isPinned` ties each of them
  // to its actual key.
  const fingerprints = new Set<string>();
  for (const [id, { publicKeyPem, publicKeySha256 }] of [...catalogKeys, ...packageKeys]) {
    if (fingerprints.has(publicKeySha256) || !isPinned(publicKeyPem, publicKeySha256)) {
      throw new ProductPluginTrustRootsErrorV1(`正式插件签名公钥无效：${id}`);
    }
    fingerprints.add(publicKeySha256);
  }
  // `sort` works in place, so the lists in the returned `data` are sorted too. It has to happen
  // before `deepFreeze`.
  const allowed = packageKeys.map(([, { allowedPluginIds }]) => allowedPluginIds.sort());
  if (!allowed.every((ids) => areDistinctMembers(ids, remoteOptionalPluginIds))) {
    throw new ProductPluginTrustRootsErrorV1('插件包公钥必须只绑定不重复的已审核远程插件 ID');
  }
  // Coverage counts over all package keys together: two keys may divide the ids between them, but
  // no id may be left without a key.
  if (packageKeys.length && !remoteOptionalPluginIds.every((id) => allowed.flat().includes(id))) {
    throw new ProductPluginTrustRootsErrorV1('正式插件包公钥没有覆盖完整的已审核远程插件集合');
  }
  return deepFreeze(data);
}

/**
 * For `['a', 'a']` the set has one member and the list two, so repetition fails even when `a` is
 * allowed.
 */
const areDistinctMembers = (ids: readonly string[], all: readonly string[]) =>
  new Set(ids).size === ids.length && ids.every((id) => all.includes(id));

/**
 * A key that cannot be imported counts as not matching, so the caller reports both cases with the
 * same message and the id.
 */
function isPinned(key: string, fingerprint: string): boolean {
  try {
    return fingerprintOf(importEd25519PublicKey(key)) === fingerprint;
  } catch {
    return false;
  }
}

export interface SigningKeyMaps {
  readonly catalogSigningKeys: TrustedSigningKeys;
  readonly packageSigningKeys: TrustedSigningKeys;
}

/**
 * Catalog keys carry no plugin ids, so they get an empty list and both maps have the same shape.
 */
export function toSigningKeyMaps({ catalogSigningKeys, packageSigningKeys }: ProductTrustRoots): SigningKeyMaps {
  const toMap = (
    keys: Record<string, { publicKeyPem: string; publicKeySha256: string; allowedPluginIds?: string[] }>,
  ) =>
    new Map(
      byId(keys).map(([id, { publicKeyPem, publicKeySha256, allowedPluginIds = [] }]) => [
        id,
        { publicKey: publicKeyPem, publicKeySha256, allowedPluginIds },
      ]),
    );
  return { catalogSigningKeys: toMap(catalogSigningKeys), packageSigningKeys: toMap(packageSigningKeys) };
}

/** Throws for settings that make the application fail at the start, or never find a plugin. */
export function signingKeysOf({ host, ...keys }: PluginServer): SigningKeyMaps {
  const roots = validateProductTrustRoots({ schemaVersion: 1, ...keys });
  // The name must survive parsing unchanged. `localhost:8443` does, while a path, capitals or the
  // default port `:443` would make the parsed host differ from the text.
  const isHost = host !== '' && URL.parse(`https://${host}/`)?.host === host;
  // Without keys the host does not matter. Looking at the catalog keys suffices, since validation
  // has shown that both kinds are present or both absent.
  if (Object.keys(keys.catalogSigningKeys).length && !isHost) {
    throw new ProductPluginTrustRootsErrorV1('正式插件分发服务器名无效');
  }
  return toSigningKeyMaps(roots);
}
