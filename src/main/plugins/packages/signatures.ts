import { createPublicKey, hash, KeyObject, verify } from 'node:crypto';
import { decodeBase64 } from '../../base/base64.ts';
import { PluginPackageV1Error } from './packageFormat.ts';

/**
 * Every signed message begins with one of these, so that the signature of a package is not valid for a catalog, and the
 * other way round.
 */
const domains = {
  package: 'vantrel-pal/signed-plugin-package-1',
  catalog: 'vantrel-pal/signed-plugin-catalog-1',
} as const;

const signedMessage = (kind: keyof typeof domains, keyId: string, signed: Uint8Array) =>
  Buffer.concat([Buffer.from(`${domains[kind]}\0${keyId}\0`), signed]);

/** `integrityBytes`: the list of digests, exactly as it stands in the package. */
export const packageSignedMessage = (keyId: string, integrityBytes: Uint8Array): Buffer =>
  signedMessage('package', keyId, integrityBytes);

export const catalogSignedMessage = (keyId: string, catalogBytes: Uint8Array): Buffer =>
  signedMessage('catalog', keyId, catalogBytes);

export function decodeSignature(text: string): Buffer {
  const signature = decodeBase64(text);
  if (signature?.length !== 64) throw new PluginPackageV1Error('INVALID_SIGNATURE', '插件包Ed25519签名编码无效');
  return signature;
}

export function importEd25519PublicKey(key: string | Uint8Array | KeyObject): KeyObject {
  try {
    const imported = key instanceof KeyObject ? key : importKey(key);
    if (imported.type === 'public' && imported.asymmetricKeyType === 'ed25519') return imported;
  } catch (error) {
    throw new PluginPackageV1Error('INVALID_TRUSTED_KEY', '宿主插件签名信任根无效', error);
  }
  const cause = new Error('信任根必须是Ed25519公钥');
  throw new PluginPackageV1Error('INVALID_TRUSTED_KEY', '宿主插件签名信任根无效', cause);
}

const publicPem = /^\s*-----BEGIN PUBLIC KEY-----[A-Za-z\d+/=\s]+-----END PUBLIC KEY-----\s*$/;

function importKey(key: string | Uint8Array): KeyObject {
  if (typeof key !== 'string') return createPublicKey({ key: Buffer.from(key), format: 'der', type: 'spki' });
  // `createPublicKey` would take a private key as well, and that would ship with the application.
  if (!publicPem.test(key)) throw new Error('信任根必须是Ed25519公钥');
  return createPublicKey(key);
}

/** The digest by which the application knows a trusted key. */
export const fingerprintOf = (key: KeyObject): string => hash('sha256', key.export({ format: 'der', type: 'spki' }));

export const isSignedBy = (key: KeyObject, message: Uint8Array, signature: Uint8Array): boolean =>
  verify(null, message, key, signature);
