/*
 * Runs agents and applications through their real bridges, runtimes, event bus and operation
 * tracker, and replaces only the far end with mocks. The tests follow requests on their way out
 * and events on their way in, before, during and after activation. They also hold the tracker
 * blocked, to check when the manager hears of a plugin and which operations still get through.
 */
import { expect, test, vi } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import type { DshPetActionRequest } from '../../../shared/dshBridge.ts';
import type { PluginPermission } from '../../../shared/plugins.ts';
import type { PluginManifest } from '../base/manifest.ts';
import { PluginOperationTracker } from '../base/operationTracker.ts';
import type { PluginRuntimeContext } from '../base/runtime.ts';
import { PluginEventBus } from '../host/eventBus.ts';
import { AgentBridge, type AgentPluginId, ReviewedAgentPluginRuntime } from './agents.ts';
import {
  ApplicationPluginBridge,
  type ApplicationPluginId,
  ReviewedApplicationCapability,
  ReviewedApplicationPluginRuntime,
} from './applications.ts';

const allPermissions: PluginPermission[] = ['local-bridge', 'process.launch', 'host-config.write'];
/**
 * Holds just the two fields that these tests set, hence the cast.
 */
const manifestOf = (id: string, permissions = allPermissions) => ({ id, permissions }) as unknown as PluginManifest;

/**
 * Bridge and runtime belong to one plugin id, and the tracker is returned so that a test can block
 * that plugin.
 */
function agent(id: AgentPluginId = 'agent.dsh') {
  const tracker = new PluginOperationTracker();
  const bridge = new AgentBridge(id, tracker);
  // Answers "resume" with a version and everything else with null, so a test can recognise the
  // answer to its own request.
  const asked = vi.fn(async ({ operation }: { operation: string }): Promise<unknown> => {
    return operation === 'resume' ? { version: '1.0.0', connected: true } : null;
  });
  const context = {
    manifest: manifestOf(id),
    signal: new AbortController().signal,
    events: new PluginEventBus({ pluginIds: [id], clock: new ManualClock() }).scope(id),
    capabilities: { invokeAgentRuntime: asked },
  } satisfies PluginRuntimeContext<unknown>;
  return { tracker, bridge, asked, context, runtime: new ReviewedAgentPluginRuntime(id, bridge) };
}

/**
 * The key "first" gives the event id `event-first`. The source names both a runtime and an
 * application, so the same event suits both kinds of bridge.
 */
const happened = (semanticKey: string, runtime = 'dsh') => ({
  ...{ eventId: `event-${semanticKey}`, semanticKey, type: 'turn.started' },
  source: { runtime, application: runtime },
});

test('what an agent reports reaches its manager once, and only while its plugin is on', async () => {
  const { bridge, context, runtime } = agent();
  const applied: string[] = [];
  // `push` returns the new length, so the consumer reports each event as applied.
  bridge.setEventConsumer(({ semanticKey }) => applied.push(semanticKey) > 0);
  const route = (...event: Parameters<typeof happened>) => bridge.routeEvent(happened(...event));

  expect(await route('early')).toBe(false);
  runtime.activate(context);
  // The second "first" has the same semantic key and is dropped. The third event names `codex`,
  // which isn't this agent.
  expect([await route('first'), await route('first'), await route('foreign', 'codex')]).toEqual([true, false, false]);
  await runtime.deactivate(context);
  expect(await route('late')).toBe(false);
  // Events sent while the plugin was off are not kept for later: neither "early" nor "late" turns
  // up.
  expect(applied).toEqual(['first']);
});

test('the manager hears of a plugin once that may work, and may then ask for something at once', async () => {
  const { tracker, bridge, asked, context, runtime } = agent('agent.codex');
  const heard: unknown[] = [];
  bridge.setPluginLifecycleConsumer((isActive) => {
    heard.push(isActive);
    // Asks from within the notice itself, which works only if the plugin's operations are free by
    // then.
    if (isActive) void tracker.run('agent.codex', () => bridge.adapter.resume()).then((answer) => heard.push(answer));
  });
  // Blocks before activation, so the notice that the plugin is on has to wait for the release.
  const release = tracker.tryBlockAll();
  runtime.activate(context);
  // This false is the state told at registration. `splice(0)` also empties the list for the next
  // check.
  expect(heard.splice(0)).toEqual([false]);
  release?.();
  await expect.poll(() => heard).toEqual([true, { version: '1.0.0', connected: true }]);

  heard.length = 0;
  // Makes the next request fail, which is the one that deactivation sends. The manager must still
  // hear that the plugin is off, and later calls must be refused.
  asked.mockRejectedValueOnce(new Error('It does not pause'));
  await expect(runtime.deactivate(context)).rejects.toThrow('does not pause');
  expect(heard.splice(0)).toEqual([false]);
  await expect(bridge.adapter.install()).rejects.toMatchObject({
    name: 'AgentCodexPluginUnavailableError',
    message: 'agent.codex Plugin Host runtime unavailable',
    runtimeCode: 'DEPENDENCY_UNAVAILABLE',
  });
  // A probe gives an answer even now, where `install` throws.
  expect((await bridge.adapter.probePlugin()).integration).toBe('not_configured');

  // The plugin is switched off again before the manager was told that it is on.
  const block = tracker.tryBlock('agent.codex');
  runtime.activate(context);
  runtime.dispose(context);
  // The notice that was waiting now runs, finds no provider and stays silent.
  block?.();
  expect(heard).not.toContain(true);
});

test('what DeepSeek Harness says by itself goes through its plugin, an action once', async () => {
  const { bridge, context, runtime } = agent();
  const heard: string[] = [];
  bridge.setBridgeConsumers({
    onBridgeLost: () => heard.push('lost'),
    onPetAction: ({ action }) => heard.push(action),
    onBridgeProof: ({ installationId }) => heard.push(`proof of ${installationId}`),
  });
  const { onBridgeLost, onPetAction, onBridgeProof } = bridge.dshCallbacks;
  const wave: DshPetActionRequest = { requestId: 'one', action: 'celebrate', requestedAt: '2027-01-01T00:00:00Z' };
  // Sent while the plugin is off, so it is lost. It doesn't use up the request id either: the same
  // wave gets through once below.
  onPetAction(wave);
  runtime.activate(context);
  // Three requests give two actions, since the second repeats the id "one".
  for (const request of [wave, wave, { ...wave, requestId: 'two' }]) onPetAction(request);
  const unknown = {
    instanceId: null,
    pluginVersion: null,
    protocolVersion: null,
    capabilityDigest: null,
    webPet: null,
  };
  onBridgeProof({ installationId: 'home', ...unknown });
  onBridgeLost();
  // Delivery is asynchronous, so the test polls. The list also fixes the order.
  await expect.poll(() => heard).toEqual(['celebrate', 'celebrate', 'proof of home', 'lost']);
});

test('the plugin of an application does with it what its manifest says, and no more', async () => {
  const tracker = new PluginOperationTracker();
  const id: ApplicationPluginId = 'application.obsidian';
  // Echoes the operation, so an answer shows that the call reached the adapter.
  const invoke = vi.fn(async (operation: string) => operation);
  const adapter = { runtimeId: 'obsidian', expectedExtensionVersion: '0.1.0', invoke } as const;
  const bridge = new ApplicationPluginBridge(adapter, tracker);
  const gate = new ReviewedApplicationCapability(id, adapter, tracker);
  const runtime = new ReviewedApplicationPluginRuntime(id, bridge, gate);
  const events = new PluginEventBus({ pluginIds: [id], clock: new ManualClock() }).scope(id);
  const rest = { events, signal: new AbortController().signal, capabilities: {} };

  expect(await bridge.invoke('probe')).toBeNull();
  await expect(bridge.invoke('install')).rejects.toThrow(`${id} Plugin Host runtime unavailable`);
  runtime.activate({ manifest: manifestOf(id), ...rest });
  expect(await bridge.invoke('install')).toBe('install');
  // Without a consumer even a fitting event would resolve to false.
  bridge.setEventConsumer(() => true);
  expect([await bridge.routeEvent(happened('a', 'obsidian')), await bridge.routeEvent(happened('b', 'wps'))]).toEqual([
    true,
    false,
  ]);

  // Each row holds the permissions granted, the operation and the expected message. The last has
  // every permission and still fails, because "format" is no operation.
  const refusals: [PluginPermission[], string, string][] = [
    [['local-bridge', 'process.launch'], 'uninstall', `${id} 缺少 host-config.write 权限`],
    [['local-bridge'], 'probe', `${id} 缺少 process.launch 权限`],
    [allPermissions, 'format', '应用联动操作无效'],
  ];
  // Forgets the earlier "install", so that the check after the refusals counts only calls made by
  // them.
  invoke.mockClear();
  for (const [permissions, operation, message] of refusals) {
    await expect(gate.invoke(manifestOf(id, permissions), operation)).rejects.toThrow(message);
  }
  await expect(gate.invoke(manifestOf('application.wps'), 'open')).rejects.toThrow('应用联动目标未获得授权');
  expect(invoke).not.toHaveBeenCalled();
  // A probe goes on while the plugin is blocked, and does not keep it from being switched off.
  tracker.tryBlock(id);
  // "open" runs through the tracker and is refused, while the probe goes straight to the adapter.
  await expect(bridge.invoke('open')).rejects.toThrow('blocked during lifecycle change');
  expect(await bridge.invoke('probe')).toBe('probe');
});
