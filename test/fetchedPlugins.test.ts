import { existsSync, mkdtempSync, readdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { keysIn, settingsWith } from '../scripts/packing/keys.ts';
import { Site } from '../scripts/packing/site.ts';
import { pluginServer } from '../src/main/base/releaseSettings.ts';
import type { FakePluginSite } from './fakes/pluginSite.ts';
import { offerFiles } from './harness/fileDrop.ts';
import { buildWithKeys } from './harness/keyedBuild.ts';
import { type Pet, type PetOptions, startPet } from './harness/pet.ts';
import { until } from './harness/until.ts';

// Its address must be known before anything reads the settings.
const server = await vi.hoisted(async (): Promise<FakePluginSite> => {
  const { startPluginSite } = await import('./fakes/pluginSite.ts');
  return startPluginSite();
});
vi.mock('../src/main/base/releaseSettings.ts', () => ({
  contentServer: { host: '', keys: [] },
  pluginServer: { host: server.host, catalogSigningKeys: {}, packageSigningKeys: {} },
}));

const folder = mkdtempSync(join(tmpdir(), 'fetched-plugins-'));
let site: Site;
let program: string;
beforeAll(async () => {
  server.folder = join(folder, 'site');
  const keys = keysIn(join(folder, 'keys'), new Date());
  Object.assign(pluginServer, settingsWith(keys));
  site = new Site(server.folder, keys);
  await site.pack(new Map(), Date.now());
  program = await buildWithKeys(pluginServer);
}, 120_000);
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

const archive = 'Desktop Archive';

/** Each running plugin has one, which works in the folder of its package. */
const processesOf = ({ screen }: Pet): string[] =>
  readdirSync('/proc').filter((entry) => {
    try {
      return readlinkSync(`/proc/${entry}/cwd`).startsWith(join(screen.userData, 'plugin-distribution'));
    } catch {
      return false;
    }
  });

async function startSmall(options: PetOptions = {}) {
  const environment = { ...options.environment, NODE_EXTRA_CA_CERTS: server.certificate };
  const pet = await startPet({ ...options, program, environment });
  const openCenter = async () => {
    await pet.chooseInTray('Settings…');
    const settings = await pet.window('settings');
    await settings.click('Plugin Center');
    await settings.click('Built-in Features');
    /** Presses a button of a plugin's card, and waits until the card says that it is done. */
    const press = async (action: string, name: string, done: string) => {
      await settings.click(`${action}: ${name}`);
      await settings.see(`${name} ${done}`);
    };
    return { settings, press };
  };
  return { pet, openCenter };
}

test('a user fetches a plugin, has it put a file away, updates it, takes that back and removes it', async () => {
  const { pet, openCenter } = await startSmall();
  const { settings, press } = await openCenter();
  await settings.click('Refresh official catalog');
  await press('Install plugin', archive, 'installed; enable it explicitly');
  expect(processesOf(pet)).toHaveLength(0);
  await press('Enable', archive, 'enabled');
  expect(processesOf(pet)).toHaveLength(1);
  const desktop = join(pet.screen.home, 'Desktop');
  writeFileSync(join(desktop, 'plan'), 'b');
  const drop = await offerFiles(pet, [join(desktop, 'plan')]);
  expect(await drop()).toBe('taken');
  await until('the file to be put away', () => !existsSync(join(desktop, 'plan')));

  await site.pack(new Map([['builtin.desktop-archive', '0.5.1']]), Date.now());
  await settings.click('Refresh official catalog');
  await press('Disable', archive, 'disabled');
  await press('Update plugin', archive, 'updated; enable it explicitly');
  await press('Enable', archive, 'enabled');
  await press('Disable', archive, 'disabled');
  await press('Roll back previous version', archive, 'rolled back; enable it explicitly');
  await settings.click('Uninstall this plugin');
  await settings.click('Uninstall plugin');
  await settings.see(`${archive} uninstalled`);
  expect(processesOf(pet)).toHaveLength(0);
  expect(await pet.quit()).toBe(0);
});
