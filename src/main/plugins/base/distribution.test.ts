/*
 * Checks that the security digest follows what a plugin may do and not its label, and that
 * contradictory ownership tables are refused. The second test alters the real catalog in one place
 * per row; `change` replaces fields of a single entry in a copy. Each row then expects the error
 * code together with the plugin that is blamed.
 */
import { expect, test } from 'vitest';
import { builtinPluginManifests } from './builtinManifests.ts';
import { buildDistributionManifest, computeManifestSecurityProfile, requireDistributionEntry } from './distribution.ts';
import { type PluginOwnershipEntry, pluginOwnershipCatalog } from './ownership.ts';

test('a profile stands for all that a plugin may, whatever it is called', () => {
  const { targetManifest, currentManifest, targetManifestSecurityProfileSha256 } =
    requireDistributionEntry('builtin.rest-screen');
  const next = { ...targetManifest, version: '0.6.0', displayName: { zh: '休息', en: 'Rest' } };
  expect(computeManifestSecurityProfile(next)).toBe(targetManifestSecurityProfileSha256);
  const greedy = { ...next, permissions: [...next.permissions, 'model.invoke' as const] };
  // The current manifest differs from the target in how the plugin is delivered and updated, which
  // the digest covers.
  for (const other of [greedy, currentManifest]) {
    expect(computeManifestSecurityProfile(other)).not.toBe(targetManifestSecurityProfileSha256);
  }
  expect(() => requireDistributionEntry('feature.garden')).toThrow('没有受信的第一方插件分发条目');
});

const change = (id: string, fields: Partial<PluginOwnershipEntry>) =>
  pluginOwnershipCatalog.map((entry) => (entry.id === id ? { ...entry, ...fields } : entry));

// The order of the checks decides the code: without `integration.agent-runtime` the loop fails at
// `agent.codex`, before the search for missing plugins, and the second `agent.dsh` is caught as a
// duplicate before its manifest is looked up.
test.each<[string, string, readonly PluginOwnershipEntry[]]>([
  ['INVALID_DEPENDENCY', 'agent.codex', pluginOwnershipCatalog.filter(({ id }) => id !== 'integration.agent-runtime')],
  ['MISSING_PLUGIN', 'integration.wechat-experiment', pluginOwnershipCatalog.slice(0, -1)],
  ['DUPLICATE_PLUGIN', 'agent.dsh', [...pluginOwnershipCatalog, requireDistributionEntry('agent.dsh')]],
  ['INVALID_OWNERSHIP', 'application.wps', change('application.wps', { bundledResourceRoots: ['resources/content'] })],
  ['INVALID_OWNERSHIP', 'agent.dsh', change('agent.dsh', { ownerPaths: ['src/../etc'] })],
  ['INVALID_OWNERSHIP', 'agent.dsh', change('agent.dsh', { retainedData: ['settings '] })],
  ['INVALID_OWNERSHIP', 'agent.dsh', change('agent.dsh', { sharedResourceConsumers: ['agent.dsh'] })],
  ['INVALID_DELIVERY', 'agent.dsh', change('agent.dsh', { stage: 'core' })],
  ['INVALID_DELIVERY', 'system.pet-shell', change('system.pet-shell', { stage: 'g8.5' })],
])('%s of %s', (code, pluginId, ownership) => {
  expect(() => buildDistributionManifest(builtinPluginManifests, ownership)).toThrow(
    expect.objectContaining({ code, pluginId }),
  );
});
