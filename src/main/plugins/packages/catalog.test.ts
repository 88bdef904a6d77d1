/*
 * Tests which signed catalogs are accepted. One valid catalog with one plugin is the base; each
 * case changes a detail, writes it in canonical form unless the form itself is at stake, and signs
 * it, so that the refusal comes from that detail alone. The last test keeps the catalog valid and
 * varies the signature and the signers' rights.
 */
import { generateKeyPairSync } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';
import { requireDistributionEntry } from '../base/distribution.ts';
import { type PluginCatalog, type PluginCatalogEntry, pluginArtifactUrl, verifyCatalog } from './catalog.ts';
import { signCatalog } from './packing.ts';

// Vitest moves this above the imports, so the catalog module already builds its base address from
// this host when it loads.
vi.mock('../../base/releaseSettings.ts', () => ({
  pluginServer: { host: 'plugins.test', catalogSigningKeys: {}, packageSigningKeys: {} },
}));

const pluginId = 'agent.codex';
const maker = { keyId: 'maker', ...generateKeyPairSync('ed25519') };
/**
 * The fingerprint is a plain word because `verifyCatalog` passes it on without computing it.
 */
const keys = (allowedPluginIds: string[] = []) =>
  new Map([['maker', { publicKey: maker.publicKey, publicKeySha256: 'pinned', allowedPluginIds }]]);

const minute = 60_000;
const now = Date.parse('2027-03-01T08:00:00.000Z');
/**
 * Yields the form with milliseconds that the catalog demands: `at(-1)` is
 * 2027-03-01T07:59:00.000Z.
 */
const at = (minutes: number) => new Date(now + minutes * minute).toISOString();

const { targetManifest: manifest, targetManifestSecurityProfileSha256 } = requireDistributionEntry(pluginId);
const sha256 = 'a'.repeat(64);
const entry: PluginCatalogEntry = {
  manifest,
  manifestSecurityProfileSha256: targetManifestSecurityProfileSha256,
  signerKeyId: 'maker',
  artifact: { url: pluginArtifactUrl(pluginId, manifest.version, sha256), bytes: 1, sha256 },
};
const catalog: PluginCatalog = {
  schemaVersion: 1,
  sequence: 7,
  generatedAt: at(-1),
  expiresAt: at(60),
  plugins: [entry],
};

const written = (changes: object) => Buffer.from(canonicalizeJcs({ ...catalog, ...changes }));
/**
 * Signs the given bytes by default, changed or not. The catalog's signer is allowed no plugins at
 * all, which does not matter: that list counts only for the signers of packages.
 */
const verify = (bytes: Buffer, signature = signCatalog(bytes, maker), allowed = [pluginId]) =>
  verifyCatalog(bytes, signature, { catalogSigningKeys: keys(), packageSigningKeys: keys(allowed), now });

test('a catalog is believed with the key that signed it', () => {
  const verified = verify(written({}));
  expect(verified).toMatchObject({
    ...catalog,
    trust: 'verified',
    signer: { keyId: 'maker', publicKeySha256: 'pinned' },
  });
  // The limits themselves are allowed: 4 minutes ahead is within the 5 minutes for clocks that
  // differ, the lifetime is exactly 24 hours, and the plugin list may be empty.
  expect(verify(written({ generatedAt: at(4), expiresAt: at(4 + 24 * 60), plugins: [] })).plugins).toEqual([]);
});

const withEntry = (changes: object) => written({ plugins: [{ ...entry, ...changes }] });
const withUrl = (url: string) => withEntry({ artifact: { ...entry.artifact, url } });
const { url } = entry.artifact;
/**
 * Only the manifest changes; the entry still states the old profile, which no longer matches the
 * computed one.
 */
const greedy = { ...manifest, permissions: [...manifest.permissions, 'model.invoke'] };

// Several cases lie just past a limit. From `at(-1)` to `at(24 * 60)` is 1441 minutes, one more
// than a day; `at(6)` is a minute beyond the allowed clock difference; and a catalog that expires
// at `at(0)` has expired now. The added newline is valid JSON, but not the canonical text.
test.each<[string, string, Buffer]>([
  ['another spelling', 'CATALOG_NOT_CANONICAL', Buffer.from(`${written({})}\n`)],
  ['no text', 'INVALID_CATALOG', Buffer.from([0xff])],
  ['too much', 'CATALOG_TOO_LARGE', Buffer.alloc(1024 * 1024 + 1, ' ')],
  ['an unknown field', 'INVALID_CATALOG', written({ note: '' })],
  ['a time without milliseconds', 'INVALID_CATALOG', written({ generatedAt: '2027-03-01T07:59:00Z' })],
  ['more than a day', 'INVALID_CATALOG', written({ expiresAt: at(24 * 60) })],
  ['tomorrow in it', 'CATALOG_NOT_YET_VALID', written({ generatedAt: at(6) })],
  ['its last moment', 'CATALOG_EXPIRED', written({ expiresAt: at(0) })],
  ['one plugin twice', 'DUPLICATE_PLUGIN', written({ plugins: [entry, entry] })],
  ['a plugin that may do more', 'CATALOG_SECURITY_PROFILE_CHANGED', withEntry({ manifest: greedy })],
  ['a plugin from elsewhere', 'INVALID_ARTIFACT_URL', withUrl(url.replace('plugins.test', 'plugins.example'))],
  ['a plugin without encryption', 'INVALID_ARTIFACT_URL', withUrl(url.replace('https', 'http'))],
  ['a question to the server', 'INVALID_ARTIFACT_URL', withUrl(`${url}?`)],
  [
    'a part of the core',
    'INVALID_DELIVERY',
    withEntry({ manifest: requireDistributionEntry('system.pet-shell').targetManifest }),
  ],
])('a catalog with %s is refused', (_, code, bytes) => {
  expect(() => verify(bytes)).toThrow(expect.objectContaining({ code }));
});

test('whoever signs a catalog or a plugin in it must be known for that', () => {
  const bytes = written({});
  // Has the trusted key id but another key pair, so the lookup succeeds and the signature check
  // has to refuse it.
  const stranger = { keyId: 'maker', ...generateKeyPairSync('ed25519') };
  const refusals: [string, Buffer, string[]?][] = [
    ['CATALOG_SIGNATURE_INVALID', signCatalog(bytes, stranger)],
    ['UNTRUSTED_CATALOG_SIGNER', signCatalog(bytes, { ...maker, keyId: 'other' })],
    ['INVALID_SIGNATURE', Buffer.from(`${signCatalog(bytes, maker)} `)],
    ['PACKAGE_SIGNER_UNAUTHORIZED', signCatalog(bytes, maker), ['agent.dsh']],
  ];
  // The last case has a good catalog signature; it fails since the package key is allowed for
  // another plugin only.
  for (const [code, signature, allowed] of refusals) {
    expect(() => verify(bytes, signature, allowed)).toThrow(expect.objectContaining({ code }));
  }
});
