import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { AgentRuntimeEventSchema } from './events.ts';
import { sampleEvent } from './sampleEvent.fixture.ts';
import { AgentRuntimeStateStore } from './state.ts';

let folder: string;
let clock: ManualClock;
beforeEach(() => {
  folder = temporaryFolder();
  clock = new ManualClock(1_000_000);
});

const path = () => join(folder, 'agent-runtime/state-v1.json');
const stored = () => JSON.parse(readFileSync(path(), 'utf8'));
function open(content?: unknown): AgentRuntimeStateStore {
  if (content !== undefined) {
    mkdirSync(join(folder, 'agent-runtime'), { recursive: true });
    writeFileSync(path(), typeof content === 'string' ? content : JSON.stringify(content));
  }
  const store = AgentRuntimeStateStore.atUserData(folder, { clock, report: () => {} });
  store.initialize();
  return store;
}
const apply = (store: AgentRuntimeStateStore, ...given: Parameters<typeof sampleEvent>) =>
  store.apply(AgentRuntimeEventSchema.parse(sampleEvent(...given)));

test('each happening counts once and in its order, also after a reset and a new start', () => {
  const store = open();
  store.setEnabled('codex', true);
  expect([apply(store, 0), apply(store, 0), apply(store, 5), apply(store, 4)]).toEqual([true, false, true, false]);
  const repeated = { eventId: 'other', semanticKey: sampleEvent(5).semanticKey };
  expect(apply(store, 6, repeated)).toBe(false);
  store.resetRuntimeActivity('codex');
  expect(store.overview()).toMatchObject({ globalActivity: 'idle', sessions: [], instances: [] });
  store.save();
  const again = open();
  expect([apply(again, 5), apply(again, 4), apply(again, 7)]).toEqual([false, false, true]);
  expect(again.overview().runtimes.codex).toMatchObject({
    enabled: true,
    connection: 'connected',
    activity: 'running',
  });
  expect(statSync(path()).mode & 0o777).toBe(0o600);
});

test('the most urgent session speaks for its runtime, and only runtimes that are on for all', () => {
  const store = open();
  apply(store, 1, { session: 'a', type: 'approval.requested' });
  apply(store, 2, { session: 'b', type: 'turn.ready' });
  apply(store, 3, { session: 'a', type: 'runtime.disconnected' });
  expect(store.overview()).toMatchObject({ globalActivity: 'idle' });
  expect(store.overview().runtimes.codex).toMatchObject({ activity: 'needs_input', connection: 'disconnected' });
  store.setEnabled('codex', true);
  expect(store.overview().globalActivity).toBe('needs_input');
});

test('the newest sessions and instances stay, and nothing grows without end', () => {
  const store = open();
  for (let sequence = 1; sequence <= 300; sequence++) {
    const { source } = sampleEvent(sequence);
    const instanceId = sequence.toString(16).padStart(32, '0');
    apply(store, sequence, { session: `s${sequence}`, source: { ...source, instanceId } });
  }
  store.save();
  const { sessions, instances } = store.overview();
  expect([sessions.length, instances.length]).toEqual([200, 50]);
  expect(sessions.at(-1)?.updatedAt).toBe(new Date(101_000).toISOString());
  expect(Object.keys(stored().lastSequence)).toHaveLength(200);
  clock.advance(8 * 24 * 60 * 60 * 1000);
  open();
  expect([stored().dedupe, stored().semanticDedupe]).toEqual([{}, {}]);
});

const enabled = { codex: true, dsh: false, odd: true };
const { source, session } = sampleEvent(1);
const record = { source, session, activity: 'ready', updatedAt: '2026-05-01T10:00:00Z' };
test.each([
  ['rubbish', '{"half', { codex: false, sessions: 0, instances: 0 }],
  [
    'a later version',
    { schemaVersion: 7, enabled, sessions: {}, dedupe: {} },
    { codex: false, sessions: 0, instances: 0 },
  ],
  [
    'no flags',
    { schemaVersion: 2, enabled: {}, sessions: {}, dedupe: {} },
    { codex: false, sessions: 0, instances: 0 },
  ],
  [
    'hardly anything',
    { schemaVersion: 4, enabled, sessions: {}, dedupe: {} },
    { codex: true, sessions: 0, instances: 0 },
  ],
  [
    'odd entries',
    {
      schemaVersion: 3,
      enabled,
      sessions: { a: record, b: 5, c: {} },
      dedupe: { x: 5 },
      instances: { a: null },
      lastSequence: [],
    },
    { codex: true, sessions: 1, instances: 0 },
  ],
  [
    'version 2',
    { schemaVersion: 2, enabled, sessions: { a: record }, dedupe: {} },
    { codex: true, sessions: 1, instances: 1 },
  ],
  [
    'version 1',
    {
      schemaVersion: 1,
      enabled,
      sessions: { a: { runtime: 'codex', activity: 'ready', updatedAt: record.updatedAt }, b: { runtime: 'x' } },
      dedupe: {},
    },
    { codex: true, sessions: 1, instances: 1 },
  ],
])('a file with %s never stops the agents', (_name, content, wanted) => {
  const store = open(content);
  const { runtimes, sessions, instances } = store.overview();
  expect({ codex: runtimes.codex.enabled, sessions: sessions.length, instances: instances.length }).toEqual(wanted);
  expect(runtimes.codex.activity).toBe(wanted.sessions ? 'ready' : 'idle');
  expect([apply(store, 1), stored().schemaVersion]).toEqual([true, 4]);
});
