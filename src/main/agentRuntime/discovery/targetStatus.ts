import type {
  AgentEventHealth,
  AgentInstanceState,
  AgentIntegrationState,
  AgentRuntimeErrorCode,
  AgentRuntimeInstanceRecord,
  AgentRuntimeOverview,
  AgentRuntimeTargetStatus,
} from '../../../shared/agentRuntime.ts';
import { type AgentSourceId, runtimeForTarget } from '../../../shared/values.ts';
import type { PluginProbe, SoftwareProbe } from '../adapter.ts';
import { integrations } from '../integrations.ts';

/** What the agents' events have told. */
export type DiscoveryContext = Pick<AgentRuntimeOverview, 'runtimes' | 'sessions' | 'instances'>;

const minute = 60_000;
/** An instance counts for so long after its last event. */
const instanceWindowMs = 30 * minute;
const healthyMs = 5 * minute;

/** The leading "1.2.3", number by number. */
const numbersOf = (version: string) => (version.match(/^\d+(\.\d+){0,2}/)?.[0] ?? '0').split('.').map(Number);

export function compareVersions(a: string, b: string): number {
  const [left, right] = [numbersOf(a), numbersOf(b)];
  for (const index of [0, 1, 2]) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference) return difference;
  }
  return a.localeCompare(b);
}

interface Expected {
  pluginVersion: string;
  capabilityDigest: string;
}

/**
 * Connected instances with recent events. Those of another plugin version count only if no current one reported later.
 */
export function relevantInstances(
  instances: readonly AgentRuntimeInstanceRecord[],
  expected: Expected,
  now: number,
): AgentRuntimeInstanceRecord[] {
  const age = ({ updatedAt }: AgentRuntimeInstanceRecord) => now - Date.parse(updatedAt);
  const kept = instances.filter(
    (one) => one.connection === 'connected' && age(one) >= 0 && age(one) <= instanceWindowMs,
  );
  const current = kept.filter(
    ({ integration }) =>
      integration?.pluginVersion === expected.pluginVersion &&
      integration.capabilityDigest === expected.capabilityDigest,
  );
  if (current.length === 0) return kept;
  const newest = Math.min(...current.map(age));
  return kept.filter((one) => current.includes(one) || age(one) <= newest);
}

export function eventHealthFor(
  instance: AgentInstanceState,
  lastEventAt: string | null,
  errorCode: AgentRuntimeErrorCode | null,
  now: number,
): AgentEventHealth {
  if (errorCode === 'PROTOCOL_ERROR') return 'protocol_error';
  if (instance !== 'online') return 'inactive';
  const at = Date.parse(lastEventAt ?? '');
  if (Number.isNaN(at)) return 'never_seen';
  const age = now - at;
  if (age <= healthyMs) return 'healthy';
  return age <= instanceWindowMs ? 'delayed' : 'silent';
}

export function decideIntegrationState(given: {
  plugin: PluginProbe;
  expected: Expected;
  /** What the running instances report. */
  loaded: { versions: readonly string[]; digests: readonly string[] };
  eventHealth: AgentEventHealth;
  instance: AgentInstanceState;
}): AgentIntegrationState {
  const { plugin, expected, loaded, eventHealth, instance } = given;
  if (plugin.integration !== 'installed') return plugin.integration;
  const version = plugin.installedVersion;
  if (!version) return 'broken';
  if (compareVersions(version, expected.pluginVersion) > 0) return 'newer_than_client';
  if (plugin.capabilityDigest !== expected.capabilityDigest) return 'trust_required';
  if (version !== expected.pluginVersion || plugin.isElsewhere) return 'update_available';
  if (instance !== 'online') return 'installed';
  const isOther =
    loaded.versions.some((one) => one !== expected.pluginVersion) ||
    loaded.digests.some((one) => one !== expected.capabilityDigest);
  if (isOther) return 'restart_required';
  const isHeard = eventHealth === 'healthy' || eventHealth === 'delayed';
  return isHeard && loaded.versions.includes(expected.pluginVersion) ? 'active' : 'installed';
}

const distinct = (values: readonly string[]) => [...new Set(values)].sort();
const latest = (times: readonly (string | null)[]) =>
  times.reduce((best, time) => (time !== null && (best === null || time > best) ? time : best), null);

export interface TargetFindings {
  target: AgentSourceId;
  software: SoftwareProbe;
  plugin: PluginProbe;
  instance: AgentInstanceState;
  context: DiscoveryContext;
  now: number;
}

export function deriveTargetStatus(given: TargetFindings): AgentRuntimeTargetStatus {
  const { target, software, plugin, instance, context, now } = given;
  const runtime = runtimeForTarget(target);
  const expected = integrations[runtime];
  const status = context.runtimes[runtime];
  const isHere = ({ source }: AgentRuntimeInstanceRecord | DiscoveryContext['sessions'][number]) =>
    source.surface === target;
  const relevant = relevantInstances(context.instances.filter(isHere), expected, now);
  const speaking = new Set(relevant.map(({ source }) => source.instanceId));
  const sessions = context.sessions
    .filter(isHere)
    .filter(({ source }) => speaking.size === 0 || speaking.has(source.instanceId));
  const reported = relevant.flatMap(({ integration }) => integration ?? []);
  const versions = distinct(reported.map(({ pluginVersion }) => pluginVersion));
  const digests = distinct(reported.map(({ capabilityDigest }) => capabilityDigest));
  const lastEventAt = latest([...[...sessions, ...relevant].map(({ updatedAt }) => updatedAt), status.lastEventAt]);
  const eventHealth = eventHealthFor(instance, lastEventAt, status.errorCode, now);

  const problem = () => {
    if (software.availability === 'not_found') return 'COMMAND_NOT_FOUND';
    if (eventHealth === 'protocol_error') return 'PROTOCOL_ERROR';
    return plugin.errorCode ?? status.errorCode;
  };
  return {
    target,
    availability: software.availability,
    integration: decideIntegrationState({
      plugin,
      expected,
      loaded: { versions, digests },
      eventHealth,
      instance,
    }),
    instance,
    eventHealth,
    detectedVersion: software.version,
    installedPluginVersion: plugin.installedVersion,
    expectedPluginVersion: expected.pluginVersion,
    loadedPluginVersions: versions,
    ownership: 'user_owned',
    lastCheckedAt: new Date(now).toISOString(),
    lastEventAt,
    errorCode: problem(),
  };
}
