/*
 * Takes a PluginHost through starting, pausing, stopping and failing, and compares the hooks it
 * called with the states it reports. openHost builds each host on a real event bus and a manual
 * clock, with a storage manager and a broker that return plain values to recognise in the context.
 * Its told function empties the list of calls as it reads it, so each comparison covers only what
 * happened since the one before.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { type ExamplePlugin, resolveExamples } from '../base/examplePlugins.fixture.ts';
import type { PluginRuntime, PluginRuntimeContext } from '../base/runtime.ts';
import { PluginEventBus } from './eventBus.ts';
import { PluginHost, type PluginHostOptions } from './pluginHost.ts';

type Runtime = PluginRuntime<{ of: string }>;

/** A host with plugins that record the calls of their hooks. */
function openHost(
  declared: Record<string, ExamplePlugin>,
  runtimes: Record<string, Runtime | (() => Runtime)> = {},
  options: PluginHostOptions = {},
) {
  const calls: string[] = [];
  const contexts: Record<string, PluginRuntimeContext<{ of: string }>> = {};
  const clock = new ManualClock();
  const eventBus = new PluginEventBus({ pluginIds: Object.keys(declared), clock });
  const host = new PluginHost({
    registry: resolveExamples(declared),
    runtimeFactory({ id }) {
      // A function is called as part of the factory, so it can throw before there is a runtime.
      const given = runtimes[id] ?? {};
      const runtime = typeof given === 'function' ? given() : given;
      // The call is recorded before the given hook runs, so one that throws or hangs is listed
      // too, and so is one that was not given.
      const hook = (name: keyof Runtime) => (context: PluginRuntimeContext<{ of: string }>) => {
        calls.push(`${id} ${name}`);
        contexts[id] = context;
        return runtime[name]?.(context);
      };
      const [register, activate, pause] = [hook('register'), hook('activate'), hook('pause')];
      return {
        register,
        activate,
        pause,
        resume: hook('resume'),
        deactivate: hook('deactivate'),
        dispose: hook('dispose'),
      };
    },
    eventBus,
    storageManager: { scope: (id, version) => `${id} ${version}` as never },
    capabilityBroker: { scope: (of) => ({ of }), revokePlugin: (id) => calls.push(`${id} revoked`) },
    log: { logError: () => {} },
    clock,
    options,
  });
  const states = () =>
    Object.fromEntries(
      host
        .snapshot()
        .plugins.map(({ pluginId, state, errorCode }) => [pluginId, errorCode ? `${state} ${errorCode}` : state]),
    );
  return { host, states, calls, contexts, clock, eventBus, told: () => calls.splice(0) };
}

const fail = () => expect.fail('Broken');
const refusal = (code: string, message = expect.any(String)) =>
  expect.objectContaining({ name: 'PluginHostOperationError', code, message });

test('a plugin lives through its hooks, and keeps its runtime while it is off', async () => {
  const { host, states, contexts, told, eventBus } = openHost(
    { 'a.one': { permissions: ['storage.namespaced'] }, 'a.two': {}, 'a.windows': { platforms: ['win32'] } },
    {},
    { initiallyInactivePluginIds: ['a.two'] },
  );
  // A plugin that is initially inactive is not even registered. That waits for its first activate.
  await host.initialize();
  expect([told(), states()]).toEqual([
    ['a.one register', 'a.one activate'],
    { 'a.one': 'active', 'a.two': 'inactive', 'a.windows': 'incompatible' },
  ]);
  const one = contexts['a.one'];
  expect(one).toMatchObject({ manifest: { id: 'a.one' }, storage: 'a.one 1', capabilities: { of: 'a.one' } });

  // The four calls are made without waiting in between, yet their hooks run in the order of the
  // calls. Activating again needs no second register, and a second initialize calls nothing.
  await Promise.all([host.pause('a.one'), host.resume('a.one'), host.deactivate('a.one'), host.activate('a.one')]);
  await host.initialize();
  await host.activate('a.two');
  expect(told()).toEqual([
    'a.one pause',
    'a.one resume',
    'a.one deactivate',
    'a.one activate',
    'a.two register',
    'a.two activate',
  ]);
  // The context outlives the time off: it is the same object, and its signal is not aborted.
  // Storage is undefined for a.two, which did not ask for the permission.
  expect([contexts['a.one'] === one, one?.signal.aborted, contexts['a.two']?.storage]).toEqual([
    true,
    false,
    undefined,
  ]);

  await host.deactivate('a.one');
  const ends = [host.shutdown(), host.shutdown()];
  // Nothing here awaits the shutdown itself, but once this refusal has come, its hooks have run.
  await expect(host.activate('a.one')).rejects.toEqual(refusal('HOST_STOPPED', 'Plugin Host 已关闭'));
  expect(ends[0]).toBe(ends[1]);
  // The first call is from the deactivate above. The shutdown then goes backwards, a.two before
  // a.one, and a.one, being off already, gets its dispose without another deactivate.
  expect([told(), states()]).toEqual([
    ['a.one deactivate', 'a.two deactivate', 'a.two dispose', 'a.two revoked', 'a.one dispose', 'a.one revoked'],
    { 'a.one': 'inactive', 'a.two': 'inactive', 'a.windows': 'incompatible' },
  ]);
  expect(one?.signal.aborted).toBe(true);
  expect(() => eventBus.scope('a.one')).toThrow('已释放');
});

test('a plugin that fails or hangs costs only those that cannot do without it', async () => {
  const runtimes: Record<string, Runtime | (() => Runtime)> = {
    'a.factory': fail,
    'a.hangs': { activate: () => new Promise(() => {}), dispose: () => new Promise(() => {}) },
    'a.late': { deactivate: async () => fail() },
    'a.register': { register: fail, dispose: fail },
  };
  const declared = {
    ...Object.fromEntries(Object.keys(runtimes).map((id) => [id, {}])),
    'b.fine': { maybe: ['a.hangs'] },
  };
  const { host, states, clock, contexts, told } = openHost(
    { ...declared, 'b.needy': { needs: ['a.hangs'] } },
    runtimes,
  );
  const start = host.initialize();
  // Activate and then dispose of a.hangs run into the limit of 2000 ms: 1999 are not enough, one
  // more is. The signal is still not aborted in the second round, so that happens only after
  // dispose has had its time.
  for (const _ of ['activate', 'dispose']) {
    await expect.poll(() => clock.nextAlarm).toBeLessThan(Number.POSITIVE_INFINITY);
    clock.advance(1999);
    expect(contexts['a.hangs']?.signal.aborted).toBe(false);
    clock.advance(1);
    await Promise.resolve();
  }
  // Failures of optional plugins do not lead to safe mode, and no alarm is left behind.
  const { safeMode } = await start;
  expect([safeMode, contexts['a.hangs']?.signal.aborted, clock.nextAlarm]).toEqual([
    false,
    true,
    Number.POSITIVE_INFINITY,
  ]);
  await host.deactivate('a.late');
  expect(states()).toEqual({
    'a.factory': 'failed HOOK_FAILED',
    'a.hangs': 'failed HOOK_TIMEOUT',
    'a.late': 'failed HOOK_FAILED',
    'a.register': 'failed HOOK_FAILED',
    'b.fine': 'active',
    'b.needy': 'failed DEPENDENCY_UNAVAILABLE',
  });
  // The space after 'register' picks the calls of a.register and leaves out the register hooks of
  // others. Calls for a.factory and b.needy would match as well, but there are none. Although its
  // dispose fails, a.register still has its capabilities revoked.
  expect(told().filter((call) => /factory|needy|register /.test(call))).toEqual([
    'a.register register',
    'a.register dispose',
    'a.register revoked',
  ]);
  await expect(host.activate('a.late')).rejects.toEqual(refusal('INVALID_STATE', 'a.late 无法从 failed 执行 activate'));
});

test('a plugin stays on for as long as another one needs it', async () => {
  const { host, states } = openHost({
    'a.base': {},
    'b.user': { needs: ['a.base'] },
    'c.light': { provides: ['warm.light'] },
    'c.sun': { provides: ['warm.light'] },
    'd.plant': { uses: ['warm.light'], maybe: ['a.base'] },
    'e.core': { required: true },
  });
  await host.initialize();
  // Only b.user is named as a dependent of a.base: d.plant lists it under maybe, which does not
  // hold it.
  const refusals: [Promise<unknown>, string, string][] = [
    [host.deactivate('a.base'), 'DEPENDENTS_ACTIVE', '插件仍有活动依赖方：b.user'],
    [host.pause('e.core'), 'PLUGIN_NOT_DISABLEABLE', '插件不可暂停：e.core'],
    [host.deactivate('e.core'), 'PLUGIN_NOT_DISABLEABLE', '插件不可停用：e.core'],
    [host.resume('a.base'), 'INVALID_STATE', 'a.base 无法从 active 执行 resume'],
    [host.activate('a.none'), 'PLUGIN_NOT_FOUND', '插件不存在：a.none'],
  ];
  for (const [attempt, code, message] of refusals) await expect(attempt).rejects.toEqual(refusal(code, message));

  // A paused plugin still holds what it needs, so a.base can go only after b.user is deactivated.
  await host.pause('b.user');
  await expect(host.deactivate('a.base')).rejects.toEqual(refusal('DEPENDENTS_ACTIVE'));
  await host.deactivate('b.user');
  await host.deactivate('a.base');
  // Both c.light and c.sun provide what d.plant uses, so one may rest while the other is active. A
  // paused provider does not count: with c.sun paused, c.light has to stay.
  await host.pause('c.sun');
  await expect(host.pause('c.light')).rejects.toEqual(refusal('DEPENDENTS_ACTIVE', '插件仍有活动依赖方：d.plant'));
  await host.resume('c.sun');
  await host.deactivate('c.light');
  await expect(host.deactivate('c.sun')).rejects.toEqual(refusal('DEPENDENTS_ACTIVE'));
  // This call does not reject. That a.base is off shows only in the state of b.user.
  await host.activate('b.user');
  expect(states()).toMatchObject({
    'b.user': 'failed DEPENDENCY_UNAVAILABLE',
    'c.light': 'inactive',
    'd.plant': 'active',
  });
});

test('when the system itself fails, all that is optional stops', async () => {
  const declared = {
    'a.first': {},
    'a.last': { needs: ['a.first'] },
    'b.core': { required: true, maybe: ['a.last'] },
    'c.never': { maybe: ['b.core'] },
    'd.core': { required: true, maybe: ['c.never'] },
  };
  // When b.core fails, a.first and a.last are already active. They are stopped in reverse order,
  // and a.first ends as failed instead of disabled because its own hook throws. No hook of c.never
  // is called, while d.core is required and starts all the same.
  const { host, states, told } = openHost(declared, { 'b.core': { activate: fail }, 'a.first': { deactivate: fail } });
  const { safeMode, safeModeReason } = await host.initialize();
  expect([safeMode, safeModeReason, states()]).toEqual([
    true,
    'required-plugin-failure',
    {
      'a.first': 'failed HOOK_FAILED',
      'a.last': 'disabled SAFE_MODE',
      'b.core': 'failed HOOK_FAILED',
      'c.never': 'disabled SAFE_MODE',
      'd.core': 'active',
    },
  ]);
  expect(told().filter((call) => /deactivate|never/.test(call))).toEqual(['a.last deactivate', 'a.first deactivate']);

  // With safe mode forced, the optional plugins are not even registered.
  const forced = openHost(declared, {}, { forceSafeMode: true, initiallyInactivePluginIds: ['a.first'] });
  expect(await forced.host.initialize()).toMatchObject({ safeMode: true, safeModeReason: 'forced' });
  expect(forced.told()).toEqual(['b.core register', 'b.core activate', 'd.core register', 'd.core activate']);

  // A required plugin that fails during shutdown does not bring on safe mode, nor does it keep
  // a.first from ending as inactive.
  const leaving = openHost(declared, { 'd.core': { deactivate: fail } });
  await leaving.host.initialize();
  await leaving.host.shutdown();
  expect([leaving.host.snapshot().safeMode, leaving.states()]).toMatchObject([
    false,
    { 'a.first': 'inactive', 'd.core': 'failed HOOK_FAILED' },
  ]);
});

test('a host that makes no sense is not built', () => {
  // 10.5 is above the minimum but not a whole number, while exactly 10 is accepted at the end of
  // the test.
  const refusals: [PluginHostOptions, unknown][] = [
    [{ hookTimeoutMs: 9 }, 'plugin hookTimeoutMs 必须是至少 10ms 的整数'],
    [{ hookTimeoutMs: 10.5 }, 'plugin hookTimeoutMs 必须是至少 10ms 的整数'],
    [{ initiallyInactivePluginIds: ['a.none'] }, refusal('PLUGIN_NOT_FOUND', '初始停用插件不存在：a.none')],
    [{ initiallyInactivePluginIds: ['a.core'] }, refusal('PLUGIN_NOT_DISABLEABLE', '插件不可初始停用：a.core')],
  ];
  for (const [options, reason] of refusals) {
    expect(() => openHost({ 'a.core': { required: true } }, {}, options)).toThrow(reason as string);
  }
  openHost({}, {}, { hookTimeoutMs: 10 });
});
