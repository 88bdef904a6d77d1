/*
 * Decides whether a downloaded plugin catalog may be used, and derives the one address each
 * package may have. `verifyCatalog` goes from the signature file to the signer's key, the
 * signature, the content and finally the right of each package signer. The content has to match
 * the distribution entries that ship with the app or are passed in, so a valid signature alone
 * cannot widen what a plugin may do. One bad entry refuses the whole catalog.
 */
import { hash } from 'node:crypto';
import { z } from 'zod';
import { deepFreeze } from '../../../shared/json.ts';
import { sha256Digest } from '../../../shared/schemas.ts';
import { canonicalizeJcs, decodeUtf8, parseCanonicalJson } from '../../base/canonicalJson.ts';
import { pluginServer } from '../../base/releaseSettings.ts';
import {
  builtinDistributionManifest,
  computeManifestSecurityProfile,
  type DistributionEntry,
  FirstPartyPluginDistributionError,
  requireDistributionEntry,
} from '../base/distribution.ts';
import { pluginManifestSchema } from '../base/manifest.ts';
import { PluginError } from '../base/pluginError.ts';
import { isSemver } from '../base/semver.ts';
import {
  packageExtension,
  pluginPackageLimits,
  signatureSchema,
  type TrustedSigningKey,
  type TrustedSigningKeys,
} from './packageFormat.ts';
import { catalogSignedMessage, decodeSignature, importEd25519PublicKey, isSignedBy } from './signatures.ts';
import { signingKeyIdPattern } from './trustRoots.ts';

/** The signed catalog of the plugins that the server offers, and the addresses of their packages. */

export const pluginDistributionBaseUrl = `https://${pluginServer.host}/updates/plugins/v1/`;
/**
 * The lifetime and the clock difference are in milliseconds: 86,400,000 and 300,000.
 */
export const catalogLimits = {
  maxBytes: 1024 * 1024,
  maxSignatureBytes: 8 * 1024,
  maxEntries: 128,
  maxLifetimeMs: 24 * 60 * 60_000,
  maxClockSkewMs: 5 * 60_000,
} as const;

/**
 * Unknown fields are refused at the levels spelled out here. The times are only limited in length
 * at this point; `assertCurrent` checks their form and order.
 */
const catalogSchema = z.strictObject({
  schemaVersion: z.literal(1),
  sequence: z.int().min(0),
  generatedAt: z.string().max(40),
  expiresAt: z.string().max(40),
  plugins: z
    .array(
      z.strictObject({
        manifest: pluginManifestSchema,
        manifestSecurityProfileSha256: sha256Digest,
        signerKeyId: z
          .string()
          .min(3)
          .max(96)
          .regex(/^[A-Za-z0-9][A-Za-z0-9._-]*$/),
        artifact: z.strictObject({
          url: z.string().min(1).max(2048),
          bytes: z.int().min(1).max(pluginPackageLimits.maxTotalBytes),
          sha256: sha256Digest,
        }),
      }),
    )
    .max(catalogLimits.maxEntries),
});

const catalogSignatureSchema = signatureSchema.extend({ keyId: z.string().regex(signingKeyIdPattern) });

export type PluginCatalog = z.infer<typeof catalogSchema>;
export type PluginCatalogEntry = PluginCatalog['plugins'][number];

/**
 * `sha256` is the hash of the exact bytes that were signed, not of the parsed object.
 */
export interface VerifiedCatalog extends Readonly<PluginCatalog> {
  readonly trust: 'verified';
  readonly sha256: string;
  readonly signer: { readonly keyId: string; readonly publicKeySha256: string };
}

type RemoteDistributionCode =
  | 'INVALID_CONFIGURATION'
  | 'TRUST_ROOT_UNCONFIGURED'
  | 'INVALID_TRUST_ROOT'
  | 'INVALID_SIGNATURE'
  | 'UNTRUSTED_CATALOG_SIGNER'
  | 'CATALOG_SIGNATURE_INVALID'
  | 'CATALOG_REPLAY'
  | 'STATE_UNAVAILABLE'
  | 'DOWNLOAD_FAILED'
  | 'HTTP_ERROR'
  | 'RESPONSE_TOO_LARGE'
  | 'RESPONSE_SIZE_MISMATCH'
  | 'RESPONSE_ORIGIN_MISMATCH'
  | 'CATALOG_NOT_LOADED'
  | 'CATALOG_EXPIRED'
  | 'PLUGIN_NOT_LISTED'
  | 'PACKAGE_SIGNER_UNAUTHORIZED'
  | 'PLUGIN_INCOMPATIBLE'
  | 'HASH_MISMATCH'
  | 'PACKAGE_IDENTITY_MISMATCH'
  | 'PACKAGE_SIGNATURE_MISMATCH'
  | 'PACKAGE_PROFILE_CHANGED';

export class FirstPartyRemoteDistributionError extends PluginError<RemoteDistributionCode> {
  override readonly name = 'FirstPartyRemoteDistributionError';
}

/**
 * `now` is in milliseconds since the epoch. Without `entries`, the built-in distribution manifest
 * applies.
 */
export interface CatalogTrust {
  readonly catalogSigningKeys: TrustedSigningKeys;
  readonly packageSigningKeys: TrustedSigningKeys;
  readonly now: number;
  readonly entries?: readonly DistributionEntry[];
}

/** Checks the signature before it parses anything of the catalog. */
export function verifyCatalog(
  catalogBytes: Uint8Array,
  signatureBytes: Uint8Array,
  trust: CatalogTrust,
): VerifiedCatalog {
  // The key id comes from the signature file and is no more than a claim. It selects one of the
  // pinned keys, and that key then has to confirm it, since the id goes into the signed message
  // together with the catalog.
  const { keyId, signature } = parseCatalogSignatureFile(signatureBytes);
  const trusted = trust.catalogSigningKeys.get(keyId);
  if (!trusted) throw refusal('UNTRUSTED_CATALOG_SIGNER', null, '官方插件目录签名者不属于宿主固定信任根');
  const key = importEd25519PublicKey(trusted.publicKey);
  if (!isSignedBy(key, catalogSignedMessage(keyId, catalogBytes), signature)) {
    throw refusal('CATALOG_SIGNATURE_INVALID', null, '官方插件目录 Ed25519 签名无效');
  }
  const catalog = parsePluginCatalog(catalogBytes, trust.now, trust.entries);
  // The returned keys are not needed here. The call is made for its error, so that a package
  // signer without the right is found now and not at the download.
  for (const entry of catalog.plugins) pinnedPackageSigner(entry, trust.packageSigningKeys);
  return deepFreeze({
    ...catalog,
    trust: 'verified',
    sha256: hash('sha256', catalogBytes),
    signer: { keyId, publicKeySha256: trusted.publicKeySha256 },
  });
}

const refusal = (...said: ConstructorParameters<typeof FirstPartyRemoteDistributionError>) =>
  new FirstPartyRemoteDistributionError(...said);

export function parseCatalogSignatureFile(bytes: Uint8Array): { keyId: string; signature: Buffer } {
  try {
    // Wrong UTF-8, a spelling that is not canonical, a wrong field and an undecodable signature
    // all end as INVALID_SIGNATURE, with the original error as the cause.
    const { keyId, signature } = catalogSignatureSchema.parse(parseCanonicalJson(decodeUtf8(bytes), 'not canonical'));
    return { keyId, signature: decodeSignature(signature) };
  } catch (error) {
    throw refusal('INVALID_SIGNATURE', null, '官方插件目录独立签名文件无效', error);
  }
}

export function pinnedPackageSigner(
  { manifest: { id }, signerKeyId }: PluginCatalogEntry,
  packageSigningKeys: TrustedSigningKeys,
): TrustedSigningKey {
  const key = packageSigningKeys.get(signerKeyId);
  // An unknown key and a known key without the right to this plugin get the same code. The id has
  // to be listed exactly; there are no patterns.
  if (key?.allowedPluginIds.includes(id)) return key;
  throw refusal('PACKAGE_SIGNER_UNAUTHORIZED', id, '插件目录指定的包签名者没有该插件的精确授权');
}

const invalid = (...said: ConstructorParameters<typeof FirstPartyPluginDistributionError>) =>
  new FirstPartyPluginDistributionError(...said);

/** Checks everything but the signature. */
export function parsePluginCatalog(
  bytes: Uint8Array,
  now: number,
  entries: readonly DistributionEntry[] = builtinDistributionManifest,
): PluginCatalog {
  // The size comes before decoding and parsing, so their cost stays bounded.
  if (bytes.length > catalogLimits.maxBytes) throw invalid('CATALOG_TOO_LARGE', null, '插件目录超过允许的大小');
  const { success, data: catalog, error } = catalogSchema.safeParse(readCatalog(bytes));
  if (!success) throw invalid('INVALID_CATALOG', null, '插件目录字段或插件清单不符合冻结合同', error);
  // The dates are checked before the plugins, so an expired catalog is reported as such even if an
  // entry is wrong too.
  assertCurrent(catalog, now);
  const seen = new Set<string>();
  for (const entry of catalog.plugins) {
    const { id } = entry.manifest;
    if (seen.has(id)) throw invalid('DUPLICATE_PLUGIN', id, '插件目录中存在重复插件');
    seen.add(id);
    assertReviewed(entry, entries);
  }
  return catalog;
}

function readCatalog(bytes: Uint8Array): unknown {
  let text: string;
  let value: unknown;
  let canonical: string;
  try {
    text = decodeUtf8(bytes);
    value = JSON.parse(text);
  } catch (error) {
    throw invalid('INVALID_CATALOG', null, '插件目录不是有效的 UTF-8 JSON', error);
  }
  try {
    canonical = canonicalizeJcs(value);
  } catch (error) {
    throw invalid('INVALID_CATALOG', null, '插件目录不能规范化', error);
  }
  // Compares the text with its canonical form. This also catches what parsing hides: of a key
  // given twice JSON.parse keeps the last, so {"a":1,"a":2} becomes {"a":2} and differs. It stands
  // outside the try blocks, which would otherwise rename the error.
  if (canonical !== text) throw invalid('CATALOG_NOT_CANONICAL', null, '插件目录必须使用 RFC 8785 规范格式');
  return value;
}

function assertCurrent({ generatedAt, expiresAt }: PluginCatalog, now: number): void {
  const [from, until] = [generatedAt, expiresAt].map((text) => {
    const time = Date.parse(text);
    // `Date.parse` takes many spellings, so the time is written out again and compared:
    // 2027-03-01T07:59:00Z would return with .000 and is refused. NaN has to be ruled out first,
    // because `toISOString` throws on it.
    if (Number.isNaN(time) || new Date(time).toISOString() !== text) {
      throw invalid('INVALID_CATALOG', null, '插件目录时间必须是规范 ISO 8601 UTC 格式');
    }
    return time;
  }) as [number, number];
  // A `now` of NaN would make both comparisons below false and let any date through, hence the
  // check for a finite number.
  if (!Number.isFinite(now) || until <= from || until - from > catalogLimits.maxLifetimeMs) {
    throw invalid('INVALID_CATALOG', null, '插件目录生效时间或有效期不合法');
  }
  // Only the start is lenient towards clocks that differ. The end is not: a catalog is expired
  // from the very millisecond in `expiresAt`.
  if (from > now + catalogLimits.maxClockSkewMs) throw invalid('CATALOG_NOT_YET_VALID', null, '插件目录尚未生效');
  if (until <= now) throw invalid('CATALOG_EXPIRED', null, '插件目录已过期');
}

function assertReviewed(entry: PluginCatalogEntry, entries: readonly DistributionEntry[]): void {
  const { manifest, manifestSecurityProfileSha256, artifact } = entry;
  const reviewed = requireDistributionEntry(manifest.id, entries);
  if (reviewed.delivery !== 'remote-optional') {
    throw invalid('INVALID_DELIVERY', manifest.id, '必装内核不能通过远程目录分发');
  }
  const profile = computeManifestSecurityProfile(manifest);
  // The profile is computed from the manifest and has to equal both the value stated in the entry
  // and the reviewed one. A manifest with one more permission fails even if the entry states its
  // new profile correctly.
  if (profile !== manifestSecurityProfileSha256 || profile !== reviewed.targetManifestSecurityProfileSha256) {
    throw invalid('CATALOG_SECURITY_PROFILE_CHANGED', manifest.id, '远程插件权限、依赖或安装策略偏离已审核合同');
  }
  assertPluginArtifactUrl(artifact.url, manifest.id, manifest.version, artifact.sha256, entries);
}

export function pluginArtifactUrl(
  pluginId: string,
  version: string,
  sha256: string,
  entries: readonly DistributionEntry[] = builtinDistributionManifest,
): string {
  const { delivery } = requireDistributionEntry(pluginId, entries);
  // Version and hash go into the path unescaped, so their form is checked before the address is
  // built. Plugins that are not delivered remotely have no address.
  if (delivery !== 'remote-optional' || !isSemver(version) || !sha256Digest.safeParse(sha256).success) {
    throw invalid('INVALID_ARTIFACT_IDENTITY', pluginId, '插件制品身份不合法');
  }
  // Holds nothing but the plugin's identity, for example packages/agent.codex/1.2.0/ followed by
  // 64 hex digits and the package extension. Another content thus means another address.
  return `${pluginDistributionBaseUrl}packages/${pluginId}/${version}/${sha256}${packageExtension}`;
}

export function assertPluginArtifactUrl(
  url: string,
  pluginId: string,
  version: string,
  sha256: string,
  entries: readonly DistributionEntry[] = builtinDistributionManifest,
): string {
  const expected = pluginArtifactUrl(pluginId, version, sha256, entries);
  const parsed = URL.parse(url);
  if (!parsed) throw invalid('INVALID_ARTIFACT_URL', pluginId, '插件下载地址无效');
  // The text has to match exactly, so a mere question mark at the end is refused. Comparing `href`
  // as well makes sure that URL parsing does not turn the expected text into something else.
  if (url !== expected || parsed.href !== expected) {
    throw invalid('INVALID_ARTIFACT_URL', pluginId, '插件下载地址不属于受信的固定来源');
  }
  return expected;
}
