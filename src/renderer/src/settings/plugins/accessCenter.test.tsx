import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import type {
  DistributionOperation,
  PluginActionResult,
  PluginCenterItem,
  PluginCenterOverview,
  PluginInstallation,
} from '../../../../shared/plugins.ts';
import { AccessCenter, frameworkHealth, isUsable, managementTarget } from './accessCenter.ts';
import { PluginCard } from './PluginCard.tsx';
import { pluginFailure } from './pluginFailure.ts';

const archive: PluginCenterItem = {
  id: 'builtin.desktop-archive',
  displayName: { zh: '桌面收纳', en: 'Desktop Archive' },
  version: '1.0.0',
  kind: 'builtin-optional',
  category: 'feature',
  bundled: true,
  required: false,
  disableable: true,
  updatePolicy: 'app-locked',
  privacyLevel: 'content-access',
  permissions: ['desktop.files'],
  dependencies: { required: [], optional: [] },
  capabilities: { provides: ['desktop.archive'], requires: [], optional: [] },
  contributions: ['settings.section'],
  registryState: 'registered',
  lifecycleState: 'active',
  runtimeErrorCode: null,
  implementation: 'plugin-host',
  userControllable: true,
  userEnabled: true,
  disableBlockedByDependents: false,
};

const overviewOf = (...items: Partial<PluginCenterItem>[]): PluginCenterOverview => ({
  schemaVersion: 2,
  enabled: true,
  safeMode: false,
  safeModeReason: null,
  items: items.map((item) => ({ ...archive, ...item })),
});

test('a card offers what can be done with its plugin now', () => {
  const offers = (
    item: Partial<PluginCenterItem>,
    more: { changing?: boolean; manage?: boolean; needs?: PluginCenterItem[] } = {},
  ) => {
    const markup = renderToStaticMarkup(
      <PluginCard
        item={{ ...archive, ...item }}
        language="en"
        needs={more.needs ?? []}
        notice={null}
        changing={more.changing ?? false}
        actionsDisabled={more.changing ?? false}
        onSetEnabled={() => {}}
        onDistributionAction={() => {}}
        onManage={more.manage ? () => {} : undefined}
      />,
    );
    return [...markup.matchAll(/<(?:button([^>]*)>|input type="(?=checkbox))([^<"]*)/g)].map(
      ([, attributes = '', words]) => (attributes.includes('aria-disabled') ? `(${words})` : words),
    );
  };
  const fetched = (
    state: PluginInstallation['state'],
    can: string,
    operation: DistributionOperation | null = null,
  ) => ({
    bundled: false,
    installation: {
      state,
      operation,
      ...Object.fromEntries(can.split(' ').map((name) => [`can${name}`, true])),
    } as unknown as PluginInstallation,
  });

  expect(offers({})).toEqual(['Disable']);
  expect(offers({ userEnabled: false }, { changing: true })).toEqual(['(Enabling…)']);
  expect(offers({ category: 'agent' }, { manage: true })).toEqual(['Manage', 'Disable']);
  expect(offers({ userControllable: false, implementation: 'aggregate-shell' })).toEqual([]);
  expect(offers(fetched('not-installed', 'Install'))).toEqual(['Install plugin']);
  expect(offers(fetched('active', 'Disable'))).toEqual(['Disable']);
  expect(offers(fetched('failed', 'Enable Disable'))).toEqual(['Restart', 'Disable']);
  expect(offers(fetched('damaged', 'Install Uninstall'))).toEqual(['Install again', 'Uninstall plugin']);
  expect(offers(fetched('update-available', 'Enable Update Rollback Uninstall ClearData'))).toEqual([
    'Enable',
    'Update plugin',
    'Roll back previous version',
    'checkbox',
    'Uninstall plugin',
  ]);
  const needs = [archive];
  expect(offers({ userEnabled: false }, { needs })).toEqual(['(Enable)']);
  expect(offers(fetched('update-available', 'Enable Update'), { needs })).toEqual(['(Enable)', 'Update plugin']);
  expect(offers(fetched('downloading', 'Enable Update', 'update'))).toEqual(['(Enable)', '(Downloading update…)']);
});

test('a failed card says what happened, and names a button that is there', () => {
  const fetched = (installation: Partial<PluginInstallation>, userEnabled = false) => ({
    ...{ bundled: false, lifecycleState: 'failed' as const, userEnabled },
    installation: installation as PluginInstallation,
  });
  const failed = (failedOperation: DistributionOperation, errorCode: string, more: Partial<PluginInstallation> = {}) =>
    fetched({ state: 'failed', failedOperation, errorCode, ...more }, more.canDisable);
  const cases: [item: Partial<PluginCenterItem>, said: string | null][] = [
    [{}, null],
    [
      { lifecycleState: 'failed', runtimeErrorCode: 'HOOK_FAILED' },
      'It did not start; press “Revalidate plugin framework”',
    ],
    [{ lifecycleState: 'disabled', runtimeErrorCode: 'SAFE_MODE' }, 'Safe mode keeps it off; press “Revalidate'],
    [fetched({ state: 'damaged', failedOperation: 'enable' }), 'Its files are damaged; press “Install again”'],
    [
      failed('install', 'DISK_FULL', { state: 'damaged' }),
      'The disk is full; make some room, then press “Install again”',
    ],
    [failed('install', 'HASH_MISMATCH'), 'The download failed; press “Install plugin”'],
    [failed('update', 'DISK_FULL'), 'The disk is full; make some room, then press “Update plugin”'],
    [failed('enable', 'DISTRIBUTION_FAILED', { canEnable: true }), 'It did not start; press “Enable”'],
    [failed('enable', 'STATE_UNAVAILABLE'), 'It did not start; press “Revalidate plugin framework”'],
    [
      failed('enable', 'PROCESS_EXITED', { canEnable: true, canDisable: true }),
      'It stopped unexpectedly; press “Restart”',
    ],
    [
      failed('enable', 'WRONG_SIGNER', { canDisable: true }),
      'It does not fit this version of Vantrel Pal; press “Disable”',
    ],
    [failed('enable', 'WRONG_SIGNER', { canUpdate: true }), 'press “Update plugin”'],
  ];
  for (const [item, said] of cases) {
    const heard = pluginFailure({ ...archive, ...item }, 'en');
    expect(heard).toEqual(said && expect.stringContaining(said));
  }
});

test('the user hears how each action went, and why nothing came of it', async () => {
  let answer: () => Promise<PluginActionResult>;
  const center = new AccessCenter({
    change: () => answer(),
    refreshCatalog: () => answer(),
    retryHost: () => answer(),
  });
  const overview = overviewOf({ id: 'builtin.broken', lifecycleState: 'failed' });
  const hear = async (act: () => Promise<void>, errorCode?: string) => {
    answer = async () => (errorCode ? { ok: false, overview, errorCode } : { ok: true, overview });
    if (errorCode === 'thrown') answer = () => Promise.reject(new Error('The window was closed'));
    await act();
    const { notice } = center.state;
    return `${notice?.pluginId} ${notice?.hasFailed ? 'failed' : 'done'}: ${notice?.text('en')}`;
  };
  const disable = () => center.change(archive, 'disable');
  const cases: [heard: string, act: () => Promise<void>, errorCode?: string][] = [
    [`${archive.id} done: Desktop Archive disabled`, disable],
    [`${archive.id} done: Desktop Archive installed; enable it explicitly`, () => center.change(archive, 'install')],
    [`${archive.id} failed: This plugin cannot be disabled while another`, disable, 'DEPENDENTS_ACTIVE'],
    [`${archive.id} failed: This plugin is handling an install`, disable, 'OPERATION_IN_PROGRESS'],
    [`${archive.id} failed: The plugin state could not be changed`, disable, 'LIFECYCLE_FAILED'],
    [`${archive.id} failed: The plugin state could not be changed`, disable, 'thrown'],
    ['null done: Plugin framework validation passed', center.retryHost],
    ['null failed: This plugin is handling an install', center.retryHost, 'OPERATION_IN_PROGRESS'],
    ['null failed: Plugin framework validation failed', center.retryHost, 'HOST_RETRY_FAILED'],
    ['null failed: Still not running: Desktop Archive.', center.retryHost, 'PLUGINS_FAILED'],
    ['null failed: The official plugin catalog is unavailable', center.refreshCatalog, 'DISTRIBUTION_UNAVAILABLE'],
    ['null failed: The official plugin catalog is unavailable', center.refreshCatalog, 'DISTRIBUTION_FAILED'],
    ['null failed: The official plugin catalog is unavailable', center.refreshCatalog, 'thrown'],
  ];
  for (const [heard, act, errorCode] of cases) expect(await hear(act, errorCode)).toContain(heard);
  // No notice: the plugin's card shows the failure itself.
  await hear(() => center.change({ ...archive, id: 'builtin.broken' }, 'enable'), 'LIFECYCLE_FAILED');
  expect(center.state.notice).toBeNull();
});

test('a panel is there while its plugin runs, and in a run without plugins', () => {
  const usable = (overview: PluginCenterOverview | null, changingPluginId: string | null = null) =>
    isUsable(
      { overview, changingPluginId, loadFailed: false, retryingHost: false, refreshingCatalog: false },
      archive.id,
    );
  expect(usable(overviewOf({}))).toBe(true);
  expect(usable({ ...overviewOf(), enabled: false })).toBe(true);
  expect([
    usable(null),
    usable(overviewOf()),
    usable(overviewOf({}), archive.id),
    usable(overviewOf({ lifecycleState: 'failed' })),
    usable(overviewOf({ userEnabled: false })),
  ]).toEqual([false, false, false, false, false]);

  const target = (item: Partial<PluginCenterItem>) => managementTarget({ ...archive, ...item })?.targetId;
  expect(target({ id: 'agent.codex', category: 'agent' })).toBe('integration.agent-runtime');
  expect(target({ id: 'application.wps', category: 'application' })).toBe('application.wps');
  expect(target({})).toBe(undefined);
});

test('one line says how all plugins are', () => {
  const off = { userEnabled: false, lifecycleState: 'inactive' } as const;
  const health = (overview: PluginCenterOverview) => frameworkHealth(overview, 'en');
  expect(health(overviewOf({}, {}, {}, off, off, { lifecycleState: 'failed' }))).toBe(
    'Plugin framework ready · 6 items total · 3 active · 2 not enabled · 1 not running',
  );
  expect(health(overviewOf({}))).toBe('Plugin framework ready · 1 items total · 1 active');
  expect(health({ ...overviewOf({}), safeMode: true })).toMatch(/safe mode/);
  expect(health({ ...overviewOf(), enabled: false })).toMatch(/recovery switch/);
});
