import { verify } from 'node:crypto';
import { z } from 'zod';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';
import type { ContentServer } from '../../base/releaseSettings.ts';
import { isDistinct } from './fields.ts';

/** What the manifest of a family says of a pack. */
interface PackRef {
  packId: string;
  sha256: string;
  minClientVersion: string;
  /** Only packs of lines have a period of validity. */
  validFrom?: string;
  expiresAt?: string;
}

export interface ContentManifest {
  generatedAt: string;
  latest: PackRef;
  history: PackRef[];
  signature: { keyId: string; value: string };
}

/** How newer packs of a family are fetched and checked. */
export interface ContentChannel<Pack extends { packId: string }> {
  /** The family's name in error messages. */
  name: string;
  /** Name of its folder on the server and in the user's data. */
  folder: string;
  maxPackBytes: number;
  manifest: z.ZodType<ContentManifest>;
  /** Throws for a manifest that contradicts itself. */
  check(manifest: ContentManifest): void;
  pathOf(packId: string): string;
  validate(json: unknown): Pack;
  /** Error message for a manifest that is older than the active pack. */
  outdated: string;
  /** Refuses manifests from the future. */
  refusesFuture?: boolean;
  /** Looks for a new pack also when a new day begins. */
  isDaily?: boolean;
  /** Manifests are kept by their digest instead of the name of their pack. */
  keepsEachManifest?: boolean;
}

export const signature = z.strictObject({
  algorithm: z.literal('Ed25519'),
  keyId: z.string().min(1).max(64),
  value: z.string().min(1).max(256),
});

export const historyOf = <Ref extends z.ZodType>(ref: Ref) => z.array(ref).max(7);

/** Returns the manifest if it is signed with a known key. Whitespace and the order of properties do not matter. */
export function verifyManifest(
  json: unknown,
  { name, manifest: schema, check }: Pick<ContentChannel<never>, 'name' | 'manifest' | 'check'>,
  keys: ContentServer['keys'],
): ContentManifest {
  const manifest = schema.parse(json);
  const { signature, ...signed } = manifest;
  const key = keys.find(({ keyId }) => keyId === signature.keyId);
  if (!key) throw new Error(`${name} manifest 使用了客户端未预置的签名密钥`);
  const value = Buffer.from(signature.value, 'base64');
  if (value.length !== 64 || !verify(null, Buffer.from(canonicalizeJcs(signed)), key.publicKeyPem, value)) {
    throw new Error(`${name} manifest 签名无效`);
  }
  if (!isDistinct([manifest.latest, ...manifest.history].map(({ packId }) => packId))) {
    throw new Error(`${name} manifest 含重复 pack`);
  }
  check(manifest);
  return manifest;
}
