import { generateKeyPairSync } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import fc from 'fast-check';
import { afterAll, expect, test, vi } from 'vitest';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { FirstPartyPluginDistributionError, requireDistributionEntry } from '../base/distribution.ts';
import { PluginArchiveV1Error, readPluginArchive } from './archive.ts';
import { FirstPartyRemoteDistributionError, pluginArtifactUrl, verifyCatalog } from './catalog.ts';
import { type PluginPackageFile, PluginPackageV1Error } from './packageFormat.ts';
import { archivePackage, signCatalog, signList, signPackage } from './packing.ts';
import { verifyPluginPackage } from './verifyPackage.ts';

vi.mock('../../base/releaseSettings.ts', () => ({ pluginServer: { host: 'plugins.test' } }));

/** Set CHANGES=50000 to try more. */
const numRuns = Number(process.env.CHANGES ?? 300);
const folder = temporaryFolder({ until: afterAll });

const pluginId = 'agent.codex';
const maker = { keyId: 'maker', ...generateKeyPairSync('ed25519') };
const trustedKeys = new Map([
  ['maker', { publicKey: maker.publicKey, publicKeySha256: '', allowedPluginIds: [pluginId] }],
]);
const { targetManifest: manifest, targetManifestSecurityProfileSha256 } = requireDistributionEntry(pluginId);
const files = signPackage(manifest, [{ path: 'payload/main.mjs', bytes: Buffer.alloc(500, 'main') }], maker);

/** Whether the work throws. Any error must be one of those that callers know. */
async function refusalOf(work: () => unknown): Promise<'none' | 'said'> {
  try {
    await work();
    return 'none';
  } catch (error) {
    const known = [
      PluginArchiveV1Error,
      PluginPackageV1Error,
      FirstPartyPluginDistributionError,
      FirstPartyRemoteDistributionError,
    ];
    if (known.some((one) => error instanceof one)) return 'said';
    throw error;
  }
}

async function verify(given: readonly PluginPackageFile[]): Promise<void> {
  const verified = await verifyPluginPackage(given, { appVersion: '0.5.0', platform: 'linux', trustedKeys });
  // The key may sign only this plugin.
  expect([verified.manifest.id, verified.manifest.bundled]).toEqual([pluginId, false]);
}

const damage = fc.array(
  fc.record({ at: fc.nat(), length: fc.integer({ min: 0, max: 8 }), bytes: fc.uint8Array({ maxLength: 8 }) }),
  { minLength: 1, maxLength: 3 },
);

test('an archive with other bytes is refused, or gives the same package', async () => {
  const whole = await archivePackage(files);
  const path = join(folder, 'one.vantrel-plugin');
  const cases = fc.asyncProperty(damage, async (changes) => {
    let bytes = whole;
    for (const { at, length, bytes: others } of changes) {
      const start = at % bytes.length;
      bytes = Buffer.concat([bytes.subarray(0, start), others, bytes.subarray(start + length)]);
    }
    writeFileSync(path, bytes);
    let found: PluginPackageFile[] = [];
    const outcome = await refusalOf(async () => {
      found = await readPluginArchive(path);
      await verify(found);
    });
    if (outcome === 'none') expect(found).toEqual(files);
  });
  await fc.assert(cases, { numRuns });
});

/** Replaces one value somewhere in a record, or adds one. */
function changed(value: unknown, steps: readonly number[], other: unknown): unknown {
  const [step, ...rest] = steps;
  if (step === undefined || typeof value !== 'object' || value === null) return other;
  const keys = Object.keys(value);
  const key = keys[step % (keys.length + 1)] ?? (Array.isArray(value) ? keys.length : 'more');
  const copy = (Array.isArray(value) ? [...value] : { ...value }) as Record<PropertyKey, unknown>;
  copy[key] = changed(copy[key], rest, other);
  return copy;
}

const steps = fc.array(fc.nat(20), { minLength: 1, maxLength: 5 });
const other = fc.oneof(
  // Through text and back, since JSON has no minus zero.
  fc.jsonValue().map((value): unknown => JSON.parse(JSON.stringify(value))),
  fc.constantFrom(
    'agent.codex',
    'payload/main.mjs',
    '__proto__',
    '0.5.0',
    '9.0.0',
    'linux',
    true,
    false,
    0,
    1,
    2,
    -1,
    1e308,
  ),
);

test('whatever the maker signs by mistake is refused or sound', async () => {
  const integrity = JSON.parse(Buffer.from(files[0]!.bytes).toString());
  const address = { bytes: 1, sha256: 'a'.repeat(64), url: pluginArtifactUrl(pluginId, '0.5.0', 'a'.repeat(64)) };
  const catalog = {
    ...{
      schemaVersion: 1,
      sequence: 1,
      generatedAt: '2027-03-01T08:00:00.000Z',
      expiresAt: '2027-03-01T09:00:00.000Z',
    },
    plugins: [
      {
        manifest,
        manifestSecurityProfileSha256: targetManifestSecurityProfileSha256,
        signerKeyId: 'maker',
        artifact: address,
      },
    ],
  };
  const trust = {
    catalogSigningKeys: trustedKeys,
    packageSigningKeys: trustedKeys,
    now: Date.parse('2027-03-01T08:30:00Z'),
  };
  const cases = fc.asyncProperty(steps, other, async (place, value) => {
    await refusalOf(() => verify(signList(changed(integrity, place, value) as object, files.slice(2), maker)));
    await refusalOf(() =>
      verify(signPackage(changed(manifest, place, value) as typeof manifest, files.slice(2, 3), maker)),
    );
    const bytes = Buffer.from(canonicalizeJcs(changed(catalog, place, value)));
    await refusalOf(() => verifyCatalog(bytes, signCatalog(bytes, maker), trust));
  });
  await fc.assert(cases, { numRuns });
});
