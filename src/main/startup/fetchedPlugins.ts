import { join } from 'node:path';
import { systemClock } from '../../shared/clock.ts';
import type { Desktop } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import { pluginServer } from '../base/releaseSettings.ts';
import type { ResolvedPluginRegistry } from '../plugins/base/registry.ts';
import { PluginStorageManager } from '../plugins/base/storage.ts';
import type { PluginRegistryService } from '../plugins/center/registryService.ts';
import { ProductPluginDistribution } from '../plugins/distribution/productDistribution.ts';
import { FirstPartyPluginUpgradeMigration, rememberFreshInstall } from '../plugins/distribution/upgradeMigration.ts';
import { FirstPartyLocalLifecycle } from '../plugins/external/localLifecycle.ts';
import { ExternalPluginProcessSpawner } from '../plugins/external/processSpawner.ts';
import { ExternalPluginSafetySupervisor } from '../plugins/external/safetySupervisor.ts';
import { PluginInstaller } from '../plugins/packages/install/installer.ts';
import { FirstPartyRemoteDistribution } from '../plugins/packages/remoteDistribution.ts';
import { signingKeysOf } from '../plugins/packages/trustRoots.ts';
import type { PluginHostServices } from '../plugins/platform.ts';
import { PluginLifecycle } from './pluginLifecycle.ts';

const folderOf = (userDataDirectory: string, name = '') => join(userDataDirectory, 'plugin-distribution', name);
const storageIn = (rootDirectory: string, log: Log) =>
  new PluginStorageManager({ rootDirectory, clock: systemClock, log });
const migrationStorage = (userDataDirectory: string, log: Log) =>
  storageIn(folderOf(userDataDirectory), log).scope('host.first-party-plugin-upgrade', 1);

/** Notes that this is no upgrade. Has to come before the first log file, by which later starts see an earlier one. */
export const rememberFirstStart = (userDataDirectory: string, log: Log): Promise<void> =>
  rememberFreshInstall(migrationStorage(userDataDirectory, log));

interface Given {
  desktop: Pick<Desktop, 'app' | 'utilityProcess'>;
  registry: ResolvedPluginRegistry;
  log: Log;
  lifecycle: Omit<ConstructorParameters<typeof PluginLifecycle>[0], 'readInstalledPlugin' | 'log' | 'getServices'>;
  /** The services of the current plugin host. "Retry" in the plugin center makes a new one. */
  getServices(): PluginHostServices | undefined;
}

/**
 * Sets up the fetched plugins: those that are downloaded, each in a process of its own. Only a build with signing keys
 * has any.
 */
export function fetchPlugins(given: Given): ProductPluginDistribution {
  const { desktop, registry, log, getServices } = given;
  const { app, utilityProcess } = desktop;
  const userDataDirectory = app.getPath('userData');
  const host = { appVersion: app.getVersion(), platform: process.platform as 'darwin' | 'linux' | 'win32' };
  const keys = signingKeysOf(pluginServer);
  const installer = new PluginInstaller({
    rootDirectory: folderOf(userDataDirectory, 'install'),
    trustedKeys: keys.packageSigningKeys,
    ...host,
    log,
  });
  const supervisor = new ExternalPluginSafetySupervisor({
    storage: storageIn(folderOf(userDataDirectory, 'safety'), log),
    log,
    resolveBroker: () => {
      const services = getServices();
      if (!services) throw new Error('官方插件受控宿主尚未就绪');
      return services.broker;
    },
  });
  const hostEntryPath = join(app.getAppPath(), 'resources/plugin-host-v1.mjs');
  const processSpawner = new ExternalPluginProcessSpawner(utilityProcess);
  const shared = {
    storage: storageIn(folderOf(userDataDirectory, 'lifecycle'), log),
    ...{ hostEntryPath, processSpawner },
    safetySupervisor: supervisor,
    installer,
  };
  const remote = new FirstPartyRemoteDistribution({
    stateRootDirectory: folderOf(userDataDirectory, 'catalog'),
    ...{ ...host, ...keys, installer, log },
  });

  const lifecycle: PluginLifecycle = new PluginLifecycle({
    ...{ ...given.lifecycle, getServices, log },
    readInstalledPlugin: (pluginId) => distribution.readVerifiedInstalledPlugin(pluginId),
  });
  const distribution = new ProductPluginDistribution({
    ...{ registry, log },
    onPluginLifecycleChanged: (pluginId, snapshot) => lifecycle.onPluginLifecycleChanged(pluginId, snapshot),
    source: {
      ...{ installer, remote },
      processes: {
        prepare: ({ pluginId, current: { packageDirectory } }) =>
          processSpawner.prepare({ hostEntryPath, packageDirectory, pluginId }),
        dismiss: () => processSpawner.dismiss(),
      },
      lifecycleFor: (entry, signer) =>
        new FirstPartyLocalLifecycle({
          ...shared,
          pluginId: entry.id,
          expectedSignerKeyId: signer.keyId,
          expectedSignerPublicKeySha256: signer.publicKeySha256,
          expectedManifestContractSha256: entry.targetManifestSecurityProfileSha256,
        }),
    },
  });
  supervisor.onFailure(({ pluginId }) => void distribution.hostFailed(pluginId));
  return distribution;
}

/** After an upgrade from a version that came with all plugins: downloads and starts those that were in use. */
export function startUpgradeMigration(given: {
  userDataDirectory: string;
  registry: ResolvedPluginRegistry;
  service: PluginRegistryService;
  distribution: ProductPluginDistribution;
  hasPriorLaunch: boolean;
  log: Log;
}): FirstPartyPluginUpgradeMigration {
  const { userDataDirectory, registry, service, distribution, hasPriorLaunch, log } = given;
  /** `PluginRegistryService` returns its failures. The migration needs them thrown. */
  const done = async (action: ReturnType<PluginRegistryService['installPlugin']>, refusal: string) => {
    const result = await action;
    if (!result.ok) throw Object.assign(new Error(refusal), { code: result.errorCode });
  };
  const migration = new FirstPartyPluginUpgradeMigration({
    ...{ registry, hasPriorLaunch, clock: systemClock },
    storage: migrationStorage(userDataDirectory, log),
    distribution: {
      overview: () => distribution.overview(),
      installation: (manifest) => distribution.installation(manifest),
      refreshCatalog: () => done(service.refreshPluginCatalog(), '官方插件目录暂不可用'),
      install: (id) => done(service.installPlugin(id), '旧版插件下载或安装失败'),
      setEnabled: (id, enabled) => done(service.setPluginEnabled(id, enabled), '旧版插件运行状态恢复失败'),
    },
    resolveDisabledPluginIds: () => service.preservedDisabledPluginIds(),
    onStateChanged: ({ status, legacyPluginIds, completedPluginIds, disabledPluginIds, errorCode }) =>
      log.logInfo('plugins.upgradeMigration', {
        ...{ status, errorCode, completedCount: completedPluginIds.length, disabledCount: disabledPluginIds.length },
        pendingCount: legacyPluginIds.length - completedPluginIds.length,
      }),
  });
  const resume = () => migration.resume().catch((error) => log.logError('plugins.upgradeMigrationFailed', error));
  let { status } = distribution.overview();
  distribution.subscribe(() => {
    const before = status;
    status = distribution.overview().status;
    const isNewCatalog = status === 'ready' && before !== 'ready';
    if (isNewCatalog && migration.snapshot().status === 'failed') void resume();
  });
  void resume();
  return migration;
}
