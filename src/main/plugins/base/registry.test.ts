/*
 * Checks the registry twice over: with the real manifests, whose full start order is pinned, and
 * with small example sets that each show one rule. The examples cover order, plugins that do not
 * fit the platform or version, and sets that are refused as a whole.
 */
import { expect, test } from 'vitest';
import { builtinPluginManifests, isPluginHostRuntime, remoteOptionalPluginIds } from './builtinManifests.ts';
import { type ExamplePlugin, resolveExamples } from './examplePlugins.fixture.ts';
import { createBuiltinPluginRegistry, PluginRegistry } from './registry.ts';

/**
 * Not simply sorted by id. For example, builtin.conversation-center comes right after
 * builtin.personal-reminders because it has to wait for that plugin; otherwise its id would put it
 * before builtin.desktop-archive.
 */
const startOrder = [
  'resource.characters',
  'system.pet-shell',
  'system.settings-shell',
  'application.blender',
  'application.browser',
  'application.jetbrains',
  'application.obsidian',
  'application.terminal',
  'application.vscode',
  'application.wps',
  'builtin.desktop-archive',
  'builtin.interaction-packs',
  'builtin.personal-reminders',
  'builtin.conversation-center',
  'builtin.proactive-companion',
  'builtin.rest-screen',
  'integration.agent-runtime',
  'agent.codex',
  'agent.dsh',
  'agent.qwenwork',
  'agent.workbuddy',
  'integration.native-pet',
  'integration.wechat-experiment',
  'native-pet.codex-surfaces',
];

// Moving plugins into packages may change how they are delivered, but not when they start.
test.each([[[]], [remoteOptionalPluginIds]])('the plugins of the pet start in one order, packed or not', (remote) => {
  const registry = createBuiltinPluginRegistry('0.5.0', 'linux', {}, { remotePluginIds: remote });
  expect(registry.orderedPluginIds).toEqual(startOrder);
  const packed = registry.plugins.filter(
    ({ manifest }) => !manifest.bundled && manifest.updatePolicy === 'independent',
  );
  expect(packed.map(({ manifest }) => manifest.id)).toEqual([...remote].sort());
  expect(startOrder.filter(isPluginHostRuntime)).toHaveLength(20);
});

test('what the registry of the pet refuses', () => {
  // Version and platform are both invalid here, yet nothing is thrown, since the switch is read
  // before either is checked.
  expect(createBuiltinPluginRegistry('1.0', 'plan9', { VANTREL_PLUGIN_REGISTRY_V0: '0' }).enabled).toBe(false);
  const build = (version: string, platform: string, remote?: string) => () =>
    createBuiltinPluginRegistry(version, platform, {}, remote ? { remotePluginIds: [remote] } : {});
  expect(build('1.0', 'linux')).toThrow('宿主应用版本不是语义版本：1.0');
  expect(build('0.5.0', 'freebsd')).toThrow('宿主平台不受支持：freebsd');
  expect(build('99.0.0', 'linux')).toThrow('必装插件不兼容：resource.characters (app-version)');
  // One id belongs to a known plugin that must stay with the application, the other to no plugin
  // at all. Both end in the same error.
  for (const id of ['system.pet-shell', 'feature.garden']) {
    expect(build('0.5.0', 'linux', id)).toThrow(`不可将未知或必装插件迁移为远程分发：${id}`);
  }
});

// Every provider of a used capability starts first, not just one of them, so a.user waits for both
// lamps. The absent optional plugin is ignored, while b.first, optional but present, still goes
// ahead.
test('a plugin starts after all that it uses', () => {
  const { orderedPluginIds, capabilities } = resolveExamples({
    'a.user': { uses: ['light.lamp'], maybe: ['x.absent', 'b.first'] },
    'c.lamp': { provides: ['light.lamp'] },
    'b.lamp': { provides: ['light.lamp'] },
    'b.first': {},
  });
  expect(orderedPluginIds).toEqual(['b.first', 'b.lamp', 'c.lamp', 'a.user']);
  expect(capabilities).toEqual({ 'light.lamp': ['b.lamp', 'c.lamp'] });
});

test('a plugin that does not fit here is listed with the reason, and serves nobody', () => {
  const mac: ExamplePlugin = {
    provides: ['light.lamp'],
    platforms: ['darwin'],
    appVersion: { minInclusive: '9.0.0' },
  };
  const resolve = (user: ExamplePlugin) => resolveExamples({ 'a.mac': mac, 'b.user': user });
  const { plugins, orderedPluginIds, capabilities } = resolve({ maybe: ['a.mac'] });
  // Platform and version are both restricted, and the platform is the reason given because it is
  // tested first.
  expect(plugins[0]).toMatchObject({ state: 'incompatible', compatibilityReason: 'platform' });
  expect([orderedPluginIds, capabilities]).toEqual([['b.user'], {}]);
  expect(() => resolve({ needs: ['a.mac'] })).toThrow('b.user 缺少必需依赖：a.mac');
  expect(() => resolve({ uses: ['light.lamp'] })).toThrow('b.user 缺少 capability：light.lamp');
});

test('a set that cannot work is refused', () => {
  // Only a.first and b.second form the circle. The message names c.third too, because it waits for
  // b.second and can never start.
  const circle = {
    'c.third': { needs: ['b.second'] },
    'b.second': { needs: ['a.first'] },
    'a.first': { needs: ['b.second'] },
  };
  expect(() => resolveExamples(circle)).toThrow(
    expect.objectContaining({
      code: 'DEPENDENCY_CYCLE',
      pluginId: 'a.first',
      message: '插件依赖存在循环，涉及：a.first, b.second, c.third',
    }),
  );
  const registry = new PluginRegistry({ appVersion: '0.5.0', platform: 'linux' });
  const [manifest] = builtinPluginManifests;
  registry.register(manifest);
  expect(() => registry.register(manifest)).toThrow('重复插件 ID：resource.characters');
  // Both problems of the manifest appear in one message, joined by a semicolon.
  expect(() => resolveExamples({ 'a.both': { required: true, disableable: true, maybe: ['a.both'] } })).toThrow(
    expect.objectContaining({ code: 'INVALID_MANIFEST', message: '插件不能依赖自身; 必装插件不可禁用' }),
  );
});
