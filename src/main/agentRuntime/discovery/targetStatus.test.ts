import { expect, test } from 'vitest';
import type { AgentRuntimeInstanceRecord } from '../../../shared/agentRuntime.ts';
import { type PluginProbe, pluginProbe } from '../adapter.ts';
import { integrations } from '../integrations.ts';
import { AgentRuntimeStateStore } from '../state.ts';
import { compareVersions, deriveTargetStatus } from './targetStatus.ts';

const minute = 60_000;
const now = Date.parse('2026-05-01T12:00:00Z');
const idle = new AgentRuntimeStateStore('', { clock: { now: () => now }, report: () => {} }).overview();
const { pluginVersion, capabilityDigest, protocolVersion } = integrations.dsh;
const current: PluginProbe = { ...pluginProbe('installed'), installedVersion: pluginVersion, capabilityDigest };

/** A running instance that reported so many minutes ago. */
const instance = (minutesAgo: number, version = pluginVersion): AgentRuntimeInstanceRecord => ({
  source: {
    provider: 'deepseek',
    runtime: 'dsh',
    surface: 'dsh_web',
    surfaceConfidence: 'verified',
    installationId: 'i',
    instanceId: `${version} ${minutesAgo}`,
  },
  connection: 'connected',
  integration: { pluginVersion: version, protocolVersion, capabilityDigest },
  updatedAt: new Date(now - minutesAgo * minute).toISOString(),
});
const status = (plugin: Partial<PluginProbe>, instances: AgentRuntimeInstanceRecord[] = [], isOnline = true) => {
  const lastEventAt = instances[0]?.updatedAt ?? null;
  const runtimes = { ...idle.runtimes, dsh: { ...idle.runtimes.dsh, lastEventAt } };
  return deriveTargetStatus({
    target: 'dsh_web',
    software: { availability: 'detected', version: '1', command: 'dsh' },
    plugin: { ...current, ...plugin },
    instance: isOnline ? 'online' : 'stopped',
    context: { ...idle, runtimes, instances },
    now,
  });
};

test.each<[string, string, string, Partial<PluginProbe>, AgentRuntimeInstanceRecord[]?, boolean?]>([
  ['nothing of ours', 'not_configured', 'never_seen', pluginProbe('not_configured')],
  ['no version', 'broken', 'never_seen', { installedVersion: null }],
  ['a newer one', 'newer_than_client', 'never_seen', { installedVersion: '0.12.0' }],
  ['a beta of the same', 'newer_than_client', 'never_seen', { installedVersion: `${pluginVersion}-beta` }],
  ['an older one', 'update_available', 'never_seen', { installedVersion: '0.10.3' }],
  ['no digest', 'trust_required', 'never_seen', { capabilityDigest: null }],
  ['another folder', 'update_available', 'never_seen', { isElsewhere: true }],
  ['the same folder', 'installed', 'never_seen', { isElsewhere: false }],
  ['news', 'active', 'healthy', {}, [instance(2)]],
  ['older news', 'active', 'delayed', {}, [instance(10)]],
  ['old news', 'installed', 'silent', {}, [instance(40)]],
  ['news of tomorrow', 'installed', 'healthy', {}, [instance(-5)]],
  ['no program that runs', 'installed', 'inactive', {}, [instance(2)], false],
  ['an old build that reported since', 'restart_required', 'healthy', {}, [instance(3), instance(1, '0.3.9')]],
  ['an old build that reported before', 'active', 'healthy', {}, [instance(1), instance(3, '0.3.9')]],
])(
  'with %s the integration is %s and its events are %s',
  (_name, integration, eventHealth, plugin, instances, isOnline) => {
    expect(status(plugin, instances, isOnline)).toMatchObject({ integration, eventHealth });
  },
);

test('versions are compared by their numbers', () => {
  const inOrder = ['x', '0.9', '0.10.0', '0.10.0-beta', '1.0.1', '1.2', '10'];
  expect([...inOrder].reverse().sort(compareVersions)).toEqual(inOrder);
});
