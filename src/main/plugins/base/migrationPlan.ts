/*
 * Plans the upgrade without carrying it out: each distribution entry gets one step, and the plan
 * says whether a download is needed. Both lists of ids are checked first, then the entries are
 * walked once in their order. Plugins held back along the way are remembered, so that those
 * requiring them are held back too. This relies on dependencies standing before their dependents,
 * as `buildDistributionManifest` enforces.
 */
import { deepFreeze } from '../../../shared/json.ts';
import {
  builtinDistributionManifest,
  type DistributionEntry,
  FirstPartyPluginDistributionError,
  requireDistributionEntry,
} from './distribution.ts';

/** What happens to each plugin when a version that came with all of them is upgraded to one that downloads them. */

export interface PluginMigrationStep {
  readonly pluginId: string;
  readonly action:
    | 'retain-bundled'
    | 'preserve-disabled'
    | 'blocked-dependency'
    | 'retain-installed'
    | 'download-required';
  readonly alreadyInstalled: boolean;
  readonly blockedBy: readonly string[];
}

export interface PluginMigrationPlan {
  readonly schemaVersion: 1;
  readonly networkRequired: boolean;
  readonly steps: readonly PluginMigrationStep[];
}

interface Installation {
  /** By the user's choice. */
  readonly disabledPluginIds: readonly string[];
  readonly installedPluginIds: readonly string[];
}

/** Plugins that the user has switched off are not downloaded, nor are those that require them. */
export function planPluginMigration(
  { disabledPluginIds, installedPluginIds }: Installation,
  entries: readonly DistributionEntry[] = builtinDistributionManifest,
): PluginMigrationPlan {
  const disabled = idsOfRemote('disabled', disabledPluginIds, entries);
  const installed = idsOfRemote('installed', installedPluginIds, entries);
  const heldBack = new Set<string>();
  const steps = entries.map(({ id, delivery, targetManifest }): PluginMigrationStep => {
    const step = { pluginId: id, alreadyInstalled: installed.has(id), blockedBy: [] };
    if (delivery === 'bundled-required') return { ...step, action: 'retain-bundled' };
    const blockedBy = targetManifest.dependencies.required.filter((dependency) => heldBack.has(dependency));
    // Recorded before returning, so a block travels on: with a switched off, b requiring only a,
    // and c requiring only b, c is blocked by b.
    if (disabled.has(id) || blockedBy.length) heldBack.add(id);
    // Goes first, so a plugin that is both switched off and blocked keeps the user's choice as its
    // reason, with `blockedBy` empty.
    if (disabled.has(id)) return { ...step, action: 'preserve-disabled' };
    if (blockedBy.length) return { ...step, action: 'blocked-dependency', blockedBy };
    return { ...step, action: installed.has(id) ? 'retain-installed' : 'download-required' };
  });
  const networkRequired = steps.some(({ action }) => action === 'download-required');
  return deepFreeze({ schemaVersion: 1, networkRequired, steps });
}

function idsOfRemote(list: string, ids: readonly string[], entries: readonly DistributionEntry[]): Set<string> {
  const known = new Set<string>();
  for (const id of ids) {
    // Unknown ids throw inside the lookup. Plugins that are `bundled-required` cannot be in either
    // list, and neither can repeats.
    if (requireDistributionEntry(id, entries).delivery !== 'remote-optional' || known.has(id)) {
      throw new FirstPartyPluginDistributionError('INVALID_MIGRATION_STATE', id, `插件 ${list} 状态不合法`);
    }
    known.add(id);
  }
  return known;
}
