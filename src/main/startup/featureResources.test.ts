import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { keysIn, settingsWith } from '../../../scripts/packing/keys.ts';
import { characterImageResourcePaths } from '../../shared/characterResources/assets.ts';
import type { PluginCenterOverview } from '../../shared/plugins.ts';
import { MemoryDesktop } from '../../shell/memory/index.ts';
import { pluginServer } from '../base/releaseSettings.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { PluginStorageScope } from '../plugins/base/storage.ts';
import { ProductPluginDistribution } from '../plugins/distribution/productDistribution.ts';
import { PluginHost } from '../plugins/host/pluginHost.ts';
import { launch } from './launch.ts';

vi.mock('../base/releaseSettings.ts', () => ({
  contentServer: { host: '', keys: [] },
  pluginServer: { host: 'plugins.test', catalogSigningKeys: {}, packageSigningKeys: {} },
}));

const core = ['resource.characters', 'system.pet-shell', 'system.settings-shell'];

/**
 * Starts an application with signing keys. Returns which plugins run, and whether a picture of one of them is there.
 */
async function start(environment: Record<string, string> = {}) {
  const home = temporaryFolder();
  Object.assign(pluginServer, settingsWith(keysIn(join(home, 'keys'), new Date())));
  const desktop = new MemoryDesktop({ home, appPath: join(import.meta.dirname, '../../..') });
  await launch(desktop, { VANTREL_USER_DATA_DIR: join(home, 'data'), ...environment });
  await desktop.windows.find('pet').page.invoke('window:openSettings');
  const { page } = desktop.windows.find('settings');
  const { items } = (await page.invoke('plugins:getOverview')) as PluginCenterOverview;
  const picture = characterImageResourcePaths('builtin.rest-screen')[0];
  const { status } = await desktop.protocol.fetch(`vantrel-plugin-asset://builtin.rest-screen/${picture}`);
  desktop.app.quit();
  await expect.poll(() => desktop.app.ended).toBe(0);
  return { running: items.filter(({ lifecycleState }) => lifecycleState === 'active').map(({ id }) => id), status };
}

test('where plugins are fetched the pet starts without them, unless they are to come along or there are none', async () => {
  expect(await start()).toEqual({ running: core, status: 404 });
  const bundled = await start({ VANTREL_E2E_BUNDLED_FIRST_PARTY_PLUGINS: '1' });
  expect(bundled).toMatchObject({ running: expect.arrayContaining(['builtin.rest-screen']), status: 200 });
  expect(await start({ VANTREL_PLUGIN_REGISTRY_V0: '0' })).toEqual({ running: [], status: 200 });

  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(PluginHost.prototype, 'initialize').mockRejectedValueOnce(new Error('No host today'));
  expect(await start()).toEqual({ running: [], status: 200 });
  vi.spyOn(ProductPluginDistribution.prototype, 'subscribe').mockImplementationOnce(() => expect.fail('No registry'));
  expect(await start()).toEqual({ running: [], status: 200 });
});

test('a full disk at the first start does not keep the pet from coming', async () => {
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(PluginStorageScope.prototype, 'write').mockRejectedValueOnce(new Error('The disk is full'));
  expect(await start()).toMatchObject({ running: core });
  expect(complaints).toHaveBeenCalledWith('[main] rememberFirstStart:', new Error('The disk is full'));
});
