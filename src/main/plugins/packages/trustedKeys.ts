/*
 * Turns configured signing keys into a map of imported Ed25519 keys, each compared with its
 * fingerprint. One bad entry refuses the whole map, with `INVALID_TRUST_ROOT`. The result has the
 * same type as the input, but its `publicKey` values are ready to verify with.
 */
import { sha256Digest } from '../../../shared/schemas.ts';
import { builtinDistributionManifest, type DistributionEntry } from '../base/distribution.ts';
import { FirstPartyRemoteDistributionError } from './catalog.ts';
import type { TrustedSigningKey, TrustedSigningKeys } from './packageFormat.ts';
import { fingerprintOf, importEd25519PublicKey } from './signatures.ts';
import { signingKeyIdPattern } from './trustRoots.ts';

const refusal = (message: string, cause?: unknown) =>
  new FirstPartyRemoteDistributionError('INVALID_TRUST_ROOT', null, message, cause);

/** Checks the keys and imports them once. Keys for packages must name the plugins that they may sign. */
export function buildTrustedKeyMap(
  keys: TrustedSigningKeys,
  entries: readonly DistributionEntry[] = builtinDistributionManifest,
  forPackages = false,
): TrustedSigningKeys {
  const remote = entries.filter(({ delivery }) => delivery === 'remote-optional').map(({ id }) => id);
  return new Map(
    [...keys].map(([keyId, { publicKey, publicKeySha256, allowedPluginIds }]) => {
      if (!signingKeyIdPattern.test(keyId) || !sha256Digest.safeParse(publicKeySha256).success) {
        throw refusal('官方插件签名公钥配置或指纹格式无效');
      }
      const imported = importPinned(publicKey, publicKeySha256);
      // Plugin ids given for a key outside packages are dropped, so a check that looks for an id
      // in this entry finds none.
      if (!forPackages) return [keyId, { publicKey: imported, publicKeySha256, allowedPluginIds: [] }];
      // An empty list is refused rather than read as permission for every plugin, and an id counts
      // only if its entry is delivered as `remote-optional`.
      const isBound =
        allowedPluginIds.length > 0 &&
        new Set(allowedPluginIds).size === allowedPluginIds.length &&
        allowedPluginIds.every((id) => remote.includes(id));
      if (!isBound) throw refusal('插件包签名公钥必须绑定明确的第一方插件 ID');
      return [keyId, { publicKey: imported, publicKeySha256, allowedPluginIds }];
    }),
  );
}

function importPinned(publicKey: TrustedSigningKey['publicKey'], fingerprint: string): TrustedSigningKey['publicKey'] {
  try {
    const key = importEd25519PublicKey(publicKey);
    if (fingerprintOf(key) === fingerprint) return key;
  } catch (error) {
    throw refusal('官方插件签名公钥或固定指纹无效', error);
  }
  // Thrown outside the `try`, so a mere mismatch is not caught above and wrapped as its own cause.
  throw refusal('官方插件签名公钥或固定指纹无效');
}
