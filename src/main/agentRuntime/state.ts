import { join } from 'node:path';
import type {
  AgentRuntimeInstanceRecord,
  AgentRuntimeOverview,
  AgentRuntimeStatus,
} from '../../shared/agentRuntime.ts';
import type { Clock } from '../../shared/clock.ts';
import { type AgentRuntimeId, agentRuntimeIds } from '../../shared/values.ts';
import type { Disk } from '../base/disk.ts';
import { StateFile, type StateFileTrouble } from '../base/stateFile.ts';
import { type AgentRuntimeEvent, activityForEvent, highestActivity } from './events.ts';
import {
  type AgentRuntimeState,
  emptyState,
  formatState,
  instanceKey,
  migrateAgentRuntimeState,
  sessionKey,
} from './storedState.ts';

const dedupeRetentionMs = 7 * 24 * 60 * 60 * 1000;
/** Kept small: each event rewrites the whole file and sends the records to two pages. */
const limits = { sessions: 200, instances: 50, repeats: 2000, sequences: 2000 };

const defaultStatus = (runtime: AgentRuntimeId): AgentRuntimeStatus => ({
  runtime,
  enabled: false,
  connection: 'disconnected',
  activity: 'idle',
  version: null,
  lastEventAt: null,
  errorCode: null,
});

const newestFirst = <Record extends { updatedAt: string }>(records: Iterable<Record>): Record[] =>
  [...records].sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0));

/** Moves the key to the end of the map and drops the oldest ones above the limit. */
function setLast<Value>(map: Map<string, Value>, key: string, value: Value, limit: number): void {
  map.delete(key);
  map.set(key, value);
  for (const oldest of map.keys()) {
    if (map.size <= limit) break;
    map.delete(oldest);
  }
}

/** State of the agents: which are enabled, which instances have reported, and what each session does. */
export class AgentRuntimeStateStore {
  readonly #file: StateFile<AgentRuntimeState>;
  readonly #clock: Pick<Clock, 'now'>;
  #state = emptyState();
  readonly #statuses: Record<AgentRuntimeId, AgentRuntimeStatus>;

  static atUserData(userDataDirectory: string, given: ConstructorParameters<typeof AgentRuntimeStateStore>[1]) {
    return new AgentRuntimeStateStore(join(userDataDirectory, 'agent-runtime/state-v1.json'), given);
  }

  constructor(
    path: string,
    given: { clock: Pick<Clock, 'now'>; report: (trouble: StateFileTrouble, error: unknown) => void; disk?: Disk },
  ) {
    this.#clock = given.clock;
    const parse = (text: string) => migrateAgentRuntimeState(JSON.parse(text));
    this.#file = new StateFile({ ...given, path, parse, format: formatState, folder: 'close' });
    const statuses = agentRuntimeIds.map((runtime) => [runtime, defaultStatus(runtime)]);
    this.#statuses = Object.fromEntries(statuses);
  }

  initialize(): void {
    const stored = this.#file.load()?.content;
    if (stored) this.#state = stored;
    for (const runtime of agentRuntimeIds) {
      const lastEventAt = newestFirst(this.#sessionsOf(runtime))[0]?.updatedAt ?? null;
      this.setStatus(runtime, {
        enabled: this.#state.enabled[runtime],
        activity: this.#activityOf(runtime),
        lastEventAt,
      });
    }
    this.#prune();
    try {
      this.save();
    } catch {
      // StateFile has reported it. Events count also while the disk is full.
    }
  }

  overview(): Omit<AgentRuntimeOverview, 'discovery' | 'selfTests'> {
    const enabled = agentRuntimeIds.map((runtime) => this.#statuses[runtime]).filter(({ enabled }) => enabled);
    return structuredClone({
      globalActivity: highestActivity(enabled.map(({ activity }) => activity)),
      runtimes: this.#statuses,
      sessions: newestFirst(this.#state.sessions.values()),
      instances: newestFirst(this.#state.instances.values()),
      activitySignal: null,
      previewSignal: null,
      petActionSignal: null,
      dshWebPet: null,
    });
  }

  isEnabled(runtime: AgentRuntimeId): boolean {
    return this.#statuses[runtime].enabled;
  }

  setEnabled(runtime: AgentRuntimeId, enabled: boolean): void {
    this.#state.enabled[runtime] = enabled;
    this.setStatus(runtime, { enabled });
    this.save();
  }

  /** In memory only; `setEnabled` is what survives a restart. */
  setStatus(runtime: AgentRuntimeId, fields: Partial<AgentRuntimeStatus>): void {
    Object.assign(this.#statuses[runtime], fields);
  }

  /** Forgets sessions and instances, but not which events were seen: they must not count twice. */
  resetRuntimeActivity(runtime: AgentRuntimeId): void {
    for (const records of [this.#state.sessions, this.#state.instances]) {
      for (const [key, { source }] of records) if (source.runtime === runtime) records.delete(key);
    }
    this.setStatus(runtime, { activity: 'idle', lastEventAt: null });
    this.save();
  }

  recordInstance(record: AgentRuntimeInstanceRecord): void {
    const { source, connection, updatedAt } = record;
    this.#setInstance(record);
    this.setStatus(source.runtime, { connection, lastEventAt: updatedAt, errorCode: null });
    this.save();
  }

  /** False for a repeated or outdated event. Does not save: the caller does so once for many events. */
  apply(event: AgentRuntimeEvent): boolean {
    const { eventId, semanticKey, source, session, sequence, occurredAt, type, integration } = event;
    const { dedupe, semanticDedupe, lastSequence, sessions } = this.#state;
    if (dedupe.has(eventId) || semanticDedupe.has(semanticKey)) return false;
    const key = sessionKey(event);
    if (sequence <= (lastSequence.get(key) ?? -1)) return false;
    this.#prune();
    setLast(dedupe, eventId, occurredAt, limits.repeats);
    setLast(semanticDedupe, semanticKey, occurredAt, limits.repeats);
    setLast(lastSequence, key, sequence, limits.sequences);

    const { runtime } = source;
    const connection = type === 'runtime.disconnected' ? 'disconnected' : 'connected';
    const activity = activityForEvent(type);
    this.#setInstance({ source, connection, integration, updatedAt: occurredAt });
    if (activity) {
      sessions.set(key, { source, session, activity, updatedAt: occurredAt });
      for (const old of newestFirst(sessions.values()).slice(limits.sessions)) this.#forget(sessions, sessionKey(old));
      this.setStatus(runtime, { activity: this.#activityOf(runtime) });
    }
    this.setStatus(runtime, { connection, lastEventAt: occurredAt, errorCode: null });
    return true;
  }

  save(): void {
    this.#file.save(this.#state);
  }

  #setInstance(record: AgentRuntimeInstanceRecord): void {
    const { instances } = this.#state;
    instances.set(instanceKey(record), structuredClone(record));
    for (const old of newestFirst(instances.values()).slice(limits.instances))
      this.#forget(instances, instanceKey(old));
  }

  /** Also drops the sequence numbers of sessions that go with it. */
  #forget(records: Map<string, unknown>, key: string): void {
    const { lastSequence, sessions } = this.#state;
    records.delete(key);
    for (const session of lastSequence.keys()) {
      if ((session === key || session.startsWith(`${key}:`)) && !sessions.has(session)) lastSequence.delete(session);
    }
  }

  #sessionsOf(runtime: AgentRuntimeId) {
    return [...this.#state.sessions.values()].filter(({ source }) => source.runtime === runtime);
  }

  #activityOf(runtime: AgentRuntimeId) {
    return highestActivity(this.#sessionsOf(runtime).map(({ activity }) => activity));
  }

  #prune(): void {
    const oldest = this.#clock.now() - dedupeRetentionMs;
    for (const map of [this.#state.dedupe, this.#state.semanticDedupe]) {
      for (const [key, time] of map) if (!(Date.parse(time) >= oldest)) map.delete(key);
    }
  }
}
