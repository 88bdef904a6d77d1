/*
 * Runs a PluginCenter against a small hand-made API whose promises stay open until a test settles
 * them. That puts the order of answers in the test's hands. The first test lets an action finish
 * before the initial read and then lets another action fail. The second follows a failing read, a
 * failing retry and a retry that works.
 */
import { expect, test } from 'vitest';
import type { PluginActionResult, PluginCenterOverview } from '../../../../shared/plugins.ts';
import { PluginCenter } from './pluginCenter.ts';

const overview = (name: string) => ({ enabled: true, items: [{ id: name }] }) as unknown as PluginCenterOverview;
/**
 * Promise callbacks run before setImmediate, so once this resolves, the state has taken in an
 * answer that was settled just before.
 */
const pause = () => new Promise((resolve) => setImmediate(resolve));

test('a plugin is marked while it is switched, and what the switch brings is newer than any answer on its way', async () => {
  const loads: ((overview: PluginCenterOverview) => void)[] = [];
  const switches: { resolve(result: PluginActionResult): void; reject(): void }[] = [];
  // Every action shares this one queue, so the order of calls gives the index: switches[0] is the
  // enabling of 'a', switches[1] the retry of the host.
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
  // A refused action also returns a current overview.
  switches[0]?.resolve({ ok: false, overview: overview('new') } as PluginActionResult);
  expect(await switched).toMatchObject({ ok: false });
  // This read was asked for by start, before the action ended. Its late answer must not replace
  // 'new'.
  loads[0]?.(overview('old'));
  await pause();
  expect(plugins.state).toMatchObject({ overview: overview('new'), changingPluginId: null });

  const retried = plugins.retryHost();
  expect(plugins.state.retryingHost).toBe(true);
  // The rejection must reach the caller and still clear retryingHost.
  switches[1]?.reject();
  await expect(retried).rejects.toBe(undefined);
  expect(plugins.state).toMatchObject({ overview: overview('new'), retryingHost: false });
  end();
});

test('whoever asks again for plugins that could not be read sees that it is tried, and whether it worked', async () => {
  const loads: { resolve(overview: PluginCenterOverview): void; reject(): void }[] = [];
  const plugins = new PluginCenter({
    getPluginCenterOverview: () => new Promise((resolve, reject) => loads.push({ resolve, reject })),
    onPluginCenterOverview: () => () => {},
  } as unknown as ConstructorParameters<typeof PluginCenter>[0]);
  const end = plugins.start();
  loads[0]?.reject();
  await pause();
  expect(plugins.state.loadFailed).toBe(true);
  const again = plugins.reload();
  expect(plugins.state.loadFailed).toBe(false);
  // The value is null before and after this second failure, yet loadFailed must become true again.
  loads[1]?.reject();
  await again;
  expect(plugins.state.loadFailed).toBe(true);
  void plugins.reload();
  loads[2]?.resolve(overview('there'));
  await pause();
  expect(plugins.state).toMatchObject({ loadFailed: false, overview: overview('there') });
  end();
});
