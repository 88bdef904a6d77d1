import { z } from 'zod';
import {
  type AgentRuntimeInstanceRecord,
  type AgentRuntimeSessionRecord,
  agentActivities,
} from '../../shared/agentRuntime.ts';
import { asRecord } from '../../shared/json.ts';
import { type AgentRuntimeId, agentRuntimeIds } from '../../shared/values.ts';
import {
  eventIntegration,
  eventSession,
  eventSource,
  legacyEventSource,
  legacySessionId,
  timestamp,
} from './events.ts';

/** Content of the state file. The maps are in order of arrival, the newest entry last. */
export interface AgentRuntimeState {
  enabled: Record<AgentRuntimeId, boolean>;
  instances: Map<string, AgentRuntimeInstanceRecord>;
  sessions: Map<string, AgentRuntimeSessionRecord>;
  /** Times of recent events by event id and by semantic key, to recognize repeated ones. */
  dedupe: Map<string, string>;
  semanticDedupe: Map<string, string>;
  /** Highest sequence number so far, by session key. */
  lastSequence: Map<string, number>;
}

export const instanceKey = ({ source }: Pick<AgentRuntimeInstanceRecord, 'source'>) =>
  `${source.runtime}:${source.instanceId}`;
export const sessionKey = (one: Pick<AgentRuntimeSessionRecord, 'source' | 'session'>) =>
  `${instanceKey(one)}:${one.session.sessionId}`;

const instanceRecord = z.object({
  source: eventSource,
  connection: z.enum(['connected', 'disconnected']),
  integration: eventIntegration.nullable(),
  updatedAt: timestamp,
});
const sessionRecord = z.object({
  source: eventSource,
  session: eventSession,
  activity: z.enum(agentActivities),
  updatedAt: timestamp,
});
const oldSessionRecord = z.object({
  runtime: z.enum(agentRuntimeIds),
  activity: z.enum(agentActivities),
  updatedAt: timestamp,
});

export const emptyState = (): AgentRuntimeState => ({
  enabled: Object.fromEntries(agentRuntimeIds.map((runtime) => [runtime, false])) as Record<AgentRuntimeId, boolean>,
  instances: new Map(),
  sessions: new Map(),
  dedupe: new Map(),
  semanticDedupe: new Map(),
  lastSequence: new Map(),
});

export const formatState = (state: object): string =>
  JSON.stringify({ schemaVersion: 4, ...state }, (_, value) =>
    value instanceof Map ? Object.fromEntries(value) : value,
  );

/** Keeps the valid entries and drops the others. */
function entries<Value>(map: unknown, schema: z.ZodType<Value>): Map<string, Value> {
  const kept = Object.entries(Array.isArray(map) ? {} : (asRecord(map) ?? {})).flatMap(([key, value]) => {
    const { success, data } = schema.safeParse(value);
    return success ? [[key, data] as const] : [];
  });
  return new Map(kept);
}

/** Reads the content of a file of this or an earlier version. Throws for anything else. */
export function migrateAgentRuntimeState(stored: unknown): AgentRuntimeState {
  const file = asRecord(stored);
  const enabled = asRecord(file?.enabled);
  const isMap = (value: unknown) => asRecord(value) !== undefined && !Array.isArray(value);
  const hasFlags = typeof enabled?.codex === 'boolean' && typeof enabled.dsh === 'boolean';
  if (!file || !hasFlags || !isMap(file.sessions) || !isMap(file.dedupe)) throw new Error('No state of the agents');

  const version = Number(file.schemaVersion);
  if (![1, 2, 3, 4].includes(version)) throw new Error('A state of another version');
  const state: AgentRuntimeState = {
    enabled: emptyState().enabled,
    instances: entries(file.instances, instanceRecord),
    sessions: version === 1 ? oldSessions(file.sessions) : entries(file.sessions, sessionRecord),
    dedupe: entries(file.dedupe, z.string()),
    semanticDedupe: version === 1 ? new Map() : entries(file.semanticDedupe, z.string()),
    lastSequence: entries(file.lastSequence, z.int().min(0)),
  };
  for (const runtime of agentRuntimeIds) state.enabled[runtime] = enabled?.[runtime] === true;
  if (version < 3) state.instances = instancesOf(state.sessions.values(), version === 2);
  return state;
}

function oldSessions(map: unknown): Map<string, AgentRuntimeSessionRecord> {
  const records = [...entries(map, oldSessionRecord)].map(([id, { runtime, activity, updatedAt }]) => {
    const session = { sessionId: legacySessionId(runtime, id), turnId: null, parentSessionId: null };
    return { source: legacyEventSource(runtime), session, activity, updatedAt };
  });
  return new Map(records.map((record) => [sessionKey(record), record]));
}

function instancesOf(sessions: Iterable<AgentRuntimeSessionRecord>, byTime: boolean) {
  const instances: AgentRuntimeState['instances'] = new Map();
  for (const { source, updatedAt } of sessions) {
    const key = instanceKey({ source });
    if (byTime && (instances.get(key)?.updatedAt ?? '') > updatedAt) continue;
    instances.set(key, { source, connection: 'connected', integration: null, updatedAt });
  }
  return instances;
}
