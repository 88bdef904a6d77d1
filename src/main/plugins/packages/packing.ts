import { hash, type KeyObject, sign } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';
import { mainEntry, uiEntry } from '../base/installedPlugin.ts';
import { type PluginManifest, pluginApiVersion } from '../base/manifest.ts';
import { compareCodeUnits } from './digests.ts';
import {
  integrityFile,
  manifestFile,
  type PluginIntegrityManifest,
  type PluginPackageFile,
  signatureFile,
} from './packageFormat.ts';
import { catalogSignedMessage, packageSignedMessage } from './signatures.ts';

/** Makes packages and their catalog. The application itself only reads them. */

export interface SigningKey {
  readonly keyId: string;
  readonly privateKey: KeyObject;
}

const canonicalBytes = (value: unknown) => Buffer.from(canonicalizeJcs(value));

const signatureBytes = ({ keyId, privateKey }: SigningKey, message: Uint8Array) =>
  canonicalBytes({
    schemaVersion: 1,
    algorithm: 'ed25519',
    keyId,
    signature: sign(null, message, privateKey).toString('base64'),
  });

/** Returns all files of a package: the plugin's own, the list of their digests, and its signature. */
export function signPackage(
  manifest: PluginManifest,
  payload: readonly PluginPackageFile[],
  key: SigningKey,
): PluginPackageFile[] {
  const files = [{ path: manifestFile, bytes: canonicalBytes(manifest) }, ...payload].sort((a, b) =>
    compareCodeUnits(a.path, b.path),
  );
  return signList(listFiles(manifest, files), files, key);
}

function listFiles({ id, version }: PluginManifest, files: readonly PluginPackageFile[]): PluginIntegrityManifest {
  const has = (entry: string) => files.some(({ path }) => path === entry);
  return {
    schemaVersion: 1,
    packageFormat: 'vantrel-plugin',
    plugin: { id, version, apiVersion: pluginApiVersion },
    entrypoints: { ...(has(mainEntry) && { main: mainEntry }), ...(has(uiEntry) && { ui: uiEntry }) },
    files: files.map(({ path, bytes }) => ({ path, bytes: bytes.length, sha256: hash('sha256', bytes) })),
  };
}

export function signList(integrity: object, files: readonly PluginPackageFile[], key: SigningKey): PluginPackageFile[] {
  const list = canonicalBytes(integrity);
  const signature = signatureBytes(key, packageSignedMessage(key.keyId, list));
  return [{ path: integrityFile, bytes: list }, { path: signatureFile, bytes: signature }, ...files];
}

/** The signature file of a catalog. */
export const signCatalog = (catalogBytes: Uint8Array, key: SigningKey): Buffer =>
  signatureBytes(key, catalogSignedMessage(key.keyId, catalogBytes));

/**
 * The same files always give the same bytes. So nothing is compressed, and all dates are the earliest possible one,
 * which is the same in every time zone.
 */
export function archivePackage(files: readonly PluginPackageFile[]): Promise<Buffer> {
  const zip = new ZipFile();
  for (const { path, bytes } of files) {
    zip.addBuffer(Buffer.from(bytes), path, { mtime: new Date(0), mode: 0o100644, compress: false });
  }
  zip.end();
  return buffer(zip.outputStream);
}
