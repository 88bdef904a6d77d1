import { expect, test } from 'vitest';
import { Emitter } from '../../shared/emitter.ts';
import type { DistributionOverview } from '../../shared/plugins.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { remoteOptionalPluginIds } from '../plugins/base/builtinManifests.ts';
import { createBuiltinPluginRegistry } from '../plugins/base/registry.ts';
import { startUpgradeMigration } from './fetchedPlugins.ts';

test('what cannot be brought back is tried again when there is a new catalog, not whenever a plugin fails', async () => {
  const changes = new Emitter<{ change: [] }>();
  let status: DistributionOverview['status'] = 'idle';
  const become = (next: typeof status) => {
    status = next;
    changes.emit('change');
  };
  let starts = 0;
  const service = {
    preservedDisabledPluginIds: () => [],
    async refreshPluginCatalog() {
      become('ready');
      return { ok: true };
    },
    async setPluginEnabled() {
      starts++;
      return { ok: false, errorCode: 'DISTRIBUTION_FAILED' };
    },
  };
  const distribution = {
    overview: () => ({ status }),
    installation: () => ({ installedVersion: '0.5.0', canDisable: false }),
    subscribe: (listener: () => void) => changes.on('change', listener),
  };
  const migration = startUpgradeMigration({
    userDataDirectory: temporaryFolder(),
    registry: createBuiltinPluginRegistry('0.5.0', 'linux', {}, { remotePluginIds: remoteOptionalPluginIds }),
    service: service as never,
    distribution: distribution as never,
    hasPriorLaunch: true,
    log: { logInfo() {}, logError() {} },
  });
  const hasFailed = () => expect.poll(() => migration.snapshot().status).toBe('failed');
  await hasFailed();
  const once = starts;
  changes.emit('change');
  await new Promise((done) => setTimeout(done));
  await hasFailed();
  expect(starts).toBe(once);
  become('refreshing');
  become('ready');
  await expect.poll(() => starts).toBe(2 * once);
  await hasFailed();
  migration.end();
});
