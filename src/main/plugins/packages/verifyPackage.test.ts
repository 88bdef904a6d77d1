/*
 * Builds one properly signed package and shows that the verifier accepts it, then changes the
 * host, the files or the signed list and expects a certain error code. Cases that edit files keep
 * the old signature, while cases that edit the list sign it again, so they reach the checks on its
 * content. Several cases also fix the order of the checks, because their input breaks more than
 * one rule.
 */
import { generateKeyPairSync } from 'node:crypto';
import { expect, test } from 'vitest';
import { requireDistributionEntry } from '../base/distribution.ts';
import { pluginPackageDigest } from './digests.ts';
import type { PluginIntegrityManifest, PluginPackageFile, TrustedSigningKey } from './packageFormat.ts';
import { signList, signPackage } from './packing.ts';
import { fingerprintOf } from './signatures.ts';
import { type PackageHost, verifyPluginPackage } from './verifyPackage.ts';

const pluginId = 'builtin.rest-screen';
const manifest = requireDistributionEntry(pluginId).targetManifest;
const maker = { keyId: 'maker', ...generateKeyPairSync('ed25519') };
/**
 * It has the same key id but another pair, so the lookup finds a key and only the signature itself
 * fails.
 */
const stranger = { keyId: 'maker', ...generateKeyPairSync('ed25519') };

const trust = (fields: Partial<TrustedSigningKey> = {}): PackageHost => ({
  appVersion: '0.5.0',
  platform: 'linux',
  trustedKeys: new Map([
    ['maker', { publicKey: maker.publicKey, publicKeySha256: '', allowedPluginIds: [pluginId], ...fields }],
  ]),
});

/**
 * The content defaults to the path, which gives files with different paths different bytes.
 */
const file = (path: string, text = path) => ({ path, bytes: Buffer.from(text) });
const payload = [file('payload/main.mjs'), file('payload/pictures/a.b_c-d/e.png')];
/**
 * Later tests rely on the order: the list of digests comes first, and what `signList` gets again
 * starts at index 2.
 */
const files = signPackage(manifest, payload, maker);

test('a genuine package is believed, with the key that signed it', async () => {
  const verified = await verifyPluginPackage(files, trust());
  expect(verified.manifest).toEqual(manifest);
  expect(verified.integrity.entrypoints).toEqual({ main: 'payload/main.mjs' });
  // The fingerprint is calculated from the key that verified the signature, not copied from the
  // host's map.
  expect(verified.signer).toEqual({ keyId: 'maker', publicKeySha256: fingerprintOf(maker.publicKey) });
  // The digest depends on which files there are, not on their order.
  expect(await pluginPackageDigest([...files].reverse())).toBe(await pluginPackageDigest(files));
  expect(await pluginPackageDigest(files.slice(1))).not.toBe(await pluginPackageDigest(files));
});

/**
 * If nothing is thrown, the verified package itself comes back, so a failed expectation shows what
 * was accepted.
 */
const refusalOf = async (given: readonly PluginPackageFile[], host = trust()) => {
  const error = await verifyPluginPackage(given, host).catch((error: unknown) => error);
  return (error as { code?: string }).code ?? error;
};

// The last two cases fail for different reasons: a private key does not match the PEM pattern, and
// an X25519 key is public but of the wrong type.
test.each<[string, Partial<PackageHost>]>([
  ['INVALID_HOST_CONTEXT', { platform: 'plan9' }],
  ['APP_INCOMPATIBLE', { appVersion: '99.0.0' }],
  ['UNTRUSTED_SIGNER', { trustedKeys: new Map() }],
  ['SIGNER_NOT_AUTHORIZED', trust({ allowedPluginIds: ['builtin.desktop-archive'] })],
  ['SIGNATURE_INVALID', trust({ publicKey: stranger.publicKey })],
  ['INVALID_TRUSTED_KEY', trust({ publicKey: maker.privateKey.export({ format: 'pem', type: 'pkcs8' }) })],
  ['INVALID_TRUSTED_KEY', trust({ publicKey: generateKeyPairSync('x25519').publicKey })],
])('%s', async (code, host) => {
  expect(await refusalOf(files, { ...trust(), ...host })).toBe(code);
});

/**
 * Only the bytes of one file change; the list and the signature are not made anew to fit them.
 */
const edit = (path: string, change: (text: string) => string) =>
  files.map((one) => (one.path === path ? file(path, change(Buffer.from(one.bytes).toString())) : one));

// The 515 files also have an invalid path, so this case shows that the number is checked first.
// Capitals keep the length of `main.mjs`, so the hash must catch them, while one more semicolon
// already fails on size. Cutting 8 of the 88 Base64 characters of a signature leaves 80, too few
// for 64 bytes. The list with `apiVersion` 2 must fail on its signature, before its version is
// judged.
test.each<[string, string, readonly PluginPackageFile[]]>([
  ['a file too many', 'PACKAGE_TOO_LARGE', Array(515).fill(file('../'))],
  ['a path that leads out', 'INVALID_PATH', [...files, file('payload/../../x')]],
  ['a path in capitals', 'INVALID_PATH', [...files, file('payload/README.md')]],
  ['a stranger at the root', 'INVALID_PATH', [...files, file('readme.md')]],
  ['a path that comes twice', 'DUPLICATE_PATH', [...files, payload[0]!]],
  ['a huge file', 'PACKAGE_TOO_LARGE', [...files, { path: 'payload/x', bytes: Buffer.alloc(8 * 1024 ** 2 + 1) }]],
  ['no signature', 'MISSING_CONTROL_FILE', files.filter(({ path }) => path !== 'signature.json')],
  ['an empty list', 'INVALID_PACKAGE', edit('integrity.json', () => '')],
  ['a list with one more newline', 'INVALID_INTEGRITY', edit('integrity.json', (text) => `${text}\n`)],
  ['a file that nobody signed', 'UNSIGNED_FILE', [...files, file('payload/extra')]],
  ['a file that is gone', 'MISSING_SIGNED_FILE', files.filter(({ path }) => path !== payload[1]!.path)],
  ['a file that grew', 'SIZE_MISMATCH', edit('payload/main.mjs', (text) => `${text};`)],
  ['a file with another byte', 'HASH_MISMATCH', edit('payload/main.mjs', (text) => text.toUpperCase())],
  ['a short signature', 'INVALID_SIGNATURE', edit('signature.json', (text) => text.replace(/[^"]{8}==/, '=='))],
  [
    'another list',
    'SIGNATURE_INVALID',
    edit('integrity.json', (text) => text.replace('"apiVersion":1', '"apiVersion":2')),
  ],
])('%s is refused', async (_, code, given) => {
  expect(await refusalOf(given)).toBe(code);
});

type List = { -readonly [Key in keyof PluginIntegrityManifest]: PluginIntegrityManifest[Key] };

// Sorted, the list holds the two payload files and then `plugin.json`, so `splice(2)` removes just
// the manifest. Putting `integrity.json` in front keeps the order valid, so only the rule against
// listing itself can refuse it.
test.each<[string, string, (list: List) => void]>([
  ['lists itself', 'INVALID_INTEGRITY', ({ files }) => files.unshift({ ...files[0]!, path: 'integrity.json' })],
  ['forgets the manifest', 'INVALID_INTEGRITY', ({ files }) => files.splice(2)],
  ['is out of order', 'INVALID_INTEGRITY', ({ files }) => files.reverse()],
  ['hides the main entry', 'INVALID_INTEGRITY', (list) => (list.entrypoints = {})],
  [
    'promises pages',
    'INVALID_INTEGRITY',
    (list) => (list.entrypoints = { ...list.entrypoints, ui: 'payload/ui.json' }),
  ],
  ['names a later interface', 'API_INCOMPATIBLE', ({ plugin }) => (plugin.apiVersion = 2)],
  ['names another version', 'IDENTITY_MISMATCH', ({ plugin }) => (plugin.version = '0.5.1')],
])('a signed list that %s is refused', async (_, code, change) => {
  // Parsed anew for each case, so that a change does not carry over to the next one.
  const list = JSON.parse(Buffer.from(files[0]!.bytes).toString());
  change(list);
  expect(await refusalOf(signList(list, files.slice(2), maker))).toBe(code);
});

test('a plugin that may not travel is refused, whoever signed it', async () => {
  const { currentManifest } = requireDistributionEntry(pluginId);
  expect(await refusalOf(signPackage(currentManifest, payload, maker))).toBe('INVALID_MANIFEST');
  // The host in `trust` runs on `linux`, so a manifest for `darwin` alone passes the other checks
  // and fails on the platform.
  const macOnly = { ...manifest, platforms: ['darwin' as const] };
  expect(await refusalOf(signPackage(macOnly, payload, maker))).toBe('PLATFORM_INCOMPATIBLE');
});
