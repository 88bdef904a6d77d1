/*
 * Tests the distribution of downloadable plugins, and the migration that fetches them for users of
 * an older application, against a machine held in memory. The maps and sets of `Machine` play its
 * disk, and `start()` builds a new distribution over them, so a second call acts as a restart. A
 * test plants errors by step name, calls the distribution or the migration, and then compares the
 * plugin's card, the recorded lifecycle changes and the machine's own state. Planted errors stay
 * until the test or a matching step of the machine removes them, so their order relative to the
 * calls matters.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { CodedError } from '../../base/codedError.ts';
import { builtinDistributionManifest } from '../base/distribution.ts';
import type { InstalledPluginSnapshot } from '../base/installedPlugin.ts';
import type { LocalPluginLifecycleSnapshot } from '../base/localLifecycle.ts';
import type { PluginManifest } from '../base/manifest.ts';
import { createBuiltinPluginRegistry } from '../base/registry.ts';
import { ProductPluginDistribution } from './productDistribution.ts';
import { FirstPartyPluginUpgradeMigration, rememberFreshInstall } from './upgradeMigration.ts';

const remotePluginIds = builtinDistributionManifest
  .filter(({ delivery }) => delivery === 'remote-optional')
  .map(({ id }) => id);
/**
 * Shared by all tests, and also the source of the manifests that the fake catalog and the fake
 * snapshots hand out.
 */
const registry = createBuiltinPluginRegistry('0.5.0', 'linux', {}, { remotePluginIds });

const archive = 'builtin.desktop-archive';
const chat = 'builtin.conversation-center';
const wechat = 'integration.wechat-experiment';

/**
 * Thrown with ALREADY_ENABLED in the second test: the caller must then get PLUGIN_RUNNING with the
 * same message, while the card keeps ALREADY_ENABLED.
 */
class LocalPluginLifecycleV1Error extends CodedError<string> {
  override readonly name = 'LocalPluginLifecycleV1Error';
}

/** The disk of one machine, which stays the same from one start to the next. */
class Machine {
  /**
   * By plugin id. `previous` is null while there is no version to go back to. Lifecycle steps
   * change a record in place; a download or a rollback replaces it with one that is neither
   * enabled nor adopted.
   */
  readonly installed = new Map<
    string,
    { version: string; previous: string | null; enabled: boolean; adopted: boolean }
  >();
  /**
   * Ids whose files cannot be read. The mark outlives a restart and goes away with a new download
   * or with `discardDamaged`.
   */
  readonly damaged = new Set<string>();
  /** Errors of single steps, by "step plugin". */
  readonly troubles = new Map<string, Error>();
  /**
   * The version that the catalog names for each plugin. A download also takes its version from
   * here, at the moment it runs.
   */
  readonly offered = new Map([archive, chat, wechat].map((id) => [id, '0.5.0']));
  /** Permissions of plugins, where they are not those that the application knows. */
  readonly permissions = new Map<string, PluginManifest['permissions']>();
  /**
   * Lifecycle changes in the order they were reported, as "id state". It is kept over restarts, so
   * tests empty it before the part they check.
   */
  readonly heard: string[] = [];
  /**
   * Stands for the processes, which is why `start()` replaces it while `installed` stays. A plugin
   * can therefore be enabled on disk and not running.
   */
  #running = new Set<string>();

  start() {
    this.#running = new Set();
    const distribution = new ProductPluginDistribution({
      registry,
      source: this.#source(),
      // The check comes first, so a change whose handling fails is not recorded.
      onPluginLifecycleChanged: async (id, { hostState }) => {
        this.#fail(`lead to ${id}`);
        this.heard.push(`${id} ${hostState}`);
      },
      log: { logError: () => {} },
    });
    // Asks the distribution anew at each call; a card read before an action does not show what the
    // action did.
    const card = (id: string) => distribution.installation(manifestOf(id));
    return { distribution, card };
  }

  runs(id: string): boolean {
    return this.#running.has(id);
  }

  /**
   * Leaves the plugin enabled on disk. The "state of" entry is never thrown: the lifecycle
   * snapshot only looks whether it exists, and reports "failed" instead of "stopped". The
   * distribution learns of the crash when the test calls `hostFailed`.
   */
  crash(id: string): void {
    this.#running.delete(id);
    this.troubles.set(`state of ${id}`, new Error('crashed'));
  }

  /**
   * Throws the planted error itself, again at each call until the entry is removed. The key must
   * match exactly, such as "enable builtin.conversation-center"; a misspelt one has no effect.
   */
  #fail(step: string): void {
    const trouble = this.troubles.get(step);
    if (trouble) throw trouble;
  }

  #snapshotOf(pluginId: string): InstalledPluginSnapshot | null {
    const there = this.installed.get(pluginId);
    if (!there) return null;
    // Permissions are looked up by version, not by plugin id. Setting them for "0.5.0" thus
    // changes that version of whatever plugin is read, and leaves its 0.6.0 as it was.
    const versionOf = (version: string) => ({
      ...{ pluginId, installId: version, version, signerKeyId: 'k' },
      manifest: {
        ...manifestOf(pluginId),
        permissions: this.permissions.get(version) ?? manifestOf(pluginId).permissions,
      },
    });
    const previous = there.previous ? versionOf(there.previous) : null;
    return { pluginId, current: versionOf(there.version), previous } as unknown as InstalledPluginSnapshot;
  }

  /**
   * Holds no state of its own, so objects made for the same id at different times agree with each
   * other.
   */
  #lifecycleOf(id: string) {
    const snapshot = async () => {
      // Without a record the defaults apply: version null makes `installed` false, and the plugin
      // counts as neither enabled nor adopted.
      const { version = null, previous = null, enabled = false, adopted = false } = this.installed.get(id) ?? {};
      return {
        ...{ pluginId: id, installed: version !== null, installedVersion: version, previousVersion: previous },
        ...{ currentInstallId: version, enabled, adopted },
        hostState: this.#running.has(id) ? 'active' : this.troubles.has(`state of ${id}`) ? 'failed' : 'stopped',
      } as LocalPluginLifecycleSnapshot;
    };
    // A planted error is thrown before the change, so a failed step leaves disk and process as
    // they were. The plugin must be installed, or the change gets no record. `shutdownEnabled`
    // only stops the process; `enabled` stays true, and that is what the next start goes by.
    const step = (name: string, change: (there: { enabled: boolean; adopted: boolean }) => void) => async () => {
      this.#fail(`${name} ${id}`);
      change(this.installed.get(id)!);
      return snapshot();
    };
    const run = () => void this.#running.add(id);
    const stop = () => void this.#running.delete(id);
    return {
      snapshot,
      adoptInstalled: step('adopt', (there) => Object.assign(there, { adopted: true, enabled: false })),
      enable: step('enable', (there) => {
        there.enabled = true;
        run();
      }),
      // Does not touch `enabled`. The crash mark is removed before the snapshot is taken. A
      // restore by hand skips the planted error, so a plugin that failed at the start can still
      // come up later with the error in place.
      restoreEnabled: async ({ isByHand = false } = {}) => {
        if (!isByHand) this.#fail(`restore ${id}`);
        this.troubles.delete(`state of ${id}`);
        run();
        return snapshot();
      },
      disable: step('disable', (there) => {
        there.enabled = false;
        stop();
      }),
      shutdownEnabled: step('stop', stop),
      // The snapshot is taken after the record is deleted, so it reports the plugin as not
      // installed.
      uninstall: async () => {
        this.#fail(`uninstall ${id}`);
        this.installed.delete(id);
        return { lifecycle: await snapshot() } as never;
      },
    };
  }

  #source() {
    return {
      remote: {
        end() {},
        // A refresh that succeeds also removes the "catalog" trouble, which makes downloads fail.
        // An install or update that succeeds despite that trouble proves that the catalog was
        // fetched on the way. The sequence is always 7, so a test can tell that a failed refresh
        // kept the earlier catalog.
        refreshCatalog: async () => {
          this.#fail('refresh');
          this.troubles.delete('catalog');
          const plugins = [...this.offered].map(([id, version]) => ({
            manifest: { ...manifestOf(id), version },
            signerKeyId: 'k',
          }));
          return { sequence: 7, plugins };
        },
        // Both errors come before any change to the disk. With 0.5.0 installed and 0.6.0 offered,
        // the record becomes version 0.6.0 with previous 0.5.0, switched off.
        downloadAndInstall: async (id: string) => {
          this.#fail('catalog');
          this.#fail(`download ${id}`);
          this.damaged.delete(id);
          const previous = this.installed.get(id)?.version ?? null;
          this.installed.set(id, { version: this.offered.get(id)!, previous, enabled: false, adopted: false });
          return { snapshot: this.#snapshotOf(id) } as never;
        },
      },
      installer: {
        // Damage throws, whereas a plugin that is not installed gives null; the two must lead to
        // different cards.
        readInstalledPlugin: async (id: string) => {
          if (this.damaged.has(id)) throw new Error('Not what was installed');
          return this.#snapshotOf(id);
        },
        // `delete` tells whether the mark was there, so an intact plugin keeps its record.
        discardDamaged: async (id: string) => {
          if (this.damaged.delete(id)) this.installed.delete(id);
        },
        // Runs the operation directly and remembers nothing, so each look sees the current disk.
        lookOnce: <Result>(operation: () => Promise<Result>) => operation(),
        // Swaps the two versions: 0.6.0 with previous 0.5.0 becomes 0.5.0 with previous 0.6.0.
        // There must be a previous version.
        rollbackToPrevious: async (id: string) => {
          const { version, previous } = this.installed.get(id)!;
          this.installed.set(id, { version: previous!, previous: version, enabled: false, adopted: false });
          return { snapshot: this.#snapshotOf(id) } as never;
        },
      },
      processes: { prepare() {}, dismiss() {} },
      lifecycleFor: ({ id }: { id: string }) => this.#lifecycleOf(id),
    };
  }
}

/**
 * Throws for an id that the registry does not have. `Machine` can use it although it is declared
 * later, since its methods run only inside tests, when the module has been evaluated.
 */
const manifestOf = (id: string): PluginManifest =>
  registry.plugins.find(({ manifest }) => manifest.id === id)!.manifest;

test('a plugin is fetched, switched on, updated, taken back and removed, and its card tells what is possible', async () => {
  const machine = new Machine();
  const { distribution, card } = machine.start();
  await expect(distribution.install(archive)).rejects.toMatchObject({ code: 'DISTRIBUTION_UNAVAILABLE' });
  await distribution.refreshCatalog();
  expect(distribution.overview()).toMatchObject({ status: 'ready', catalogSequence: 7 });
  expect(card(archive)).toMatchObject({ state: 'not-installed', canInstall: true, canEnable: false });

  const seen: string[] = [];
  // Notes the card's state at each notification. The exact list below also proves that an
  // installation notifies just twice.
  const off = distribution.subscribe(() => seen.push(card(archive).state));
  await distribution.install(archive);
  off();
  expect(seen).toEqual(['downloading', 'installed-disabled']);
  await expect(distribution.install(archive)).rejects.toMatchObject({ code: 'PLUGIN_ALREADY_INSTALLED' });
  await distribution.setEnabled(archive, true);
  expect(card(archive)).toMatchObject({ state: 'active', canDisable: true, canUninstall: false });
  for (const change of ['update', 'rollback'] as const) {
    await expect(distribution[change](archive)).rejects.toMatchObject({ code: 'PLUGIN_RUNNING' });
  }

  // The new version shows only after the refresh, and cannot be installed until the plugin is
  // switched off.
  machine.offered.set(archive, '0.6.0');
  await distribution.refreshCatalog();
  expect(card(archive)).toMatchObject({ state: 'update-available', canUpdate: false, canDisable: true });
  await distribution.setEnabled(archive, false);
  const expired = { name: 'FirstPartyRemoteDistributionError', code: 'CATALOG_EXPIRED' };
  // The update must still succeed, which it can only do by refreshing the catalog and downloading
  // again.
  machine.troubles.set('catalog', Object.assign(new Error(), expired));
  await distribution.update(archive);
  expect(card(archive)).toMatchObject({ installedVersion: '0.6.0', previousVersion: '0.5.0', canRollback: true });
  await expect(distribution.update(archive)).rejects.toMatchObject({ code: 'UPDATE_UNAVAILABLE' });
  // The previous version now asks for other permissions than the registry knows, so going back is
  // refused and 0.6.0 stays.
  machine.permissions.set('0.5.0', []);
  await expect(distribution.rollback(archive)).rejects.toMatchObject({ code: 'ROLLBACK_UNAVAILABLE' });
  expect(card(archive)).toMatchObject({ installedVersion: '0.6.0' });
  machine.permissions.clear();
  await distribution.rollback(archive);
  expect(card(archive)).toMatchObject({ installedVersion: '0.5.0', state: 'update-available' });
  await expect(distribution.uninstall(archive, true)).rejects.toMatchObject({ code: 'DATA_CLEAR_UNAVAILABLE' });
  await distribution.uninstall(archive, false);
  expect(card(archive)).toMatchObject({ state: 'not-installed', errorCode: null });
  await expect(distribution.install('system.pet-shell')).rejects.toMatchObject({ code: 'UNINSTALL_UNAVAILABLE' });
});

test('what fails says so on its card until the next action, and the last good catalog stays', async () => {
  const machine = new Machine();
  const { distribution, card } = machine.start();
  await distribution.refreshCatalog();
  const { troubles } = machine;
  // The code of an error with this name reaches the overview, while the caller gets the general
  // DISTRIBUTION_FAILED.
  troubles.set(
    'refresh',
    Object.assign(new Error(), { name: 'FirstPartyRemoteDistributionError', code: 'HTTP_ERROR' }),
  );
  await expect(distribution.refreshCatalog()).rejects.toMatchObject({ code: 'DISTRIBUTION_FAILED' });
  expect(distribution.overview()).toMatchObject({ status: 'failed', errorCode: 'HTTP_ERROR', catalogSequence: 7 });
  // An error with an unknown name does not get its code onto the card.
  troubles.set(`download ${chat}`, Object.assign(new Error(), { name: 'Nobody', code: 'EACCES' }));
  await expect(distribution.install(chat)).rejects.toMatchObject({ code: 'DISTRIBUTION_FAILED' });
  expect(card(chat)).toMatchObject({ state: 'failed', errorCode: 'DISTRIBUTION_FAILED' });
  troubles.clear();
  await distribution.install(chat);
  troubles.set(`enable ${chat}`, new LocalPluginLifecycleV1Error('ALREADY_ENABLED', '插件已经启用'));
  await expect(distribution.setEnabled(chat, true)).rejects.toMatchObject({
    code: 'PLUGIN_RUNNING',
    message: '插件已经启用',
  });
  expect(card(chat)).toMatchObject({ state: 'failed', errorCode: 'ALREADY_ENABLED', canEnable: true });
});

test('at the next start each plugin comes back by itself, and one that does not costs no other', async () => {
  const machine = new Machine();
  const first = machine.start();
  await first.distribution.refreshCatalog();
  for (const id of [archive, chat, wechat]) {
    await first.distribution.install(id);
    await first.distribution.setEnabled(id, true);
  }
  machine.heard.length = 0;
  await first.distribution.shutdown();
  // WeChat requires the chat, so it stops first.
  expect(machine.heard.splice(0)).toEqual([`${wechat} stopped`, `${chat} stopped`, `${archive} stopped`]);

  // Stays planted to the end of the test. `reconnect` must bring the plugin back all the same.
  machine.troubles.set(`restore ${archive}`, new Error('It does not start'));
  const { distribution, card } = machine.start();
  await distribution.initialize();
  expect(machine.heard.splice(0)).toEqual([`${archive} stopped`, `${chat} active`, `${wechat} active`]);
  expect([archive, chat].map((id) => card(id).state)).toEqual(['failed', 'active']);

  machine.crash(chat);
  await distribution.hostFailed(chat);
  expect(machine.heard.splice(0)).toEqual([`${chat} failed`]);
  expect(card(chat)).toMatchObject({ state: 'failed', canDisable: true, canEnable: true, failedOperation: 'enable' });
  await distribution.setEnabled(chat, true);
  expect(card(chat)).toMatchObject({ state: 'active', canEnable: false, failedOperation: null });
  expect(card(archive).state).toBe('failed');
  // With a new plugin host, failed plugins start again.
  await distribution.reconnect();
  expect(machine.heard).toContain(`${wechat} active`);
  expect(card(archive)).toMatchObject({ state: 'active', errorCode: null });
  // The reason sits one level down, in `cause`; the card must still say DISK_FULL. As the step
  // failed before its change, the plugin goes on running.
  const full = new Error('The choice is not stored', { cause: Object.assign(new Error(), { code: 'ENOSPC' }) });
  machine.troubles.set(`disable ${archive}`, full);
  await expect(distribution.setEnabled(archive, false)).rejects.toThrow();
  expect(card(archive)).toMatchObject({ state: 'active', errorCode: 'DISK_FULL', failedOperation: 'disable' });
});

test('a plugin with damaged files can be installed anew and removed, whatever was read before', async () => {
  const machine = new Machine();
  const first = machine.start();
  await first.distribution.refreshCatalog();
  for (const id of [archive, chat]) {
    await first.distribution.install(id);
    await first.distribution.setEnabled(id, true);
  }
  machine.damaged.add(archive);
  const { distribution, card } = machine.start();
  await distribution.initialize();
  const damaged = { state: 'damaged', canInstall: true, canUninstall: true, canEnable: false, canDisable: false };
  expect([card(archive), card(chat).state]).toMatchObject([damaged, 'active']);
  const unread = { name: 'FirstPartyRemoteDistributionError', code: 'CATALOG_NOT_LOADED' };
  // This second distribution has not read a catalog yet, so the install has to fetch it first.
  machine.troubles.set('catalog', Object.assign(new Error(), unread));
  await distribution.install(archive);
  expect(card(archive)).toMatchObject({ state: 'installed-disabled', errorCode: null, canEnable: true });

  // A running plugin is stopped when its files are found to be damaged.
  machine.damaged.add(chat);
  // With `disable` failing, `shutdownEnabled` is the only step left that ends the process, so
  // `runs` being false proves that it was used.
  machine.troubles.set(`disable ${chat}`, new Error('Nobody knows what is installed'));
  machine.heard.length = 0;
  await expect(distribution.setEnabled(chat, false)).rejects.toThrow();
  expect([card(chat), machine.runs(chat), machine.heard.at(-1)]).toMatchObject([damaged, false, `${chat} stopped`]);
  await distribution.uninstall(chat, false);
  expect(card(chat)).toMatchObject({ state: 'not-installed', errorCode: null });
});

test('what an installation that was cut short has left can be switched on and removed after the next start', async () => {
  const machine = new Machine();
  // What a download leaves when the application ends before adoption. Initializing must adopt it.
  machine.installed.set(archive, { version: '0.5.0', previous: null, enabled: false, adopted: false });
  const { distribution, card } = machine.start();
  await distribution.initialize();
  expect([machine.installed.get(archive)?.adopted, card(archive).canUninstall]).toEqual([true, true]);
});

test('without keys nothing of this exists', async () => {
  const distribution = new ProductPluginDistribution({
    registry,
    source: undefined,
    onPluginLifecycleChanged: async () => {},
    log: { logError: () => {} },
  });
  await distribution.initialize();
  expect(distribution.overview().status).toBe('unconfigured');
  expect(distribution.installation(manifestOf(archive))).toMatchObject({ state: 'unavailable', canInstall: false });
  expect(distribution.installation(manifestOf('resource.characters'))).toMatchObject({ state: 'bundled' });
  await expect(distribution.refreshCatalog()).rejects.toMatchObject({ code: 'DISTRIBUTION_UNCONFIGURED' });
});

/** The first start of a version that downloads its plugins. */
function upgrade(given: { hasPriorLaunch: boolean; disabled?: string[] }) {
  const machine = new Machine();
  // A machine offers three plugins by itself; the migration may ask for any of the remote ones.
  for (const id of remotePluginIds) machine.offered.set(id, '0.5.0');
  const clock = new ManualClock();
  // Undefined until the first write, so that a read gives the caller's default.
  let data: unknown;
  let revision = 0;
  const storage = {
    read: async (otherwise: unknown) => ({ data: data ?? otherwise, revision }) as never,
    write: async (next: unknown) => {
      data = next;
      revision += 1;
      return {} as never;
    },
  };
  const { distribution } = machine.start();
  const seen: string[] = [];
  const migration = new FirstPartyPluginUpgradeMigration({
    ...{ registry, storage, distribution, clock, hasPriorLaunch: given.hasPriorLaunch },
    resolveDisabledPluginIds: () => given.disabled ?? [],
    onStateChanged: ({ status }) => seen.push(status),
  });
  return { machine, distribution, clock, storage, migration, seen };
}

test('whoever comes from an older application gets back what was in use and nothing else, also through a bad network', async () => {
  const disabled = ['integration.agent-runtime'];
  const { machine, clock, migration, seen } = upgrade({ hasPriorLaunch: true, disabled });
  // One plugin fails at the download and another at the start. The rest must run nevertheless.
  machine.troubles.set(`download ${chat}`, new Error('no network'));
  machine.troubles.set(`enable ${archive}`, new Error('It does not start'));
  expect(await migration.resume()).toMatchObject({ status: 'failed', errorCode: 'DISTRIBUTION_FAILED' });
  const running = () => [...machine.installed.values()].filter(({ enabled }) => enabled).length;
  expect([machine.installed.get(archive)?.enabled, running() > 0]).toEqual([false, true]);
  // It tries again by itself.
  clock.advance(60_000);
  // Polled, because the clock only sets off the retry, which then finishes asynchronously.
  await expect.poll(() => seen.filter((status) => status === 'failed')).toHaveLength(2);
  // A minute after the second failure the status has not moved on; the run that completes is
  // awaited only after one more.
  clock.advance(60_000);
  expect(seen.at(-1)).toBe('failed');
  machine.troubles.clear();
  // Downloads fail until a refresh succeeds, so the last attempt has to fetch the catalog again to
  // complete.
  machine.troubles.set('catalog', new Error('It has expired'));
  clock.advance(60_000);
  await expect.poll(() => seen.at(-1)).toBe('completed');
  const agents = remotePluginIds.filter((id) => id.startsWith('agent.'));
  const wanted = remotePluginIds.filter((id) => !disabled.includes(id) && !agents.includes(id));
  expect([...machine.installed.keys()].sort()).toEqual([...wanted].sort());
  expect([...machine.installed.values()].every(({ enabled }) => enabled)).toBe(true);
});

test('what did not start and was removed by the user stays away', async () => {
  const { machine, distribution, migration } = upgrade({ hasPriorLaunch: true });
  machine.troubles.set(`enable ${archive}`, new Error('It does not start'));
  expect(await migration.resume()).toMatchObject({ status: 'failed' });
  await distribution.uninstall(archive, false);
  // The error at `enable` is still planted. The migration can complete only because it leaves the
  // removed plugin alone.
  expect(await migration.resume()).toMatchObject({ status: 'completed' });
  expect(machine.installed.has(archive)).toBe(false);
});

test('a new user chooses for himself, also when his first start ended early', async () => {
  const first = upgrade({ hasPriorLaunch: false });
  expect(await first.migration.resume()).toMatchObject({ status: 'fresh-install', legacyPluginIds: [] });
  const second = upgrade({ hasPriorLaunch: true });
  // The stored mark must win over `hasPriorLaunch`, which is true here because the first start had
  // already happened.
  await rememberFreshInstall(second.storage);
  expect(await second.migration.resume()).toMatchObject({ status: 'fresh-install' });
  expect(second.machine.installed.size).toBe(0);
});
