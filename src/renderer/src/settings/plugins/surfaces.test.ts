/*
 * Checks which surface state comes out of an overview, a failed read and the lifecycle of a
 * plugin. A table of cases starts from one healthy reminders plugin and changes only what each
 * case is about. Several cases set two conditions at once, to pin down which one wins.
 */
import { expect, test } from 'vitest';
import type {
  PluginCenterItem,
  PluginCenterOverview,
  PluginInstallation,
  PluginLifecycleState,
} from '../../../../shared/plugins.ts';
import { type PluginSurfaceState, resolvePluginSurface } from './surfaces.ts';

const reminders = {
  id: 'builtin.personal-reminders',
  contributions: ['settings.section'],
  lifecycleState: 'active',
  userEnabled: true,
} as const;

/**
 * A null version is what makes a plugin count as missing.
 */
const notInstalled = { installedVersion: null } as PluginInstallation;
/**
 * Has no version either, so its case also proves that damage is checked before absence.
 */
const damaged = { ...notInstalled, state: 'damaged' } as PluginInstallation;

const overviewWith = (item: Partial<PluginCenterItem>, enabled = true) =>
  ({ enabled, items: [{ ...reminders, ...item }] }) as unknown as PluginCenterOverview;

test('the settings of a plugin are there only while it runs', () => {
  // These run with userEnabled: true; otherwise each would end as 'disabled'.
  const lives: [PluginLifecycleState, PluginSurfaceState][] = [
    ['active', 'active'],
    ['deactivating', 'changing'],
    ['disabled', 'failed'],
    ['incompatible', 'incompatible'],
    ['paused', 'inactive'],
  ];
  // The run without plugins has the plugin switched off and still expects 'active'. Damaged and
  // missing files likewise win over the switch.
  const cases: [what: string, overview: PluginCenterOverview | null, loadFailed: boolean, PluginSurfaceState][] = [
    ['nothing known yet', null, false, 'loading'],
    ['not to be known', null, true, 'unavailable'],
    ['a run without plugins', overviewWith({ userEnabled: false }, false), false, 'active'],
    ['another plugin', overviewWith({ id: 'builtin.rest-screen' }), false, 'unavailable'],
    ['a plugin without settings', overviewWith({ contributions: [] }), false, 'unavailable'],
    ['switched off', overviewWith({ userEnabled: false }), false, 'disabled'],
    ['damaged', overviewWith({ userEnabled: false, installation: damaged }), false, 'failed'],
    ['not fetched yet', overviewWith({ userEnabled: false, installation: notInstalled }), false, 'missing'],
    ...lives.map(([lifecycleState, state]): [string, PluginCenterOverview, boolean, PluginSurfaceState] => [
      lifecycleState,
      overviewWith({ lifecycleState }),
      false,
      state,
    ]),
  ];
  for (const [what, overview, loadFailed, state] of cases) {
    // The case name is compared too, so a failure shows which case broke.
    expect([what, resolvePluginSurface(overview, loadFailed, 'settings.personal-reminders').state]).toEqual([
      what,
      state,
    ]);
  }
});
