/*
 * Drives the manager with fake adapters, a clock moved by hand and a real outbox folder. Tests
 * write events as files, `drain` lets the manager read them, and the overviews it publishes gather
 * in `pushes`. The fake adapter looks up `vscode` at each call, so a test can change the
 * application's answer at any time. `start` empties `pushes` after initializing, so that later
 * checks see only what follows, while `make` leaves the start to the test. Each test shuts its
 * manager down at the end.
 */
import { lstatSync, mkdirSync, readdirSync, symlinkSync, unlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  type ApplicationRuntimeId,
  type ApplicationRuntimeOverview,
  applicationRuntimeIds,
} from '../../shared/applicationRuntime.ts';
import { ManualClock } from '../../shared/clock.ts';
import { diskIsQuiet } from '../base/diskIsQuiet.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import {
  type ApplicationAdapterAction,
  type ApplicationDiscovery,
  type ApplicationEventRouter,
  type ApplicationRuntimeAdapter,
  emptyApplicationDiscovery,
} from './adapter.ts';
import { AdapterError } from './adapterError.ts';
import { ApplicationRuntimeManager, type ApplicationRuntimeManagerGiven } from './manager.ts';
import { sampleEvent } from './sampleEvent.fixture.ts';

let folder: string;
let outbox: string;
let clock: ManualClock;
let pushes: ApplicationRuntimeOverview[];
let errors: string[];
/** Actions that VS Code's adapter was asked for, and its answer. No other application is installed. */
let asked: ApplicationAdapterAction[];
let vscode: (action: ApplicationAdapterAction) => ApplicationDiscovery | null | Promise<ApplicationDiscovery | null>;
beforeEach(() => {
  folder = temporaryFolder();
  outbox = join(folder, 'outbox');
  // Starts at the real time, so that it agrees with the modification times the file system gives
  // to new files.
  clock = new ManualClock(Date.now());
  pushes = [];
  errors = [];
  asked = [];
  // `installed` is declared further down, which works because it is read when this function runs
  // and not here.
  vscode = (action) => (action === 'open' ? null : installed);
});

const installed: ApplicationDiscovery = {
  ...emptyApplicationDiscovery,
  availability: 'detected',
  integration: 'installed',
  installedExtensionVersion: '0.1.0',
};

const adapterFor = (runtimeId: ApplicationRuntimeId): ApplicationRuntimeAdapter => ({
  runtimeId,
  expectedExtensionVersion: '0.1.0',
  setResourcePath() {},
  async invoke(action) {
    if (runtimeId !== 'vscode') return emptyApplicationDiscovery;
    asked.push(action);
    return vscode(action);
  },
});
const adapters = Object.fromEntries(applicationRuntimeIds.map((id) => [id, adapterFor(id)])) as Record<
  ApplicationRuntimeId,
  ApplicationRuntimeAdapter
>;

function make(changes: Partial<ApplicationRuntimeManagerGiven> = {}): ApplicationRuntimeManager {
  const logError = (event: string) => void errors.push(event);
  const log = { logInfo: () => {}, logError };
  const manager = new ApplicationRuntimeManager({ adapters, outboxDirectory: outbox, clock, log, ...changes });
  // Subscribes before the start, so a test that uses `make` also sees what the start publishes.
  manager.subscribe((overview) => pushes.push(overview));
  return manager;
}
async function start(changes: Partial<ApplicationRuntimeManagerGiven> = {}): Promise<ApplicationRuntimeManager> {
  const manager = make(changes);
  await manager.initialize();
  pushes = [];
  return manager;
}
function write(...given: Parameters<typeof sampleEvent>): string {
  mkdirSync(outbox, { recursive: true });
  const event = sampleEvent(...given);
  const path = join(outbox, `event-${event.eventId}.json`);
  writeFileSync(path, JSON.stringify(event));
  return path;
}
/** Waits until the waiting events are read. */
async function drain(): Promise<void> {
  // The inbox runs on this clock too, so its timers need the push by hand. The wait after it is
  // for the real file operations.
  clock.advance(1000);
  await diskIsQuiet();
}
/**
 * A signal stays in the overview until the next one replaces it, so a push for another reason
 * repeats the last type.
 */
const signals = () => pushes.map(({ activitySignal }) => activitySignal?.eventType);

test('what happens is pushed event by event; what happened before the start, all at once', async () => {
  // The clock counts milliseconds but `utimesSync` takes seconds, hence the division; 86,400
  // seconds are one day.
  const yesterday = clock.now() / 1000 - 86_400;
  utimesSync(write(1, 'task.started'), yesterday, yesterday);
  utimesSync(write(2, 'task.failed'), yesterday, yesterday);
  // With routers and no active plugin, no regular probe publishes in between.
  const manager = make({ eventRouters: {} });
  await manager.initialize();
  // The set leaves open how often the start publishes. It must not contain `task.started`: old
  // events are applied together, and just the last one's signal is seen.
  expect(new Set(signals())).toEqual(new Set(['task.failed']));
  pushes = [];
  write(3, 'task.started');
  write(4, 'task.succeeded');
  await drain();
  expect(signals()).toEqual(['task.started', 'task.succeeded']);
  expect(pushes[1]?.activitySignal).toMatchObject({ application: 'vscode', outcome: 'succeeded', activity: 'ready' });

  write(5, 'runtime.connected', { at: clock.now() });
  await drain();
  pushes = [];
  // After 76 seconds without an event the instance is stale. No file announces that; the manager
  // notices it when the inbox has looked and the health state differs from the published one.
  clock.advance(76_000);
  await drain();
  expect(pushes.at(-1)?.vscode.instance).toBe('stale');
  await manager.shutdown();
});

test('rubbish makes all applications doubtful, once, until each has said something sensible', async () => {
  const manager = await start();
  const stranger = join(folder, 'stranger');
  writeFileSync(stranger, 'x');
  const name = (index: number) => join(outbox, `event-${String(index).padStart(32, '0')}.json`);
  // Cut-off JSON under a valid name, fifty times, and then a link. All of it gives one push, since
  // only the first invalid file changes a mark.
  for (let index = 0; index < 50; index++) writeFileSync(name(index), '{"schemaVersion":1');
  symlinkSync(stranger, name(50));
  await drain();
  expect(pushes.map(({ vscode, wps }) => [vscode.eventHealth, wps.errorCode])).toEqual([['invalid', 'INVALID_EVENT']]);
  expect(lstatSync(stranger).size).toBe(1);
  // One good event clears the error of its own application. WPS has sent nothing since, so its
  // mark stays.
  write(1);
  await drain();
  expect(manager.overview()).toMatchObject({ vscode: { errorCode: null }, wps: { eventHealth: 'invalid' } });
  await manager.shutdown();
});

test('actions answer what holds now, one after the other, and a failed one changes nothing but the code', async () => {
  const manager = await start();
  // Makes VS Code count as running, the case in which the installation below asks for a restart.
  write(1, 'runtime.connected', { at: clock.now() });
  await drain();
  const order: string[] = [];
  vscode = async (action) => {
    order.push(action);
    // Leaves time for an overlap. If actions were not queued, the order would be install, open,
    // done, done.
    await new Promise((done) => setTimeout(done, 5));
    order.push('done');
    return action === 'install' ? installed : null;
  };
  const [linked] = await Promise.all([manager.install('vscode'), manager.open('vscode')]);
  expect(order).toEqual(['install', 'done', 'open', 'done']);
  expect(linked).toMatchObject({ ok: true, overview: { vscode: { integration: 'installed', restartRequired: true } } });

  vscode = () => {
    throw new Error('No room');
  };
  // A plain `Error` carries no code, so the method's own fallback is returned. `integration` stays
  // `installed` even after the failed uninstall.
  for (const [action, errorCode] of [
    ['update', 'UPDATE_FAILED'],
    ['uninstall', 'UNINSTALL_FAILED'],
    ['selfTest', 'SELF_TEST_FAILED'],
    ['open', 'OPEN_FAILED'],
  ] as const) {
    const overview = { vscode: { integration: 'installed', errorCode } };
    expect(await manager[action]('vscode')).toMatchObject({ ok: false, errorCode, overview });
  }
  await manager.shutdown();
});

test('the log learns why an action has failed and nothing of the user, who is told what can be mended', async () => {
  const reasons: unknown[] = [];
  const log = { logInfo: (_: string, details?: object) => void reasons.push(details), logError: () => {} };
  const manager = await start({ log });
  const codes: unknown[] = [];
  // Three kinds of error: the adapter's own message may be logged, a system error gives just its
  // code because its message holds a path, and an unknown one gives null since it may quote the
  // user's text. The user gets the adapter's code, `DISK_FULL` for `ENOSPC`, and otherwise the
  // fallback.
  for (const error of [
    new AdapterError('Plugin namespace is occupied', { code: 'NAME_TAKEN' }),
    Object.assign(new Error('ENOSPC: no space left, open /home/me/secret'), { code: 'ENOSPC' }),
    new Error('Unexpected token in {"my":"note"}'),
  ]) {
    vscode = () => Promise.reject(error);
    const answer = await manager.install('vscode');
    // A success would put `false` into the list and fail the comparison below.
    codes.push(!answer.ok && answer.errorCode);
  }
  expect(codes).toEqual(['NAME_TAKEN', 'DISK_FULL', 'INSTALL_FAILED']);
  const failed = { application: 'vscode', action: 'install' };
  expect(reasons).toEqual([
    { ...failed, reason: 'Plugin namespace is occupied' },
    { ...failed, reason: 'ENOSPC' },
    { ...failed, reason: null },
  ]);
  await manager.shutdown();
});

test('a probe that fails, hangs or is overtaken costs nobody anything', async () => {
  const manager = await start();
  // The rejected probe leaves the last known state standing and does not make the refresh reject.
  vscode = () => Promise.reject(new Error('Broken'));
  expect(await manager.refreshDiscovery()).toMatchObject({
    vscode: { integration: 'installed' },
    wps: { errorCode: 'SOFTWARE_NOT_FOUND' },
  });

  let answer = (_: ApplicationDiscovery) => {};
  vscode = () =>
    new Promise((resolve) => {
      // Hands the resolver out, so the test decides when the tool answers. The next probe
      // overwrites it.
      answer = resolve;
    });
  asked = [];
  const both = [manager.refreshDiscovery(), manager.refreshDiscovery()];
  // Both refreshes have set their timers before they first wait, so these 5000 ms end the patience
  // of both. They return without an answer, having shared one probe.
  clock.advance(5000);
  await Promise.all(both);
  expect(asked).toEqual(['probe']);
  pushes = [];
  // The answer comes after the patience has run out and must still be published.
  answer({ ...installed, detectedVersion: '2' });
  await expect.poll(() => pushes.at(-1)?.vscode.detectedVersion).toBe('2');

  const overtaken = manager.refreshDiscovery();
  const answerLate = answer;
  vscode = () => ({ ...installed, detectedVersion: '3' });
  await manager.install('vscode');
  // This probe began before the installation, so its version 1 describes an older state and must
  // not replace 3.
  answerLate({ ...installed, detectedVersion: '1' });
  expect((await overtaken).vscode.detectedVersion).toBe('3');
  await manager.shutdown();
});

test('before the start nothing is probed; a start that failed can be tried again', async () => {
  const manager = make({ additionalOutboxDirectories: [join(folder, 'linked'), join(folder, 'none')] });
  symlinkSync(tmpdir(), join(folder, 'linked'));
  symlinkSync(folder, outbox);
  // No start has been tried yet, so this neither probes nor starts anything, and `false` keeps it
  // from publishing.
  await manager.refreshDiscovery(false);
  await expect(manager.initialize()).rejects.toThrow('Application runtime outbox must be a real directory');
  // The outbox is checked before the first probe, so the failed start has asked nobody either.
  expect(asked).toEqual([]);
  // After a failed start a refresh tries to start again. The link is still in the way, so it falls
  // back to probing, which is the first of the two probes counted below.
  expect((await manager.refreshDiscovery()).vscode.integration).toBe('installed');
  unlinkSync(outbox);
  // The refresh begins the new start and `initialize` joins it, so both together cause one probe.
  // The call after them finds the manager ready and does nothing.
  await Promise.all([manager.refreshDiscovery(), manager.initialize()]);
  await manager.initialize();
  // The one error belongs to the linked additional outbox; the missing one is skipped in silence.
  expect([asked, errors]).toEqual([['probe', 'probe'], ['applicationRuntime.outboxUnusable']]);
  clock.advance(30_000);
  await expect.poll(() => asked).toHaveLength(3);
  await manager.shutdown();
  clock.advance(60_000);
  expect(asked).toHaveLength(3);
  expect(() => make({ outboxDirectory: 'here' })).toThrow('Application runtime outbox paths must be absolute');
});

test('with plugins, events go their way, and only what has a plugin is looked for', async () => {
  type Consumer<Name extends 'setEventConsumer' | 'setIngressConsumer'> = Parameters<ApplicationEventRouter[Name]>[0];
  const consumers: { event: Consumer<'setEventConsumer'>; ingress: Consumer<'setIngressConsumer'> } = {
    event: null,
    ingress: null,
  };
  let isThere = false;
  vscode = () => (isThere ? installed : null);
  const router: ApplicationEventRouter = {
    setEventConsumer(consumer) {
      consumers.event = consumer;
    },
    setIngressConsumer(consumer) {
      consumers.ingress = consumer;
    },
    async routeEvent(event) {
      // The manager takes this code to mean that the plugin is not running, so the event's file
      // stays in the outbox for later.
      if (!isThere) throw Object.assign(new Error(), { runtimeCode: 'DEPENDENCY_UNAVAILABLE' });
      return consumers.event?.(event) ?? false;
    },
  };
  const manager = await start({ eventRouters: { vscode: router } });
  write(1);
  // Regular probing would have asked twice in this minute. Without an active plugin, the probe of
  // the start remains the only one, and the event still waits.
  clock.advance(60_000);
  await diskIsQuiet();
  expect([asked.length, readdirSync(outbox).length]).toEqual([1, 1]);
  isThere = true;
  // An active plugin causes a probe at once, the second, and begins the regular ones, of which the
  // third comes within the next 30 seconds.
  consumers.ingress?.(true);
  await expect.poll(() => pushes.at(-1)?.vscode.availability).toBe('detected');
  pushes = [];
  await drain();
  expect(signals()).toEqual(['task.started']);
  clock.advance(30_000);
  expect(asked).toHaveLength(3);
  // No plugin is active any more, so the regular probes stop and the count stays at three.
  consumers.ingress?.(false);
  clock.advance(60_000);
  expect(asked).toHaveLength(3);
  await manager.shutdown();
  // Both consumers are taken back, so a router that lives on no longer reaches the ended manager.
  expect(consumers).toEqual({ event: null, ingress: null });
});
