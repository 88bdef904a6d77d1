/*
 * Tests the registry service together with the real registry, plugin host, event bus and storage
 * manager, on files in a temporary folder. `open` builds a new service over the same folder, so
 * calling it twice in a test acts as a restart. `stored` and `store` go around the service and
 * read or write its preference file directly. The tests then compare three things: the answer to a
 * call, the overview, and what is on disk.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { systemClock } from '../../../shared/clock.ts';
import type { PluginCenterOverview, PluginInstallation } from '../../../shared/plugins.ts';
import type { Disk } from '../../base/disk.ts';
import { MortalDisk } from '../../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { PluginOperationTracker } from '../base/operationTracker.ts';
import { type PluginDistribution, ProductPluginDistributionError } from '../base/productDistribution.ts';
import { createBuiltinPluginRegistry } from '../base/registry.ts';
import type { PluginRuntime } from '../base/runtime.ts';
import { PluginStorageManager } from '../base/storage.ts';
import { PluginEventBus } from '../host/eventBus.ts';
import { PluginHost } from '../host/pluginHost.ts';
import { PluginRegistryService } from './registryService.ts';

let rootDirectory: string;
beforeEach(() => {
  rootDirectory = temporaryFolder();
});
/**
 * A function, because `rootDirectory` gets a new value before each test.
 */
const folder = () => join(rootDirectory, 'system.plugin-preferences');
const stored = () => JSON.parse(readFileSync(join(folder(), 'state.json'), 'utf8')).data;
/**
 * Puts any data into the envelope that the storage expects. A test passes another `schemaVersion`
 * to get a file that this version cannot use.
 */
const store = (data: unknown, schemaVersion = 1) => {
  mkdirSync(folder(), { recursive: true });
  const envelope = { schemaVersion, revision: 1, updatedAt: '2027-01-01', data };
  writeFileSync(join(folder(), 'state.json'), JSON.stringify(envelope));
};

const reminders = 'builtin.personal-reminders';
const archive = 'builtin.desktop-archive';
/**
 * In alphabetical order, because the tests compare this list directly with lists in registry
 * order.
 */
const applications = ['blender', 'browser', 'jetbrains', 'obsidian', 'terminal', 'vscode', 'wps'].map(
  (name) => `application.${name}`,
);

interface Given {
  disk?: Disk;
  environment?: NodeJS.ProcessEnv;
  runtimes?: Record<string, PluginRuntime<unknown>>;
  findUnlinked?: () => Promise<string[]>;
  remotePluginIds?: string[];
  distribution?: PluginDistribution;
}

/** Starts the application again, with the same files. */
function open(given: Given = {}) {
  const { environment = {}, runtimes = {}, remotePluginIds } = given;
  const registry = createBuiltinPluginRegistry('0.5.0', 'linux', environment, { remotePluginIds });
  const tracker = new PluginOperationTracker();
  const log = { logError() {} };
  const storageManager = new PluginStorageManager({ rootDirectory, clock: systemClock, log, disk: given.disk });
  // The tests change `failing` between calls, so one service can meet both a host that starts and
  // one that cannot be made.
  const hosts = { made: 0, failing: false };
  const service = new PluginRegistryService({
    registry,
    tracker,
    storageManager,
    distribution: given.distribution,
    resolveInitialDisabledPluginIds: given.findUnlinked ?? (async () => []),
    log,
    hostFactory(options) {
      // Counted before the throw, so failed attempts are included in `made`.
      hosts.made++;
      if (hosts.failing) throw new Error('No host today');
      return new PluginHost({
        registry,
        // A plugin without a runtime of its own gets an empty one, which has no hooks that could
        // fail.
        runtimeFactory: ({ id }) => runtimes[id] ?? {},
        eventBus: new PluginEventBus({
          pluginIds: registry.plugins.map(({ manifest }) => manifest.id),
          clock: systemClock,
        }),
        storageManager,
        capabilityBroker: { scope: () => undefined, revokePlugin() {} },
        log,
        clock: systemClock,
        options,
      });
    },
  });
  // Asks for a new overview each time, so a result taken before a change is never reused.
  const itemOf = (id: string) => service.overview().items.find((item) => item.id === id);
  return { service, tracker, hosts, itemOf };
}
/**
 * A partial answer for `toMatchObject`; the other fields of the result are not compared.
 */
const refused = (errorCode: string) => ({ ok: false, errorCode });
const switchedOff = ({ items }: PluginCenterOverview) =>
  items.filter(({ userEnabled }) => !userEnabled).map(({ id }) => id);

test('what the user switches off stops, and is still off at the next start', async () => {
  const first = open();
  const seen: string[][] = [];
  // Each published overview is reduced to the ids that are off, so the history can be compared as
  // plain lists.
  first.service.subscribe((overview) => seen.push(switchedOff(overview)));
  await first.service.initialize();
  await first.service.settleApplicationDefaults();
  for (const id of [reminders, archive]) {
    expect(first.itemOf(id)).toMatchObject({ lifecycleState: 'active', userControllable: true });
    expect(await first.service.setPluginEnabled(id, false)).toMatchObject({ ok: true });
    expect(first.itemOf(id)).toMatchObject({ lifecycleState: 'inactive', userEnabled: false });
  }
  // The reminders were switched off first, yet the archive is listed first: the order is that of
  // the registry, not that of the user's clicks.
  expect([seen.at(-2), seen.at(-1)]).toEqual([[reminders], [archive, reminders]]);
  expect(stored()).toEqual({ disabledPluginIds: [archive, reminders], applicationDefaultsInitialized: true });

  const second = open();
  expect(switchedOff(await second.service.initialize())).toEqual([archive, reminders]);
  expect(second.itemOf(reminders)?.lifecycleState).toBe('inactive');
  expect(await second.service.setPluginEnabled(reminders, true)).toMatchObject({ ok: true });
  // Switching one plugin on again must leave the other choice alone.
  expect([second.itemOf(reminders)?.lifecycleState, second.service.preservedDisabledPluginIds()]).toEqual([
    'active',
    [archive],
  ]);
});

test('what cannot be switched is refused, with the reason', async () => {
  const { service, tracker, itemOf } = open();
  // Nothing has been initialized yet, so there is no host that could carry out the switch.
  expect(await service.setPluginEnabled(reminders, false)).toMatchObject(refused('HOST_UNAVAILABLE'));
  await service.initialize();
  let finish = () => {};
  // The promise stays open until `finish` is called, which keeps an operation on the archive
  // running during the refusals below.
  const work = tracker.run(archive, () => new Promise<void>((resolve) => (finish = resolve)));
  // One row for each reason. The archive could be switched off otherwise, as shown further down;
  // only its running operation stands in the way.
  const refusals: [string, boolean, string][] = [
    ['agent.none', true, 'PLUGIN_NOT_FOUND'],
    ['system.pet-shell', false, 'PLUGIN_NOT_DISABLEABLE'],
    ['integration.native-pet', false, 'PLUGIN_NOT_CONTROLLABLE'],
    ['builtin.conversation-center', false, 'DEPENDENTS_ACTIVE'],
    [archive, false, 'OPERATION_IN_PROGRESS'],
  ];
  for (const [id, enabled, code] of refusals) {
    expect(await service.setPluginEnabled(id, enabled), id).toMatchObject(refused(code));
  }
  expect(itemOf('builtin.conversation-center')).toMatchObject({
    disableBlockedByDependents: true,
    lifecycleState: 'active',
  });
  // A refusal must come before anything is saved: not even the folder exists.
  expect(existsSync(folder())).toBe(false);
  finish();
  await work;
  expect(await service.setPluginEnabled(archive, false)).toMatchObject({ ok: true });
  // The switch has to release its operation when it is done, or this run would be refused.
  expect(await tracker.run(archive, () => 'free again')).toBe('free again');

  // With the registry turned off by the environment, starting still works but gives no items, and
  // switching has its own error code.
  const { service: off } = open({ environment: { VANTREL_PLUGIN_REGISTRY_V0: '0' } });
  expect(await off.initialize()).toMatchObject({ enabled: false, items: [] });
  expect(await off.setPluginEnabled(reminders, false)).toMatchObject(refused('REGISTRY_DISABLED'));
});

test('a plugin that has failed is off when the user says so, and comes back with the next host', async () => {
  let isBroken = true;
  const dsh = 'agent.dsh';
  // The hook reads `isBroken` at each activation, so the same runtime can fail now and succeed
  // later.
  const { service, itemOf } = open({ runtimes: { [dsh]: { activate: () => isBroken && expect.fail('Broken') } } });
  await service.initialize();
  const failed = { lifecycleState: 'failed', runtimeErrorCode: 'HOOK_FAILED', userEnabled: true };
  // The elements are evaluated in order: the item is read before the retry, and the retry fails
  // because the hook is still broken.
  expect([itemOf(dsh), await service.retryHost()]).toMatchObject([failed, refused('PLUGINS_FAILED')]);
  expect(await service.setPluginEnabled(dsh, false)).toMatchObject({ ok: true });
  // The old error disappears from view as soon as the user has switched the plugin off.
  expect(itemOf(dsh)).toMatchObject({ lifecycleState: 'inactive', runtimeErrorCode: null, userEnabled: false });
  expect(stored().disabledPluginIds).toEqual([dsh]);
  // The hook is still broken, but a plugin that is off is not activated, so the new host has no
  // failure to report.
  expect(await service.retryHost()).toMatchObject({ ok: true });
  expect(await service.setPluginEnabled(dsh, true)).toMatchObject(refused('LIFECYCLE_FAILED'));
  // The activation failed, but the choice to have the plugin on is kept. That is why a new host
  // can bring it back below without another switch.
  expect(itemOf(dsh)).toMatchObject(failed);
  isBroken = false;
  expect([await service.retryHost(), itemOf(dsh)?.lifecycleState]).toMatchObject([{ ok: true }, 'active']);
});

test('a plugin that needs another one waits for it, and comes on once that is there', async () => {
  const [chat, wechat] = ['builtin.conversation-center', 'integration.wechat-experiment'];
  const { service, itemOf } = open();
  await service.initialize();
  // The dependent goes off first, since a plugin with active dependents cannot be switched off.
  for (const id of [wechat, chat]) await service.setPluginEnabled(id, false);
  expect(await service.setPluginEnabled(wechat, true)).toMatchObject(refused('LIFECYCLE_FAILED'));
  // Unlike a hook that fails, a missing dependency leaves the plugin switched off.
  expect(itemOf(wechat)).toMatchObject({ lifecycleState: 'inactive', userEnabled: false });
  // The order matters here: the conversation center must be active before the plugin that needs
  // it.
  for (const id of [chat, wechat]) expect(await service.setPluginEnabled(id, true)).toMatchObject({ ok: true });
});

test('choices that cannot be read cost one run at most, and are kept', async () => {
  const first = open();
  await first.service.initialize();
  await first.service.settleApplicationDefaults();
  await first.service.setPluginEnabled(archive, false);

  // Of these ids only the last two survive: 7 is no text, and the next two are not plugins that
  // the user can switch. The 1 is not `true`, so the applications count as not settled.
  store({
    disabledPluginIds: [7, 'agent.none', 'system.pet-shell', reminders, archive],
    applicationDefaultsInitialized: 1,
  });
  // The applications are all off because this start has not settled them. Sorting puts the
  // combined list into registry order.
  expect(switchedOff(await open().service.initialize())).toEqual([archive, ...applications, reminders].sort());

  for (const [name, schemaVersion] of [
    ['damaged', 1],
    ['newer', 2],
  ] as const) {
    const file = join(folder(), 'state.json');
    store({ disabledPluginIds: [archive] }, schemaVersion);
    // The backup is damaged as well, so that no readable copy is left to recover from.
    if (name === 'damaged') for (const path of [file, `${file}.bak`]) writeFileSync(path, '{');
    const before = readFileSync(file, 'utf8');
    const { service, itemOf } = open({ findUnlinked: async () => ['application.wps'] });
    await service.initialize();
    await service.settleApplicationDefaults();
    // This run works with defaults: the archive is active although the newer file lists it, and
    // the application found unlinked is off. Settling the defaults must not have touched the file.
    expect(
      [itemOf(archive)?.lifecycleState, itemOf('application.wps')?.userEnabled, readFileSync(file, 'utf8')],
      name,
    ).toEqual(['active', false, before]);
    const answer = await service.setPluginEnabled(reminders, false);
    if (name === 'damaged') {
      // A change by the user does replace a damaged file. Only that change is saved; the unlinked
      // application is not in the list.
      expect([answer.ok, stored().disabledPluginIds]).toEqual([true, [reminders]]);
      const aside = readdirSync(folder()).find((entry) => entry.includes('corrupt'))!;
      // The damaged content is moved aside and not lost.
      expect(readFileSync(join(folder(), aside), 'utf8')).toBe('{');
    } else {
      // A file of a newer schema is not replaced even for the user, so the switch is refused and
      // the plugin runs on.
      expect(answer).toMatchObject(refused('PREFERENCE_WRITE_FAILED'));
      expect([itemOf(reminders), readFileSync(file, 'utf8')]).toMatchObject([
        { lifecycleState: 'active', userEnabled: true },
        before,
      ]);
    }
  }
});

test('killed at any step, the choices are the old or the new', async () => {
  let kills = 0;
  // Each round gives the disk a count one higher than before, and the loop ends with the first
  // round that the disk survives.
  for (let isKilled = true; isKilled; kills++) {
    // Every round starts from the same saved state, with only the archive off.
    rmSync(rootDirectory, { recursive: true, force: true });
    const before = open();
    await before.service.initialize();
    await before.service.settleApplicationDefaults();
    await before.service.setPluginEnabled(archive, false);
    const disk = new MortalDisk(kills);
    const { service } = open({ disk });
    await service.initialize();
    const answer = await service.setPluginEnabled(reminders, false);
    isKilled = disk.isDead;
    // Read through an ordinary disk, as the next start after the crash would do.
    const off = switchedOff(await open().service.initialize());
    const choices = [[archive, reminders], [archive]];
    // The old choices are accepted only if the disk died and the call did not report success. If
    // it answered `ok`, or the disk survived, the new choices must be there.
    expect(isKilled && !answer.ok ? choices : choices.slice(0, 1), `killed at ${disk.steps.at(-1)}`).toContainEqual(
      off,
    );
  }
  // `kills` equals the number of rounds. This catches a loop that ends early because the disk was
  // hardly used.
  expect(kills).toBeGreaterThan(8);
});

test('at the first start the linked applications come on, once they are found and unless the user was quicker', async () => {
  // Receives the resolve function of the search, so the test decides when the applications are
  // found.
  let found = (_: string[]) => {};
  const { service, itemOf } = open({ findUnlinked: () => new Promise((resolve) => (found = resolve)) });
  // Until the search has answered, every application is off.
  expect(switchedOff(await service.initialize())).toEqual(applications);
  expect(itemOf('application.vscode')?.lifecycleState).toBe('inactive');
  // Not awaited, because it waits for the search. The two switches below fall into that gap.
  const settled = service.settleApplicationDefaults();
  await service.setPluginEnabled('application.wps', true);
  await service.setPluginEnabled('application.vscode', false);
  // Each id tests a rule: the user has already switched the first on, the second is untouched, and
  // the third is no application.
  found(['application.wps', 'application.blender', 'agent.codex']);
  await settled;
  // Blender is off because of the search and vscode because of the user. The user's choice for wps
  // wins over the search, and the agent is left alone.
  const off = ['application.blender', 'application.vscode'];
  expect([switchedOff(service.overview()), stored()]).toEqual([
    off,
    { disabledPluginIds: off, applicationDefaultsInitialized: true },
  ]);
  expect([itemOf('application.browser')?.lifecycleState, itemOf('application.blender')?.lifecycleState]).toEqual([
    'active',
    'inactive',
  ]);
  // The saved choices are settled, so a second search would fail the test.
  const next = open({ findUnlinked: () => expect.fail('Asked again') });
  expect(switchedOff(await next.service.initialize())).toEqual(off);
  await next.service.settleApplicationDefaults();

  // Without the folder the next start counts as a first one again.
  rmSync(folder(), { recursive: true });
  const blind = open({ findUnlinked: () => Promise.reject(new Error('Nothing to see')) });
  await blind.service.initialize();
  await blind.service.settleApplicationDefaults();
  // When the search fails, the applications come on, but nothing is saved as settled.
  expect([switchedOff(blind.service.overview()), existsSync(folder())]).toEqual([[], false]);
});

test('a host that is started again brings everything back, and agents go to work at once', async () => {
  let tracker: PluginOperationTracker;
  const results: unknown[] = [];
  // The hook does not wait for this operation. Both outcomes are collected, so a refusal by the
  // tracker would show up in `results`.
  const resume = () =>
    void tracker
      .run('agent.codex', () => 'resumed')
      .then(
        (result) => results.push(result),
        (error) => results.push(error),
      );
  let isBroken = true;
  const opened = open({
    runtimes: {
      'agent.codex': { activate: resume },
      'resource.characters': { activate: () => isBroken && expect.fail('Broken') },
    },
  });
  const { service, hosts, itemOf } = opened;
  // Must be set before the first host starts, because `resume` uses it during activation.
  tracker = opened.tracker;
  hosts.failing = true;
  await expect(service.initialize()).rejects.toThrow('No host today');
  hosts.failing = false;
  // After the failed attempt the service can be initialized again. Now a host is made, but the
  // broken required plugin puts it into safe mode.
  expect(await service.initialize()).toMatchObject({ safeMode: true, safeModeReason: 'required-plugin-failure' });
  expect(await service.setPluginEnabled(archive, false)).toMatchObject(refused('HOST_UNAVAILABLE'));

  expect(await service.retryHost()).toMatchObject(refused('PLUGINS_FAILED'));
  isBroken = false;
  // A running operation on any plugin, here the archive, must hold back the restart of the whole
  // host.
  const work = tracker.run(archive, async () =>
    expect(await service.retryHost()).toMatchObject(refused('OPERATION_IN_PROGRESS')),
  );
  await work;
  // One attempt that threw, one that ended in safe mode and one failed retry. The retry refused
  // just above made no host.
  expect(hosts.made).toBe(3);
  expect(await service.retryHost()).toMatchObject({ ok: true, overview: { safeMode: false } });
  // A single entry after several hosts: the agent was activated only by the one that came up
  // whole, and its operation was not refused.
  expect([itemOf(archive)?.lifecycleState, results]).toEqual(['active', ['resumed']]);

  // The choice cannot be saved, so the agent is switched on again. It begins operations at once, too.
  store({}, 2);
  expect(await service.setPluginEnabled('agent.codex', false)).toMatchObject(refused('PREFERENCE_WRITE_FAILED'));
  // The second entry comes from switching the agent on again after the failed save; its operation
  // was let through then, too.
  expect([itemOf('agent.codex')?.lifecycleState, results]).toEqual(['active', ['resumed', 'resumed']]);

  hosts.failing = true;
  expect(await service.retryHost()).toMatchObject(refused('HOST_RETRY_FAILED'));
  // After a retry that could not make a host, the service is without one, and the next retry can
  // still succeed.
  expect(await service.setPluginEnabled(archive, false)).toMatchObject(refused('HOST_UNAVAILABLE'));
  hosts.failing = false;
  expect(await service.retryHost()).toMatchObject({ ok: true });
  await service.shutdown();
  expect([itemOf(archive)?.lifecycleState, await service.setPluginEnabled(archive, true)]).toMatchObject([
    'inactive',
    refused('HOST_UNAVAILABLE'),
  ]);
});

test('plugins from packages are left to their distribution', async () => {
  expect(await open().service.installPlugin('agent.codex')).toMatchObject(refused('DISTRIBUTION_UNCONFIGURED'));

  const calls: unknown[][] = [];
  const chat = 'builtin.conversation-center';
  const wechat = 'integration.wechat-experiment';
  // Shared by the fake distribution below: `setEnabled` writes it and `installation` reads it, so
  // a switch shows in the next overview.
  const states = new Map<string, PluginInstallation['state']>([
    [chat, 'installed-disabled'],
    [wechat, 'installed-disabled'],
  ]);
  let tell = () => {};
  // Makes a method that only records its name and arguments and then resolves without a value.
  const call =
    (name: string) =>
    async (...given: unknown[]) =>
      void calls.push([name, ...given]);
  const distribution: PluginDistribution = {
    // The service must come up even though its distribution does not.
    initialize: () => Promise.reject(new Error('Damaged')),
    shutdown: call('shutdown'),
    reconnect: call('reconnect'),
    subscribe: (listener) => {
      tell = listener;
      return () => {};
    },
    overview: () => ({ status: 'ready', catalogSequence: 1, errorCode: null, officialOnly: true }),
    installation: ({ id }) => {
      const state = states.get(id);
      // Undefined for plugins outside the map, which are then treated as plugins of the host.
      return state && ({ state, installedVersion: '1.0.0', canDisable: state === 'active' } as PluginInstallation);
    },
    setEnabled: async (id, enabled) => void states.set(id, enabled ? 'active' : 'installed-disabled'),
    refreshCatalog: () => Promise.reject(new ProductPluginDistributionError('CATALOG_EXPIRED', '')),
    // The error has a `code`, but is not of the distribution's own class. Its code must not reach
    // the user, so the answer below is `DISTRIBUTION_FAILED`.
    install: () => Promise.reject(Object.assign(new Error('No such file'), { code: 'ENOENT' })),
    update: call('update'),
    rollback: call('rollback'),
    uninstall: call('uninstall'),
  };
  const { service, itemOf, tracker } = open({ distribution, remotePluginIds: [chat, wechat] });
  let published = 0;
  service.subscribe(() => published++);
  expect(await service.initialize()).toMatchObject({ distribution: { status: 'ready' } });
  tell();
  // Two overviews have been published by now, after the start and after the message from the
  // distribution.
  expect([published, itemOf(chat), itemOf(archive)]).toMatchObject([
    2,
    { lifecycleState: 'inactive', userControllable: true, userEnabled: false },
    { lifecycleState: 'active' },
  ]);
  // The steps build on each other: the first is refused because the conversation center is still
  // off, and the third succeeds because the second switched it on. They are functions, so each
  // begins only after the one before has answered.
  const steps: [() => Promise<unknown>, object][] = [
    [() => service.setPluginEnabled(wechat, true), refused('LIFECYCLE_FAILED')],
    [() => service.setPluginEnabled(chat, true), { ok: true }],
    [() => service.setPluginEnabled(wechat, true), { ok: true }],
    [() => service.setPluginEnabled(chat, false), refused('DEPENDENTS_ACTIVE')],
    [() => service.uninstallPlugin(chat, true), refused('DEPENDENTS_ACTIVE')],
    [() => service.uninstallPlugin(wechat, true), { ok: true }],
    [() => service.refreshPluginCatalog(), refused('CATALOG_EXPIRED')],
    [() => service.installPlugin(wechat), refused('DISTRIBUTION_FAILED')],
    [() => service.updatePlugin(wechat), { ok: true }],
    [() => tracker.run(wechat, () => service.rollbackPlugin(wechat)), refused('OPERATION_IN_PROGRESS')],
    [() => service.retryHost(), { ok: true }],
  ];
  for (const [step, answer] of steps) expect(await step(), String(step)).toMatchObject(answer);
  // Still blocked after the uninstall, because the fake only records that call and leaves the
  // dependent active in `states`.
  expect(itemOf(chat)).toMatchObject({ lifecycleState: 'active', userEnabled: true, disableBlockedByDependents: true });
  // Refused calls never reach the distribution: the uninstall of the conversation center and the
  // rollback are absent. Retrying the host also reconnects the distribution.
  expect(calls).toEqual([['uninstall', wechat, true], ['update', wechat], ['reconnect']]);
});
