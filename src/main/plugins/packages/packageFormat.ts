import type { KeyObject } from 'node:crypto';
import { z } from 'zod';
import { sha256Digest } from '../../../shared/schemas.ts';
import { CodedError } from '../../base/codedError.ts';
import { mainEntry, uiEntry } from '../base/installedPlugin.ts';
import { type PluginManifest, pluginIdSchema, signingKeyIdSchema, versionSchema } from '../base/manifest.ts';

/**
 * The format of a package: the plugin's own files below `payload/`, a list of all digests, and a signature of that
 * list.
 */

export const packageSchemaVersion = 1;
export const packageExtension = '.vantrel-plugin';
export const manifestFile = 'plugin.json';
export const integrityFile = 'integrity.json';
export const signatureFile = 'signature.json';

const kilobyte = 1024;
const megabyte = 1024 * kilobyte;

export const pluginPackageLimits = {
  maxSignedFiles: 512,
  /** Including the list and its signature. */
  maxFiles: 514,
  maxFileBytes: 8 * megabyte,
  maxTotalBytes: 64 * megabyte,
  maxPathBytes: 240,
  maxManifestBytes: 64 * kilobyte,
  maxIntegrityBytes: 512 * kilobyte,
  maxSignatureBytes: 8 * kilobyte,
} as const;

export interface PluginPackageFile {
  readonly path: string;
  readonly bytes: Uint8Array;
}

export const integritySchema = z.strictObject({
  schemaVersion: z.literal(packageSchemaVersion),
  packageFormat: z.literal('vantrel-plugin'),
  plugin: z.strictObject({ id: pluginIdSchema, version: versionSchema, apiVersion: z.int().min(0).max(10_000) }),
  entrypoints: z.strictObject({ main: z.literal(mainEntry).optional(), ui: z.literal(uiEntry).optional() }),
  files: z
    .array(
      z.strictObject({
        path: z.string().min(1).max(pluginPackageLimits.maxPathBytes),
        bytes: z.int().min(0).max(pluginPackageLimits.maxFileBytes),
        sha256: sha256Digest,
      }),
    )
    .min(1)
    .max(pluginPackageLimits.maxSignedFiles),
});
export type PluginIntegrityManifest = z.infer<typeof integritySchema>;

/** The signature file of a package or a catalog. */
export const signatureSchema = z.strictObject({
  schemaVersion: z.literal(packageSchemaVersion),
  algorithm: z.literal('ed25519'),
  keyId: signingKeyIdSchema,
  signature: z.string().regex(/^[A-Za-z0-9+/]+={0,2}$/),
});

export interface TrustedSigningKey {
  /** As PEM text, as DER bytes, or imported. */
  readonly publicKey: string | Uint8Array | KeyObject;
  /** Digest of the key as a SubjectPublicKeyInfo. */
  readonly publicKeySha256: string;
  readonly allowedPluginIds: readonly string[];
}

export type TrustedSigningKeys = ReadonlyMap<string, TrustedSigningKey>;

export interface VerifiedPluginPackage {
  readonly schemaVersion: typeof packageSchemaVersion;
  readonly manifest: PluginManifest;
  readonly integrity: PluginIntegrityManifest;
  readonly signer: { readonly keyId: string; readonly publicKeySha256: string };
}

type PluginPackageCode =
  | 'INVALID_PACKAGE'
  | 'INVALID_PATH'
  | 'DUPLICATE_PATH'
  | 'PACKAGE_TOO_LARGE'
  | 'MISSING_CONTROL_FILE'
  | 'INVALID_INTEGRITY'
  | 'INVALID_SIGNATURE'
  | 'UNSIGNED_FILE'
  | 'MISSING_SIGNED_FILE'
  | 'SIZE_MISMATCH'
  | 'HASH_MISMATCH'
  | 'UNTRUSTED_SIGNER'
  | 'INVALID_TRUSTED_KEY'
  | 'SIGNER_NOT_AUTHORIZED'
  | 'SIGNATURE_INVALID'
  | 'INVALID_MANIFEST'
  | 'IDENTITY_MISMATCH'
  | 'INVALID_HOST_CONTEXT'
  | 'API_INCOMPATIBLE'
  | 'APP_INCOMPATIBLE'
  | 'PLATFORM_INCOMPATIBLE';

export class PluginPackageV1Error extends CodedError<PluginPackageCode> {
  override readonly name = 'PluginPackageV1Error';
}
