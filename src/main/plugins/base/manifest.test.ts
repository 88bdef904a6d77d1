/*
 * Tests the schema with a valid manifest and small changes to it. Changes to single fields only
 * have to be refused, while fields that contradict each other must give an exact list of paths and
 * messages. Both use `safeParse`, since it returns the issues where `parse` would throw.
 */
import { expect, test } from 'vitest';
import { type PluginManifest, parsePluginManifest, pluginManifestSchema } from './manifest.ts';

/**
 * Valid as it stands, so a failure comes from the fields laid over it. The spread replaces whole
 * fields: a change of `dependencies` has to give both lists.
 */
const manifest: PluginManifest = {
  apiVersion: 1,
  id: 'feature.garden',
  displayName: { zh: '花园', en: 'Garden' },
  version: '1.2.0',
  kind: 'builtin-optional',
  category: 'feature',
  bundled: true,
  required: false,
  disableable: true,
  updatePolicy: 'independent',
  platforms: ['linux'],
  appVersion: {},
  dependencies: { required: ['system.pet-shell'], optional: [] },
  capabilities: { provides: ['garden.plants'], requires: ['pet.render'], optional: [] },
  permissions: ['asset.read'],
  contributes: [],
  privacyLevel: 'local-only',
  dataSchemaVersion: 0,
};

test('names lose the white space around them', () => {
  expect(parsePluginManifest({ ...manifest, displayName: { zh: '  花园  ', en: 'Garden' } })).toEqual(manifest);
});

// The name of three spaces is long enough until it is trimmed, and `maxExclusive` is valid, so
// `new` alone spoils the range.
test.each<[string, object]>([
  ['an unknown key', { color: 'red' }],
  ['an unknown key further in', { dependencies: { required: [], optional: [], suggested: [] } }],
  ['a name of spaces', { displayName: { zh: '花园', en: '   ' } }],
  ['an id of one segment', { id: 'garden' }],
  ['no platform', { platforms: [] }],
  ['build metadata', { version: '1.0.0+build.1' }],
  ['a range that begins nowhere', { appVersion: { minInclusive: 'new', maxExclusive: '1.0.0' } }],
  ['an unknown permission', { permissions: ['asset.write'] }],
])('refuses %s', (_, change) => {
  expect(pluginManifestSchema.safeParse({ ...manifest, ...change }).success).toBe(false);
});

// The messages come in the order of the checks, duplicates first. `required: true` alone breaks
// one rule because the kind stays `builtin-optional`; with `system-required` the inherited
// `independent` breaks a second.
test.each<[object, string[]]>([
  [{ platforms: ['darwin', 'darwin'] }, ['platforms: 不允许重复值']],
  [
    { dependencies: { required: ['a.b', 'a.b'], optional: ['a.b', 'feature.garden'] } },
    [
      'dependencies.required: 不允许重复值',
      'dependencies: 插件不能依赖自身',
      'dependencies: required 与 optional 依赖不能重叠',
    ],
  ],
  [
    { capabilities: { provides: ['a.b'], requires: ['c.d'], optional: ['a.b', 'c.d'] } },
    [
      'capabilities: required 与 optional capability 不能重叠',
      'capabilities: 插件不能把自身提供的 capability 同时声明为依赖',
    ],
  ],
  [{ required: true }, ['disableable: 必装插件不可禁用']],
  [
    { kind: 'system-required', required: true, disableable: false, bundled: false },
    [
      'kind: system-required 必须 bundled + required + non-disableable',
      'updatePolicy: system-required 必须随应用锁定更新',
    ],
  ],
  [
    { appVersion: { minInclusive: '1.0.0', maxExclusive: '1.0.0' } },
    ['appVersion: minInclusive 必须小于 maxExclusive'],
  ],
])('says how fields contradict each other: %o', (change, issues) => {
  const { error } = pluginManifestSchema.safeParse({ ...manifest, ...change });
  expect(error?.issues.map(({ path, message }) => `${path.join('.')}: ${message}`)).toEqual(issues);
});
