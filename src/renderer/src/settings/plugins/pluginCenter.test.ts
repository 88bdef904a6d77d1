import { expect, test } from 'vitest';
import type { PluginActionResult, PluginCenterOverview } from '../../../../shared/plugins.ts';
import { PluginCenter } from './pluginCenter.ts';

const overview = (name: string) => ({ enabled: true, items: [{ id: name }] }) as unknown as PluginCenterOverview;
const pause = () => new Promise((resolve) => setImmediate(resolve));

test('a plugin is marked while it is switched, and what the switch brings is newer than any answer on its way', async () => {
  const loads: ((overview: PluginCenterOverview) => void)[] = [];
  const switches: { resolve(result: PluginActionResult): void; reject(): void }[] = [];
  const act = () => new Promise<PluginActionResult>((resolve, reject) => switches.push({ resolve, reject }));
  const plugins = new PluginCenter({
    getPluginCenterOverview: () => new Promise((resolve) => loads.push(resolve)),
    onPluginCenterOverview: () => () => {},
    retryPluginHost: act,
    setPluginEnabled: act,
    installPlugin: act,
    updatePlugin: act,
    rollbackPlugin: act,
    uninstallPlugin: act,
    refreshPluginCatalog: act,
  });
  const end = plugins.start();
  const switched = plugins.change('a', 'enable');
  expect(plugins.state).toMatchObject({ overview: null, loadFailed: false, changingPluginId: 'a' });
  // One that was refused says how things are all the same.
  switches[0]?.resolve({ ok: false, overview: overview('new') } as PluginActionResult);
  expect(await switched).toMatchObject({ ok: false });
  loads[0]?.(overview('old'));
  await pause();
  expect(plugins.state).toMatchObject({ overview: overview('new'), changingPluginId: null });

  const retried = plugins.retryHost();
  expect(plugins.state.retryingHost).toBe(true);
  switches[1]?.reject();
  await expect(retried).rejects.toBe(undefined);
  expect(plugins.state).toMatchObject({ overview: overview('new'), retryingHost: false });
  end();
});
