/*
 * Plays the life of an installed plugin across several starts of the application, without real
 * processes or a real installer. A call of open() stands for one start: it builds new storage,
 * supervisor and lifecycle over the same folder, so only what was written there is remembered. The
 * variables set before each test are read when they are needed, not when open() runs, except for
 * the disk; a test changes the installed package, the broker or the behaviour of later processes
 * by assigning to them. Time moves only when a test advances the clock.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { Emitter } from '../../../shared/emitter.ts';
import type { UtilityProcess, UtilityProcessEvents } from '../../../shell/desktop.ts';
import type { Disk } from '../../base/disk.ts';
import { hastyDisk } from '../../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { requireDistributionEntry } from '../base/distribution.ts';
import type { InstalledPluginSnapshot } from '../base/installedPlugin.ts';
import { PluginStorageManager } from '../base/storage.ts';
import { examplePackage, exampleUi, pluginId } from './examplePackage.fixture.ts';
import { capabilityMethods } from './hostProtocol.ts';
import { FirstPartyLocalLifecycle } from './localLifecycle.ts';
import { ExternalPluginSafetySupervisor, type SupervisedBroker } from './safetySupervisor.ts';

/** A process that answers every request, until it crashes. */
class ObedientProcess extends Emitter<UtilityProcessEvents> implements UtilityProcess {
  /**
   * Undefined once the process has ended, which is how the tests tell the living from the dead.
   */
  pid: number | undefined = 1;
  /**
   * All messages received, capability results included, in the order in which they came.
   */
  readonly heard: Record<string, unknown>[] = [];
  /**
   * The operation that is answered with HOOK_FAILED instead of success.
   */
  refuses: string | undefined;
  /** Number of the message at which it crashes: before its answer or, with `answersLast`, after it. */
  diesAt = Number.POSITIVE_INFINITY;
  answersLast = false;

  postMessage(message: unknown): void {
    const { type, operation, requestId } = message as Record<string, unknown>;
    this.heard.push(message as Record<string, unknown>);
    const isDying = this.heard.length === this.diesAt;
    // setImmediate runs after the pending microtasks, so with answersLast the answer below is
    // delivered before the exit.
    if (isDying) setImmediate(() => this.kill());
    if (isDying && !this.answersLast) return;
    // A capability result is itself an answer, so nothing is sent back for it.
    if (type === 'capability-result') return;
    // The first operand matters: initialize has no operation and refuses is usually undefined, so
    // a bare comparison would find them equal and refuse every start.
    const answer = operation && operation === this.refuses ? { ok: false, errorCode: 'HOOK_FAILED' } : { ok: true };
    // No hooks are named, so stop() skips dispose and sends shutdown alone.
    const result = type === 'initialize' ? { hooks: [] } : null;
    // Emitted in a microtask, so the answer arrives only after postMessage has returned to the
    // sender.
    queueMicrotask(() => this.emit('message', { schemaVersion: 1, type: 'response', requestId, result, ...answer }));
    if (type === 'shutdown') setImmediate(() => this.kill());
  }

  kill(): boolean {
    // The pid is cleared right after this check, so a second kill emits no second exit.
    if (this.pid !== undefined) queueMicrotask(() => this.emit('exit', 0));
    this.pid = undefined;
    return true;
  }
}

let folder: string;
let clock: ManualClock;
let disk: Disk;
let installed: InstalledPluginSnapshot | null;
let processes: ObedientProcess[];
let behaviour: Partial<Pick<ObedientProcess, 'refuses' | 'diesAt' | 'answersLast'>>;
let broker: SupervisedBroker;
// Renews the shared variables, but not the list asked below: a test that reads it empties it
// first.
beforeEach(() => {
  folder = temporaryFolder();
  clock = new ManualClock(Date.UTC(2027, 0, 1));
  disk = hastyDisk;
  installed = examplePackage(folder, { files: { 'ui.json': exampleUi } });
  processes = [];
  behaviour = {};
  broker = brokerCalled('first');
});

const asked: string[] = [];
/**
 * Makes a broker that notes its name at each capability call, and with a suffix when rights are
 * revoked or restored, so that asked shows both who was called and in which order.
 */
const brokerCalled = (name: string): SupervisedBroker => {
  const note = async () => void asked.push(name);
  return {
    scope: () => Object.fromEntries(capabilityMethods.map((method) => [method, note])) as never,
    revokePlugin: () => void asked.push(`${name} revoked`),
    restorePluginAfterReview: () => void asked.push(`${name} restored`),
  };
};

const reviewed = requireDistributionEntry(pluginId).targetManifestSecurityProfileSha256;

/** Starts the application again, with the same files. */
function open(expectedManifestContractSha256 = reviewed) {
  const log = { logError() {} };
  const storage = new PluginStorageManager({ rootDirectory: join(folder, 'state'), clock, log, disk });
  // The broker is looked up through the variable at each call, so assigning a new one also reaches
  // a plugin that is already running.
  const supervisor = new ExternalPluginSafetySupervisor({ storage, clock, log, resolveBroker: () => broker });
  const told: string[] = [];
  supervisor.onFailure(({ failedFrom, errorCode }) => told.push(`${failedFrom}: ${errorCode}`));
  const hostEntryPath = join(folder, 'host.mjs');
  // The host checks that its program is a file before it spawns anything. An empty one will do, as
  // the spawner below does not run it.
  writeFileSync(hostEntryPath, '');
  const plugin = new FirstPartyLocalLifecycle({
    pluginId,
    expectedSignerKeyId: 'maker',
    expectedSignerPublicKeySha256: 'b'.repeat(64),
    expectedManifestContractSha256,
    hostEntryPath,
    storage,
    clock,
    safetySupervisor: supervisor,
    processSpawner: {
      // Takes the behaviour as it is at this moment, so a change affects the next process and not
      // those that already run.
      spawn() {
        const started = Object.assign(new ObedientProcess(), behaviour);
        processes.push(started);
        return started;
      },
    },
    installer: {
      readInstalledPlugin: async () => installed,
      installArchiveForPlugin: async () => {
        throw new Error('Not here');
      },
      // Swaps the two versions, so the one that was left becomes the previous one and could be
      // returned to.
      async rollbackToPrevious() {
        if (!installed?.previous) return null;
        const { current, previous } = installed;
        installed = { ...installed, current: previous, previous: current };
        return { pluginId, fromVersion: current.version, version: previous.version, snapshot: installed };
      },
      async uninstallPlugin(_, installId) {
        const { version } = installed!.current;
        installed = null;
        return { pluginId, version, installId };
      },
    },
  });
  return { plugin, supervisor, told };
}

const failing = (code: string) => expect.objectContaining({ code });

test('a plugin is on when the user wants it, from one start of the application to the next', async () => {
  const { plugin } = open();
  // An installed plugin is not yet one that the user has accepted: it has to be adopted before it
  // can be enabled.
  await expect(plugin.enable()).rejects.toThrow(failing('EXPLICIT_ENABLE_REQUIRED'));
  expect(await plugin.adoptInstalled()).toMatchObject({ installed: true, enabled: false, hostState: 'stopped' });
  const on = await plugin.enable();
  expect(on).toMatchObject({ enabled: true, hostState: 'active', uiContributions: [{ id: 'garden' }] });
  await expect(plugin.enable()).rejects.toThrow(failing('ALREADY_ENABLED'));
  await expect(plugin.uninstall()).rejects.toThrow(failing('PLUGIN_RUNNING'));
  await expect(plugin.adoptInstalled()).rejects.toThrow(failing('PLUGIN_RUNNING'));
  // Ending the application stops the process but leaves the switch on, which is what lets the next
  // start restore it.
  expect(await plugin.shutdownEnabled()).toMatchObject({ enabled: true, hostState: 'stopped', uiContributions: [] });

  const { plugin: later } = open();
  expect(await later.snapshot()).toMatchObject({ adopted: true, enabled: true });
  expect(await later.restoreEnabled()).toMatchObject({ enabled: true, hostState: 'active' });
  expect(await later.disable()).toMatchObject({ enabled: false, hostState: 'stopped' });
  // Two processes were started, one by enable and one by restoreEnabled, and both have ended.
  expect(processes.map(({ pid }) => pid)).toEqual([undefined, undefined]);

  const { plugin: last } = open();
  await expect(last.restoreEnabled()).rejects.toThrow(failing('EXPLICIT_ENABLE_REQUIRED'));
  const { uninstall, lifecycle } = await last.uninstall();
  expect([uninstall.version, lifecycle]).toMatchObject([
    requireDistributionEntry(pluginId).targetManifest.version,
    { installed: false, enabled: false },
  ]);
  // Still two: the refused restore did not start a process first.
  expect(processes).toHaveLength(2);
});

test.each([
  ['4 and 9', 9, 'CIRCUIT_OPEN'],
  ['4 and 11', 11, undefined],
])('after crashes at minute 0, %s', async (_, last, refusal) => {
  const { plugin, told } = open();
  await plugin.adoptInstalled();
  await plugin.enable();
  // Three crashes that lie within 9 minutes open the circuit. In the second row the first is 11
  // minutes old when the third comes, and the plugin may still start.
  for (const minute of [0, 4, last]) {
    // At minute 0 the plugin already runs because of enable; later rounds have to start it again
    // after the crash.
    if (minute) await plugin.restoreEnabled();
    // Moves the clock to an absolute minute, not by a fixed step: for the rows 0, 4 and 9 it
    // advances by 0, 4 and 5 minutes.
    clock.advance(Date.UTC(2027, 0, 1, 0, minute) - clock.now());
    processes.at(-1)!.kill();
    // The exit arrives asynchronously, so the next round must wait until the host has noticed it.
    // A crash does not touch the user's switch.
    await expect.poll(() => plugin.snapshot()).toMatchObject({ enabled: true, hostState: 'failed' });
  }
  expect(told).toEqual(Array(3).fill('active: PROCESS_EXITED'));
  // A new start of the application, so the refusal has to come from the crashes that were stored
  // and not from memory.
  const { plugin: later } = open();
  // Turns a refusal into its code, so that both rows can be compared in one line.
  const restored = await later.restoreEnabled().catch(({ code }) => code);
  expect(restored).toEqual(refusal ?? expect.objectContaining({ hostState: 'active' }));
  // The user can switch it on again all the same.
  await later.disable();
  expect(await later.enable()).toMatchObject({ hostState: 'active' });
});

test('a plugin that does not start stays off, and one whose switch cannot be stored ends again', async () => {
  const { plugin, told } = open();
  await plugin.adoptInstalled();
  behaviour = { refuses: 'activate' };
  await expect(plugin.enable()).rejects.toThrow(failing('HOOK_FAILED'));
  expect(told).toEqual(['starting: HOOK_FAILED']);
  expect(await plugin.snapshot()).toMatchObject({ enabled: false, hostState: 'failed', hostErrorCode: 'HOOK_FAILED' });
  behaviour = {};
  // Reads as before and fails only on writing. The assignment takes effect with the next open(),
  // which hands the disk to its storage.
  disk = {
    ...hastyDisk,
    write() {
      throw new Error('The disk is full');
    },
  };
  const { plugin: full } = open();
  await expect(full.enable()).rejects.toThrow(failing('STATE_UNAVAILABLE'));
  // The state is stopped and not failed: the plugin did nothing wrong, it was only ended because
  // its switch could not be kept.
  expect(await full.snapshot()).toMatchObject({ enabled: false, hostState: 'stopped' });
});

test('a plugin that was reviewed for something else stays off, and can be switched off and removed', async () => {
  const { plugin } = open();
  await plugin.adoptInstalled();
  await plugin.enable();
  await plugin.shutdownEnabled();
  // Expects another security profile than the one the package has, as if the review had been made
  // for a different manifest.
  const { plugin: later } = open('c'.repeat(64));
  await expect(later.restoreEnabled()).rejects.toThrow(failing('MANIFEST_PROFILE_CHANGED'));
  // The refusal leaves the switch as the user set it. Switching off and removing do not depend on
  // the profile, so the user is never stuck with the plugin.
  expect(await later.snapshot()).toMatchObject({ installed: true, enabled: true, hostState: 'stopped' });
  expect(await later.disable()).toMatchObject({ enabled: false });
  await expect(later.enable()).rejects.toThrow(failing('MANIFEST_PROFILE_CHANGED'));
  expect((await later.uninstall()).lifecycle).toMatchObject({ installed: false });
});

test('a version whose installation was cut short is there at the next start, switched off', async () => {
  // Goes from a version that is present but not adopted to one that is enabled, then ends the
  // application's run with the switch still on. It is used again after each kind of damage below.
  const takenOver = async () => {
    const { plugin } = open();
    expect(await plugin.snapshot()).toMatchObject({ installed: true, adopted: false, enabled: false });
    expect(await plugin.adoptInstalled()).toMatchObject({ adopted: true, enabled: false });
    expect(await plugin.enable()).toMatchObject({ enabled: true, installedVersion: installed!.current.version });
    await plugin.shutdownEnabled();
  };
  await takenOver();
  const { current: previous } = installed!;
  // Puts a new version in place behind the back of the lifecycle, so the stored state still speaks
  // of the old one.
  installed = { ...examplePackage(folder, { version: '99.0.0' }), previous };
  await expect(open().plugin.restoreEnabled()).rejects.toThrow(failing('STATE_MISMATCH'));
  await takenOver();
  const documents = join(folder, 'state/host.first-party-local-lifecycle');
  // An opening brace alone is not valid JSON. With all stored documents damaged this way, the
  // plugin counts as not adopted and has to be taken over afresh.
  for (const name of readdirSync(documents)) writeFileSync(join(documents, name), '{');
  await expect(open().plugin.enable()).rejects.toThrow(failing('EXPLICIT_ENABLE_REQUIRED'));
  await takenOver();

  const { plugin } = open();
  // No process runs in this start of the application; the switch, still on from the last takeover,
  // is enough for the refusal.
  await expect(plugin.rollback()).rejects.toThrow(failing('PLUGIN_RUNNING'));
  await plugin.disable();
  const { rollback, lifecycle } = await plugin.rollback();
  // The installer has swapped the versions, so 99.0.0 is now the previous one, and the plugin
  // stays off after the change.
  expect([rollback.version, lifecycle]).toMatchObject([
    previous.version,
    { enabled: false, previousVersion: '99.0.0' },
  ]);
});

test('safe mode and revoked rights end a plugin at once, and nothing starts by itself afterwards', async () => {
  const { plugin, supervisor } = open();
  await plugin.adoptInstalled();
  await plugin.enable();
  // Ending the plugin by force is not counted as a crash, so the number of recent failures stays
  // 0.
  expect(await supervisor.enterSafeMode()).toMatchObject({
    safeMode: { enabled: true, reason: 'forced' },
    plugins: [{ pluginId, hostState: 'failed', hostErrorCode: 'INVALID_STATE', recentFailureCount: 0 }],
  });
  // Asked through a new open(), which shows that safe mode is stored and outlasts the application.
  await expect(open().plugin.restoreEnabled()).rejects.toThrow(failing('SAFE_MODE'));
  // Leaving safe mode only lifts the ban. The plugin stays failed until someone starts it.
  expect(await supervisor.leaveSafeMode()).toMatchObject({ plugins: [{ hostState: 'failed' }] });
  await supervisor.start(pluginId);

  asked.length = 0;
  await supervisor.revokePermissions(pluginId);
  await expect(supervisor.start(pluginId)).rejects.toThrow(failing('PERMISSIONS_REVOKED'));
  await expect(supervisor.resetCircuit(pluginId)).rejects.toThrow(failing('PERMISSIONS_REVOKED'));
  // Stands for a step of the renewed permission that does not succeed.
  const refuse = () => {
    throw new Error('Not yet');
  };
  await expect(supervisor.reauthorizePermissions(pluginId, refuse)).rejects.toThrow('Not yet');
  await supervisor.reauthorizePermissions(pluginId, () => {});
  // The first entry is the revocation. The next two belong to the attempt that failed: the rights
  // were given back and, when the callback threw, taken away again. The last entry is the attempt
  // that succeeded.
  expect(asked).toEqual(['first revoked', 'first restored', 'first revoked', 'first restored']);
  expect(await supervisor.start(pluginId)).toMatchObject({ state: 'active' });
  // Of all the processes started in this test only the newest may live, or an earlier one has
  // outlasted its plugin's end.
  expect(processes.filter(({ pid }) => pid !== undefined)).toHaveLength(1);
});

test('a running plugin asks the host that runs now', async () => {
  const { plugin } = open();
  await plugin.adoptInstalled();
  await plugin.enable();
  asked.length = 0;
  // The broker is replaced while the same process keeps running. Ids start at c-1 because the
  // protocol's pattern does not allow c-0.
  for (const [index, name] of ['first', 'second'].entries()) {
    broker = brokerCalled(name);
    const request = {
      type: 'capability-request',
      requestId: `c-${index + 1}`,
      method: 'showNotification',
      payload: {},
    };
    processes[0]!.emit('message', { schemaVersion: 1, ...request });
    // The result is sent back only after the broker has answered, so the next round cannot
    // overtake this one.
    await expect.poll(() => processes[0]!.heard.at(-1)).toMatchObject({ requestId: `c-${index + 1}`, ok: true });
  }
  expect(asked).toEqual(['first', 'second']);
});

/**
 * A well-formed stored document with any content. Given unfit data it shows that the content is
 * checked too, not only whether the JSON can be read.
 */
const envelope = (data: object) =>
  JSON.stringify({ schemaVersion: 1, revision: 1, updatedAt: '2027-01-01T00:00:00.000Z', data });

test.each(['{', envelope({ schemaVersion: 1 })])(
  'where nobody knows any more what has failed (%s), nothing starts until the user wants it',
  async (damaged) => {
    const { plugin } = open();
    await plugin.adoptInstalled();
    await plugin.enable();
    await plugin.shutdownEnabled();
    const documents = join(folder, 'state/host.external-plugin-safety');
    mkdirSync(documents, { recursive: true });
    // Both the document and its backup are damaged, so there is no sound copy to fall back on.
    for (const name of ['state.json', 'state.json.bak']) writeFileSync(join(documents, name), damaged);
    const { plugin: later, supervisor } = open();
    await expect(later.restoreEnabled()).rejects.toThrow(failing('STATE_CORRUPT'));
    expect(await supervisor.diagnostics()).toMatchObject({
      storageStatus: 'corrupt',
      safeMode: { enabled: true, reason: 'state-corrupt' },
      plugins: [{ pluginId, circuitState: 'closed' }],
    });
    // A start by hand is the user's decision. It goes through in spite of the corrupt record and
    // also replaces it, as the healthy status below shows.
    expect(await later.restoreEnabled({ isByHand: true })).toMatchObject({ hostState: 'active' });
    expect(await supervisor.diagnostics()).toMatchObject({ storageStatus: 'healthy', safeMode: { enabled: false } });
  },
);

test('a crash that cannot be remembered keeps nothing from starting', async () => {
  const { plugin } = open();
  await plugin.adoptInstalled();
  await plugin.enable();
  await plugin.shutdownEnabled();
  const refuse = () => {
    throw new Error('The disk is full');
  };
  disk = { ...hastyDisk, write: refuse, createFolder: refuse };
  const { plugin: full } = open();
  // Four crashes without any movement of the clock are more than the three that open the circuit
  // elsewhere, yet the failing disk must not block a start by hand.
  for (let crashes = 0; crashes < 4; crashes++) {
    expect(await full.restoreEnabled({ isByHand: true })).toMatchObject({ hostState: 'active' });
    processes.at(-1)!.kill();
    await expect.poll(() => full.snapshot()).toMatchObject({ hostState: 'failed' });
  }
});

test.each([false, true])(
  'killed at any message (answered: %s), a plugin is shown as what it is',
  async (answersLast) => {
    // Moves the crash one message further in each round, until a round passes in which it no
    // longer happens.
    for (let diesAt = 1, isDead = true; isDead; diesAt++) {
      behaviour = { diesAt, answersLast };
      // Otherwise the crashes of earlier rounds would be remembered and could keep the plugin from
      // starting.
      rmSync(join(folder, 'state'), { recursive: true, force: true });
      const { plugin, supervisor } = open();
      await plugin.adoptInstalled();
      const steps = [
        () => plugin.enable(),
        () => supervisor.pause(pluginId),
        () => supervisor.resume(pluginId),
        () => plugin.disable(),
      ];
      for (const step of steps) {
        // After a crash the remaining steps are refused, which is expected. Only the state shown
        // afterwards matters.
        await step().catch(() => {});
        // Real time, not the manual clock: the crash comes through setImmediate and has to be over
        // before the state is read.
        await new Promise((resolve) => setTimeout(resolve, 5));
        const { hostState } = await plugin.snapshot();
        const runs = processes.at(-1)!.pid !== undefined;
        // The number of the message stands on both sides only so that a failed comparison shows
        // the round it came from.
        expect([diesAt, hostState, runs]).toEqual([
          diesAt,
          expect.stringMatching(runs ? /active|paused/ : /stopped|failed/),
          runs,
        ]);
      }
      isDead = processes.at(-1)!.heard.length >= diesAt;
      // A full run consists of six messages: initialize, register, activate, pause, resume and
      // shutdown. Seven is therefore the first number that is not reached, which proves that all
      // six were tried.
      if (!isDead) expect(diesAt).toBe(7);
    }
  },
);
