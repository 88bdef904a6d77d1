import { mkdirSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentRuntimeOverview, AgentRuntimeTargetStatus } from '../../shared/agentRuntime.ts';
import { ManualClock } from '../../shared/clock.ts';
import { diskIsQuiet } from '../base/diskIsQuiet.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { type AgentRuntimeAdapter, agentRuntimeError, type PluginEventRouter, pluginProbe } from './adapter.ts';
import { initialDiscoverySnapshot } from './discovery/scanner.ts';
import { AgentRuntimeManager, type AgentRuntimeManagerGiven } from './manager.ts';
import { sampleEvent } from './sampleEvent.fixture.ts';

let folder: string;
let outbox: string;
let clock: ManualClock;
let pushes: AgentRuntimeOverview[];
let calls: string[];
let integration: AgentRuntimeTargetStatus['integration'];
let failure: unknown;
beforeEach(() => {
  folder = temporaryFolder();
  outbox = join(folder, 'outbox');
  clock = new ManualClock(Date.now());
  pushes = [];
  calls = [];
  integration = 'not_configured';
  failure = undefined;
});
afterEach(() => {
  vi.restoreAllMocks();
});

const call =
  <Result>(name: string, result: Result) =>
  async () => {
    calls.push(name);
    if (failure) throw failure;
    return result;
  };
const linked = { version: '1', connected: false };
const adapter: AgentRuntimeAdapter = {
  install: call('install', linked),
  update: call('update', linked),
  resume: call('resume', linked),
  pause: async () => void calls.push('pause'),
  selfTest: call('selfTest', undefined),
  uninstall: call('uninstall', undefined),
  probePlugin: async () => pluginProbe('not_configured'),
};
const scan = async () => {
  calls.push('scan');
  const snapshot = initialDiscoverySnapshot(clock.now());
  return { ...snapshot, targets: snapshot.targets.map((target) => ({ ...target, integration })) };
};

function create(changes: Partial<AgentRuntimeManagerGiven> = {}): AgentRuntimeManager {
  const manager = new AgentRuntimeManager({
    userDataDirectory: folder,
    outboxDirectory: outbox,
    adapters: { codex: adapter, dsh: adapter },
    scanner: { scan },
    askToolsAnew: () => calls.push('ask'),
    launcher: { open: call('open', undefined) },
    clock,
    log: { logInfo: () => {}, logError: () => {} },
    ...changes,
  });
  manager.subscribe((overview) => pushes.push(overview));
  return manager;
}
async function start(changes: Partial<AgentRuntimeManagerGiven> = {}): Promise<AgentRuntimeManager> {
  const manager = create(changes);
  await manager.initialize();
  return manager;
}
function write(...given: Parameters<typeof sampleEvent>): void {
  mkdirSync(outbox, { recursive: true });
  const event = sampleEvent(...given);
  writeFileSync(join(outbox, `${event.eventId}.json`), JSON.stringify(event));
}
/** Waits until the waiting events are read. */
async function drain(): Promise<void> {
  clock.advance(1000);
  await diskIsQuiet();
}

test('linking, pausing and unlinking: each answer says what holds now', async () => {
  const manager = await start();
  calls = [];
  expect(await manager.install('codex')).toMatchObject({
    ok: true,
    overview: { runtimes: { codex: { enabled: true, connection: 'disconnected', version: '1' } } },
  });
  expect(calls).toEqual(['install', 'ask', 'scan']);
  write(1, { type: 'approval.requested' });
  await drain();
  expect(pushes.at(-1)).toMatchObject({ globalActivity: 'needs_input', activitySignal: { activity: 'needs_input' } });

  const paused = await manager.pause('codex');
  expect(paused.overview).toMatchObject({ globalActivity: 'idle', activitySignal: null });
  expect(paused.overview.sessions).toHaveLength(1);
  write(2);
  await drain();
  await manager.resume('codex');
  expect((await manager.selfTest('codex')).overview.selfTests.codex.status).toBe('passed');
  const unlinked = await manager.uninstall('codex');
  expect(unlinked.overview).toMatchObject({ sessions: [], runtimes: { codex: { enabled: false, activity: 'idle' } } });
});

test('what fails leaves the switch as it was and says why', async () => {
  const reasons: unknown[] = [];
  const manager = await start({ log: { logInfo: (_, details) => void reasons.push(details), logError: () => {} } });
  failure = Object.assign(new Error(), { code: 'ENOENT' });
  const status = async (action: Promise<{ ok: boolean; errorCode?: string; overview: AgentRuntimeOverview }>) => {
    const { errorCode, overview } = await action;
    return [errorCode, overview.runtimes.codex.enabled, overview.runtimes.codex.connection];
  };
  expect(await status(manager.install('codex'))).toEqual(['COMMAND_NOT_FOUND', false, 'not_installed']);
  failure = agentRuntimeError('UNSUPPORTED_VERSION');
  expect(await status(manager.update('codex'))).toEqual(['UNSUPPORTED_VERSION', false, 'incompatible']);
  expect(manager.overview().discovery.targets[0]?.integration).toBe('update_failed');
  failure = new SyntaxError('"my secret" is not valid JSON');
  expect(await status(manager.resume('codex'))).toEqual(['START_FAILED', true, 'error']);
  expect(await status(manager.uninstall('codex'))).toEqual(['UPDATE_FAILED', true, 'error']);
  expect(await status(manager.selfTest('codex'))).toEqual(['SELF_TEST_FAILED', true, 'error']);
  expect(await status(manager.open('codex_cli'))).toEqual(['OPEN_FAILED', true, 'error']);
  expect(reasons.slice(0, 3)).toEqual([
    { errorCode: 'COMMAND_NOT_FOUND', reason: 'ENOENT' },
    { errorCode: 'UNSUPPORTED_VERSION', reason: 'UNSUPPORTED_VERSION' },
    { errorCode: 'START_FAILED', reason: 'SyntaxError' },
  ]);
  failure = undefined;
  integration = 'newer_than_client';
  await manager.refreshDiscovery();
  expect(await status(manager.update('codex'))).toEqual(['NEWER_PLUGIN_VERSION', true, 'error']);
  expect(await status(manager.install('workbuddy'))).toEqual(['DEPENDENCY_UNAVAILABLE', true, 'error']);
});

test('a full disk is an answer, and no call that hangs or breaks', async () => {
  const manager = await start();
  rmSync(join(folder, 'agent-runtime'), { recursive: true });
  writeFileSync(join(folder, 'agent-runtime'), 'in the way');
  expect(await manager.install('codex')).toMatchObject({ ok: false, errorCode: 'START_FAILED' });
  expect(await manager.pause('codex')).toMatchObject({ ok: false, errorCode: 'UPDATE_FAILED' });
  expect(await manager.uninstall('codex')).toMatchObject({ ok: false, errorCode: 'UPDATE_FAILED' });
});

test('what the user does while the pet still starts leaves the other agents on', async () => {
  const before = await start();
  await before.install('dsh');
  await before.shutdown();
  for (const action of ['install', 'pause', 'resume', 'uninstall'] as const) {
    const manager = create();
    const early = manager[action]('codex');
    await manager.initialize();
    expect([action, (await early).overview.runtimes.dsh.enabled]).toEqual([action, true]);
    await manager.shutdown();
  }
});

test('what happened while the pet was away is known, and not acted out', async () => {
  const first = await start();
  await first.install('codex');
  await first.shutdown();
  for (let sequence = 1; sequence <= 150; sequence++) write(sequence, { type: 'turn.ready' });
  const yesterday = Date.now() / 1000 - 90_000;
  for (const name of readdirSync(outbox)) utimesSync(join(outbox, name), yesterday, yesterday);
  pushes = [];
  await start();
  expect(readdirSync(outbox)).toEqual([]);
  await expect.poll(() => pushes.at(-1)?.runtimes.codex.activity).toBe('ready');
  expect(pushes.filter(({ activitySignal }) => activitySignal)).toEqual([]);
  expect(pushes.length).toBeLessThan(5);
  write(151, { type: 'turn.started' });
  await drain();
  expect(pushes.at(-1)?.activitySignal?.activity).toBe('running');
});

test('an agent that was on comes back with an integration that fits', async () => {
  const comeBack = async (state: typeof integration) => {
    integration = state;
    calls = [];
    const manager = await start();
    await expect.poll(() => manager.overview().runtimes.codex.connection).not.toBe('connecting');
    await manager.shutdown();
    return calls.filter((name) => ['update', 'resume'].includes(name));
  };
  expect(await comeBack('update_available')).toEqual([]);
  const manager = await start();
  await manager.install('codex');
  await manager.shutdown();
  expect(await comeBack('update_available')).toEqual(['update']);
  expect(await comeBack('installed')).toEqual(['resume']);
  expect(await comeBack('newer_than_client')).toEqual([]);
});

test('the pet shows how it would react, and the last wish counts', async () => {
  const manager = await start();
  manager.previewPetFeedback('codex');
  clock.advance(1000);
  manager.previewPetFeedback('codex');
  const seen = () => manager.overview().previewSignal?.eventId;
  expect(seen()).toBe('preview:codex:2:running');
  clock.advance(1200);
  expect(seen()).toBe('preview:codex:2:ready');
  clock.advance(2400);
  expect(seen()).toBeUndefined();
});

test('the pet in the page of DeepSeek Harness is heard while its agent is on', async () => {
  const manager = await start();
  const act = (requestId: string) =>
    manager.dshConsumers.onPetAction({ requestId, action: 'celebrate', requestedAt: '' });
  act('early');
  expect(manager.overview().petActionSignal).toBeNull();
  await manager.install('dsh');
  act('one');
  clock.advance(3000);
  act('two');
  clock.advance(3000);
  expect(manager.overview().petActionSignal).toMatchObject({ eventId: 'two', action: 'celebrate' });
  const webPet = { protocolVersion: 2, petId: 'mossbell', version: '1', clientLoaded: true, visible: true } as const;
  const ids = { installationId: 'a'.repeat(32), instanceId: 'b'.repeat(32) };
  const proof = { ...ids, pluginVersion: '0.11.0', protocolVersion: 5, capabilityDigest: 'c'.repeat(64), webPet };
  manager.dshConsumers.onBridgeProof({ ...proof, capabilityDigest: null });
  expect(manager.overview()).toMatchObject({ dshWebPet: null, instances: [] });
  manager.dshConsumers.onBridgeProof(proof);
  expect(manager.overview()).toMatchObject({
    dshWebPet: { visible: true },
    runtimes: { dsh: { connection: 'connected' } },
  });
  manager.dshConsumers.onBridgeLost();
  expect(manager.overview()).toMatchObject({ dshWebPet: null, instances: [], petActionSignal: null });
  expect((await manager.installDshWebPet('brindel')).ok).toBe(false);
});

test('an agent whose plugin does not run is silent, and comes back with it', async () => {
  let tellPlugin: ((isActive: boolean) => void) | null = null;
  const router: PluginEventRouter = {
    setEventConsumer: () => {},
    setPluginLifecycleConsumer(consumer) {
      tellPlugin = consumer;
      consumer?.(false);
    },
    routeEvent: async () => {
      throw agentRuntimeError('DEPENDENCY_UNAVAILABLE');
    },
  };
  const before = await start();
  await before.install('codex');
  await before.shutdown();
  calls = [];
  await start({ routers: { codex: router } });
  expect(calls).toEqual(['scan']);
  write(1);
  clock.advance(1000);
  const tell = tellPlugin as unknown as (isActive: boolean) => void;
  tell(true);
  await expect.poll(() => calls).toContain('resume');
  expect(readdirSync(outbox)).toHaveLength(1);
  tell(false);
  expect(pushes.at(-1)?.runtimes.codex).toMatchObject({ enabled: true, connection: 'disconnected' });
});
