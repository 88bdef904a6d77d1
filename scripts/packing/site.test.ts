import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { contentServer, pluginServer } from '../../src/main/base/releaseSettings.ts';
import { temporaryFolder } from '../../src/main/base/temporaryFolder.fixture.ts';
import { readPluginArchive } from '../../src/main/plugins/packages/archive.ts';
import { archivePackage } from '../../src/main/plugins/packages/packing.ts';
import { root } from '../setup.mjs';
import { keysIn, type MakerKeys, settingsWith } from './keys.ts';
import { Site } from './site.ts';

vi.mock('../../src/main/base/releaseSettings.ts', () => ({
  contentServer: { host: '', keys: [] },
  pluginServer: { host: 'plugins.test', catalogSigningKeys: {}, packageSigningKeys: {} },
}));

const folder = temporaryFolder({ until: afterAll });
const now = Date.parse('2027-03-01T08:00:00Z');
let keys: MakerKeys;
let site: Site;

beforeAll(async () => {
  keys = keysIn(join(folder, 'keys'), new Date(now));
  Object.assign(pluginServer, settingsWith(keys));
  site = new Site(join(folder, 'site'), keys);
  await site.pack(new Map(), now);
});

const filesOf = (name: string) =>
  readdirSync(join(folder, name), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));

test('the keys are for their owner only, and never lie in the project', () => {
  const modes = filesOf('keys').map((path) => statSync(path).mode & 0o777);
  expect(modes).toEqual([0o600, 0o600]);
  expect(keysIn(join(folder, 'keys'), new Date(0)).catalog.keyId).toBe(keys.catalog.keyId);
  expect(() => keysIn(join(root, 'out/keys'), new Date())).toThrow('Keep the keys outside');
  // Others of the same day do not take their place.
  const others = settingsWith(keysIn(join(folder, 'others'), new Date(now)));
  expect(Object.keys(others.catalogSigningKeys)).toHaveLength(2);
  const published = join(folder, 'site');
  expect(() => keysIn(join(published, 'keys'), new Date(), published)).toThrow('Keep the keys outside');
});

test('all plugins that can travel are packed, each time in the same way', async () => {
  const packages = filesOf('site').filter((path) => path.endsWith('.vantrel-plugin'));
  expect(packages).toHaveLength(21);
  const before = new Map(packages.map((path) => [path, readFileSync(path)]));
  const again = new Site(join(folder, 'elsewhere'), keys);
  await again.pack(new Map(), now);
  for (const [path, bytes] of before) {
    expect(readFileSync(path.replace('/site/', '/elsewhere/')).equals(bytes), path).toBe(true);
  }
});

test('a catalog is signed anew without packing, and a later version gets its own package', async () => {
  const signed = site.sign(now + 1);
  expect(signed).toMatchObject({ sequence: now + 1, expiresAt: '2027-03-02T08:00:00.001Z' });
  const next = await site.pack(new Map([['agent.codex', '99.0.1']]), now + 2);
  const changed = next.plugins.filter(
    (entry, index) => entry.artifact.sha256 !== signed.plugins[index]!.artifact.sha256,
  );
  expect(changed.map(({ manifest }) => `${manifest.id} ${manifest.version}`)).toEqual(['agent.codex 99.0.1']);
  const path = join(folder, 'site', new URL(changed[0]!.artifact.url).pathname.split('/v1/')[1]!);
  const texts = (await readPluginArchive(path)).map(({ bytes }) => Buffer.from(bytes).toString());
  expect(texts.filter((text) => text.includes('"version":"99.0.1"'))).toHaveLength(3);
  await expect(site.pack(new Map([['agent.codex', '0.1.0']]), now)).rejects.toThrow('nobody goes back to 0.1.0');
  expect((await site.pack(new Map(), now + 3)).plugins).toEqual(next.plugins);
});

test('packages that pets of an earlier release would refuse need a server of their own', async () => {
  const path = join(folder, 'site/catalog.json');
  const catalog = readFileSync(path, 'utf8');
  writeFileSync(path, catalog.replace('"permissions":[', '"permissions":["asset.read",'));
  expect(() => site.sign(now + 4)).toThrow('Give this release a server name');
  writeFileSync(path, catalog);

  const [codex] = filesOf('site/packages/agent.codex/99.0.1');
  writeFileSync(codex!, await archivePackage([{ path: 'payload/more.txt', bytes: Buffer.from('more') }]));
  await expect(site.pack(new Map([['agent.codex', '99.0.2']]), now + 4)).rejects.toThrow('refuse the new agent.codex');
  Object.assign(contentServer, { keys: [{ keyId: 'newer', publicKeyPem: '' }] });
  await expect(site.pack(new Map(), now + 4)).rejects.toThrow('refuse the new builtin.proactive-companion');
});
