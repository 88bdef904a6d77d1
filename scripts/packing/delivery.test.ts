import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { canonicalizeJcs } from '../../src/main/base/canonicalJson.ts';
import { pluginServer } from '../../src/main/base/releaseSettings.ts';
import { temporaryFolder } from '../../src/main/base/temporaryFolder.fixture.ts';
import { remoteOptionalPluginIds } from '../../src/main/plugins/base/builtinManifests.ts';
import { requireDistributionEntry } from '../../src/main/plugins/base/distribution.ts';
import { pluginArtifactUrl, pluginDistributionBaseUrl } from '../../src/main/plugins/packages/catalog.ts';
import { PluginInstaller } from '../../src/main/plugins/packages/install/installer.ts';
import { signCatalog } from '../../src/main/plugins/packages/packing.ts';
import {
  FirstPartyRemoteDistribution,
  type RemoteDistributionGiven,
} from '../../src/main/plugins/packages/remoteDistribution.ts';
import { signingKeysOf } from '../../src/main/plugins/packages/trustRoots.ts';
import { ManualClock } from '../../src/shared/clock.ts';
import type { FakePluginSite } from '../../test/fakes/pluginSite.ts';
import { keysIn, type MakerKeys, settingsWith } from './keys.ts';
import { Site } from './site.ts';

// Hoisted, since the mock below needs its address before any import.
const server = await vi.hoisted(async (): Promise<FakePluginSite> => {
  const { startPluginSite } = await import('../../test/fakes/pluginSite.ts');
  return startPluginSite();
});
vi.mock('../../src/main/base/releaseSettings.ts', () => ({
  contentServer: { host: '', keys: [] },
  pluginServer: { host: server.host, catalogSigningKeys: {}, packageSigningKeys: {} },
}));

const codex = 'agent.codex';
const first = requireDistributionEntry(codex).targetManifest.version;
const start = Date.parse('2027-03-01T08:00:00Z');
const folder = temporaryFolder({ until: afterAll });
let keys: MakerKeys;
let site: Site;
let home: string;
let clock: ManualClock;
let installer: PluginInstaller;

beforeAll(async () => {
  setDefaultCACertificates([...getCACertificates(), readFileSync(server.certificate, 'utf8')]);
  server.folder = join(folder, 'site');
  keys = keysIn(join(folder, 'keys'), new Date(start));
  Object.assign(pluginServer, settingsWith(keys));
  site = new Site(server.folder, keys);
  await site.pack(new Map(), start);
});
afterAll(() => server.close());

const log = { logError: (event: string, error: unknown) => expect.fail(`${event}: ${error}`) };
const host = { appVersion: '0.5.0', platform: 'linux', log } as const;

beforeEach(() => {
  home = mkdtempSync(join(folder, 'home-'));
  clock = new ManualClock(start + 1000);
  const { packageSigningKeys: trustedKeys } = signingKeysOf(pluginServer);
  installer = new PluginInstaller({ ...host, rootDirectory: join(home, 'install'), trustedKeys });
});
afterEach(() => {
  server.misbehave = undefined;
});

const open = (options: Partial<RemoteDistributionGiven> = {}) =>
  new FirstPartyRemoteDistribution({
    ...host,
    ...signingKeysOf(pluginServer),
    stateRootDirectory: join(home, 'catalog'),
    installer,
    clock,
    timeoutMs: 60_000,
    ...options,
  });

test('all plugins make their way from the packer to the pet, are updated, go back and go', async () => {
  const distribution = open();
  await distribution.refreshCatalog();
  for (const id of remoteOptionalPluginIds) {
    expect(await distribution.downloadAndInstall(id)).toMatchObject({ status: 'installed', version: first });
  }
  await site.pack(new Map(remoteOptionalPluginIds.map((id) => [id, '99.0.0'])), start + 2000);
  await distribution.refreshCatalog();
  for (const id of remoteOptionalPluginIds) {
    const { snapshot } = await distribution.downloadAndInstall(id);
    expect(snapshot).toMatchObject({ current: { version: '99.0.0' }, previous: { version: first } });
    const back = await installer.rollbackToPrevious(id, snapshot.current.installId);
    expect(back).toMatchObject({ pluginId: id, version: first });
    await installer.uninstallPlugin(id, snapshot.previous!.installId);
  }
  expect(readdirSync(join(home, 'install'), { recursive: true })).toEqual(['plugins']);
  expect(readdirSync(join(home, 'catalog/downloads'))).toEqual([]);
});

const offered = (name: string) => join(server.folder, name);
const codeOf = (work: Promise<unknown>) =>
  work.then(
    () => 'none',
    ({ code }: { code: string }) => code,
  );

const endlessly = (response: ServerResponse) => {
  const more = () => void (response.write(Buffer.alloc(64 * 1024, ' ')) && setImmediate(more));
  response.on('drain', more);
  more();
};

type Misbehaviour = FakePluginSite['misbehave'];
test.each<[string, [ofCatalog: string, ofPackage: string], Misbehaviour]>([
  [
    'sends something else',
    ['INVALID_SIGNATURE', 'HASH_MISMATCH'],
    (response, content) => response.end(content.fill('?', content.length - 1)),
  ],
  [
    'sends less',
    ['INVALID_SIGNATURE', 'RESPONSE_SIZE_MISMATCH'],
    (response, content) => response.write(content.subarray(1), () => response.end()),
  ],
  [
    'stops half way',
    ['DOWNLOAD_FAILED', 'DOWNLOAD_FAILED'],
    (response, content) => {
      response.setHeader('Content-Length', content.length);
      response.write(content.subarray(1), () => response.destroy());
    },
  ],
  ['never stops', ['RESPONSE_TOO_LARGE', 'RESPONSE_TOO_LARGE'], endlessly],
  [
    'announces too much',
    ['RESPONSE_TOO_LARGE', 'RESPONSE_TOO_LARGE'],
    (response) => response.writeHead(200, { 'Content-Length': 2 ** 30 }).write('x'),
  ],
  [
    'leads elsewhere',
    ['DOWNLOAD_FAILED', 'DOWNLOAD_FAILED'],
    (response) => response.writeHead(302, { Location: 'catalog.json' }).end(),
  ],
  ['is broken', ['HTTP_ERROR', 'HTTP_ERROR'], (response) => response.writeHead(500).end('Oh')],
  ['says nothing', ['RESPONSE_SIZE_MISMATCH', 'RESPONSE_SIZE_MISMATCH'], (response) => response.end()],
])('a server that %s changes nothing and leaves nothing behind', async (_, codes, misbehave) => {
  const distribution = open();
  const catalog = await distribution.refreshCatalog();
  server.misbehave = misbehave;
  const refresh = await codeOf(distribution.refreshCatalog());
  expect([refresh, await codeOf(distribution.downloadAndInstall(codex))]).toEqual(codes);
  expect(distribution.currentCatalog()).toBe(catalog);
  expect(readdirSync(join(home, 'catalog/downloads'))).toEqual([]);
  server.misbehave = undefined;
  expect(await distribution.downloadAndInstall(codex)).toMatchObject({ status: 'installed' });
});

test('a server that keeps silent is not waited for', async () => {
  for (const stall of [() => {}, (response: ServerResponse) => response.write('{')]) {
    server.misbehave = stall;
    expect(await codeOf(open({ timeoutMs: 300 }).refreshCatalog())).toBe('DOWNLOAD_FAILED');
    const distribution = open();
    setTimeout(() => distribution.end(), 300);
    expect(await codeOf(distribution.refreshCatalog())).toBe('DOWNLOAD_FAILED');
  }
});

test('a package has time as long as data keeps coming', async () => {
  const distribution = open({ timeoutMs: 2000 });
  await distribution.refreshCatalog();
  const sendSlowly = (steps: number): Misbehaviour => {
    return async (response, content) => {
      const size = Math.ceil(content.length / 10);
      for (let step = 0; step < steps; step++) {
        await sleep(300);
        response.write(content.subarray(step * size, (step + 1) * size));
      }
      if (steps === 10) response.end();
    };
  };
  server.misbehave = sendSlowly(9);
  expect(await codeOf(distribution.downloadAndInstall(codex))).toBe('DOWNLOAD_FAILED');
  server.misbehave = sendSlowly(10);
  expect(await distribution.downloadAndInstall(codex)).toMatchObject({ status: 'installed' });
});

test("yesterday's catalog is refused, also by the next start, and the newest serves until it expires", async () => {
  const names = ['catalog.json', 'catalog.sig.json'];
  const yesterday = names.map((name) => readFileSync(offered(name)));
  const { sequence } = site.sign(start + 3000);
  const distribution = open();
  await distribution.refreshCatalog();
  for (const [index, name] of names.entries()) writeFileSync(offered(name), yesterday[index]!);
  expect([await codeOf(distribution.refreshCatalog()), await codeOf(open().refreshCatalog())]).toEqual([
    'CATALOG_REPLAY',
    'CATALOG_REPLAY',
  ]);
  expect(distribution.currentCatalog()?.sequence).toBe(sequence);
  clock.advance(24 * 60 * 60_000 + 2000);
  expect(await codeOf(distribution.downloadAndInstall(codex))).toBe('CATALOG_EXPIRED');
  expect(await codeOf(open().downloadAndInstall(codex))).toBe('CATALOG_NOT_LOADED');
});

test('a download that was cut short by a crash goes with the next one', async () => {
  const leftover = join(home, 'catalog/downloads/.download-abcdef');
  mkdirSync(leftover, { recursive: true });
  writeFileSync(join(leftover, 'agent.codex.vantrel-plugin'), 'half');
  const distribution = open();
  await distribution.refreshCatalog();
  await distribution.downloadAndInstall(codex);
  expect(readdirSync(join(home, 'catalog/downloads'))).toEqual([]);
});

test('a genuine package that is not the one in the catalog is refused', async () => {
  const distribution = open();
  const { plugins, ...catalog } = await distribution.refreshCatalog();
  const entry = plugins.find(({ manifest }) => manifest.id === codex)!;
  const { sha256, url } = entry.artifact;
  const next = pluginArtifactUrl(codex, '99.0.1', sha256);
  const offer = (later: number, artifactUrl: string, version: string) => {
    const { trust, sha256: _, signer, ...rest } = catalog;
    const artifact = { ...entry.artifact, url: artifactUrl };
    const changed = { ...entry, manifest: { ...entry.manifest, version }, artifact };
    const bytes = Buffer.from(canonicalizeJcs({ ...rest, sequence: rest.sequence + later, plugins: [changed] }));
    writeFileSync(offered('catalog.json'), bytes);
    writeFileSync(offered('catalog.sig.json'), signCatalog(bytes, keys.catalog));
  };
  offer(1, next, '99.0.1');
  const path = (address: string) => offered(address.slice(pluginDistributionBaseUrl.length));
  cpSync(path(url), path(next));
  await distribution.refreshCatalog();
  expect(await codeOf(distribution.downloadAndInstall(codex))).toBe('PACKAGE_IDENTITY_MISMATCH');
  expect(await codeOf(distribution.downloadAndInstall('agent.dsh'))).toBe('PLUGIN_NOT_LISTED');
  const later = open({ appVersion: '99.0.0' });
  await later.refreshCatalog();
  expect(await codeOf(later.downloadAndInstall(codex))).toBe('PLUGIN_INCOMPATIBLE');
  expect(await installer.readInstalledPlugin(codex)).toBeNull();
});

test('what the pet knew of older catalogs may be damaged, but is never forgotten', async () => {
  const quiet = { log: { logError() {} } };
  await open().refreshCatalog();
  site.sign(start + 5000);
  await open().refreshCatalog();
  writeFileSync(join(home, 'catalog/host.first-party-remote-distribution/state.json'), 'damaged');
  expect([await codeOf(open(quiet).refreshCatalog()), await codeOf(open().refreshCatalog())]).toEqual([
    'STATE_UNAVAILABLE',
    'none',
  ]);
});

test.each<[string, () => Partial<RemoteDistributionGiven>]>([
  ['INVALID_CONFIGURATION', () => ({ timeoutMs: 60_001 })],
  ['TRUST_ROOT_UNCONFIGURED', () => ({ packageSigningKeys: new Map() })],
  ['INVALID_TRUST_ROOT', () => ({ packageSigningKeys: signingKeysOf(pluginServer).catalogSigningKeys })],
  [
    'INVALID_TRUST_ROOT',
    () => ({
      catalogSigningKeys: new Map([['a', { publicKey: '', publicKeySha256: '0'.repeat(64), allowedPluginIds: [] }]]),
    }),
  ],
])('no distribution without sound keys and settings: %s', (code, options) => {
  expect(() => open(options())).toThrow(expect.objectContaining({ code }));
});
