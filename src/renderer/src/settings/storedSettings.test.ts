/*
 * Runs `StoredSettings` against a fake api to show when a plugin push makes it read the config
 * again. `main` plays the stored side and is changed behind the store's back, so a new value in
 * the state proves a second read.
 */
import { expect, test } from 'vitest';
import type { PublicConfig } from '../../../shared/config.ts';
import type { PluginCenterOverview, PluginLifecycleState } from '../../../shared/plugins.ts';
import { StoredSettings } from './storedSettings.ts';

test('what only a running plugin knows is read again when it has come up, and nothing typed is lost', async () => {
  const main = { petName: 'Moss', desktopArchiveFolderName: 'Inbox', petTossEnabled: false };
  let push = (_: PluginCenterOverview) => {};
  const stored = new StoredSettings({
    // Copies, so that the later change to `main` cannot reach a config that the store already
    // holds.
    getConfig: async () => ({ ...main }) as PublicConfig,
    getPresets: async () => [],
    getAutoLaunch: async () => false,
    onPluginCenterOverview(listener) {
      push = listener;
      return () => {};
    },
  });
  // `setImmediate` fires after the pending promise callbacks, so the fake reads have landed by
  // then.
  const settle = () => new Promise((resolve) => setImmediate(resolve));
  const become = async (lifecycleState: PluginLifecycleState) => {
    push({ items: [{ id: 'builtin.interaction-packs', lifecycleState }] } as unknown as PluginCenterOverview);
    await settle();
    return stored.state?.config.petTossEnabled;
  };
  stored.start();
  await settle();
  stored.change({ petNameText: 'Mossy' });
  main.petTossEnabled = true;
  // An inactive plugin causes no read, hence the old false; becoming active does.
  expect(await become('inactive')).toBe(false);
  expect(await become('active')).toBe(true);
  expect(stored.state?.petNameText).toBe('Mossy');
});
