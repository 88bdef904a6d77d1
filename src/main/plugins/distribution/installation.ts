import { deepFreeze } from '../../../shared/json.ts';
import type { DistributionOperation, PluginInstallation } from '../../../shared/plugins.ts';
import type { LocalPluginLifecycle, LocalPluginLifecycleSnapshot } from '../base/localLifecycle.ts';
import { compareSemver } from '../base/semver.ts';

/** What is known of a plugin that can be fetched. */
export interface PluginRecord {
  lifecycle?: LocalPluginLifecycle;
  /** Undefined while nothing is installed, or its files cannot be read. */
  snapshot?: LocalPluginLifecycleSnapshot | undefined;
  /** The operation that is running. */
  operation?: DistributionOperation | undefined;
  /** The last operation, if it has failed. */
  failure?: { operation: DistributionOperation; code: string | null } | undefined;
  /** Its files cannot be read, or are not what was installed. */
  isDamaged?: boolean;
  /** Its process runs, and callers are connected with it. */
  isAtWork?: boolean;
}

const nothing = {
  ...{ availableVersion: null, previousVersion: null, operation: null, errorCode: null, failedOperation: null },
  ...{ canInstall: false, canEnable: false, canDisable: false, canUpdate: false },
  ...{ canRollback: false, canUninstall: false, canClearData: false },
};

export const bundledInstallation = (
  delivery: PluginInstallation['delivery'],
  installedVersion: string,
): PluginInstallation => deepFreeze({ ...nothing, delivery, state: 'bundled', installedVersion });

/** For a build without signing keys, which cannot download plugins. */
export const unavailableInstallation: PluginInstallation = deepFreeze({
  ...nothing,
  delivery: 'remote-optional',
  state: 'unavailable',
  installedVersion: null,
});

/** The state of a plugin, and what the user can do with it. `availableVersion`: the version in the catalog. */
export function installationOf(record: PluginRecord, availableVersion: string | null): PluginInstallation {
  const { snapshot, operation = null, isDamaged = false, isAtWork = false } = record;
  const { installedVersion = null, previousVersion = null, enabled = false, hostState } = snapshot ?? {};
  const isInstalled = installedVersion !== null;
  const hasUpdate = isInstalled && availableVersion !== null && compareSemver(availableVersion, installedVersion) > 0;
  const hasCrashed = enabled && hostState === 'failed';
  const failure =
    record.failure ?? (hasCrashed ? { operation: 'enable' as const, code: snapshot!.hostErrorCode } : undefined);

  const stateOf = (): PluginInstallation['state'] => {
    if (operation === 'install' || operation === 'update') return 'downloading';
    if (isDamaged) return 'damaged';
    if (isAtWork) return hasUpdate ? 'update-available' : 'active';
    if (failure) return 'failed';
    if (!isInstalled) return 'not-installed';
    if (enabled) return 'starting';
    return hasUpdate ? 'update-available' : 'installed-disabled';
  };
  return deepFreeze({
    delivery: 'remote-optional',
    state: stateOf(),
    ...{ installedVersion, availableVersion, previousVersion, operation },
    errorCode: failure?.code ?? null,
    failedOperation: failure?.operation ?? null,
    canInstall: isDamaged || (!isInstalled && availableVersion !== null),
    canEnable: isInstalled && !isAtWork,
    canDisable: isInstalled && enabled,
    canUpdate: hasUpdate && !enabled,
    canRollback: previousVersion !== null && !enabled,
    canUninstall: isDamaged || (isInstalled && !enabled),
    // No plugin has a way to clear its data yet.
    canClearData: false,
  });
}
