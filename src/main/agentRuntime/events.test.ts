/*
 * Checks which records the event schema accepts and how it lifts those of versions 1 and 2 into
 * version 3. The variants are spread from two valid records, so each shows the effect of a small
 * change.
 */
import { expect, test } from 'vitest';
import { AgentRuntimeEventSchema } from './events.ts';
import { sampleEvent } from './sampleEvent.fixture.ts';

const isEvent = (record: unknown) => AgentRuntimeEventSchema.safeParse(record).success;
const event = sampleEvent(1);
/**
 * Takes the key out altogether, since the strict schema of version 2 rejects it with any value.
 */
const { integration: _, ...withoutIntegration } = event;
const first = {
  schemaVersion: 1,
  eventId: 'a:b',
  runtime: 'codex',
  sessionId: 'abc',
  sequence: 0,
  occurredAt: '2026-05-01T10:00:00Z',
  type: 'turn.ready',
};

test('an event is what it has to be, in every field', () => {
  const { source } = event;
  const good = [
    event,
    { ...event, occurredAt: '2026-05-01T10:00:00.5Z' },
    { ...withoutIntegration, schemaVersion: 2 },
    first,
  ];
  // Comparing whole lists shows the position of a record that fails.
  expect(good.map(isEvent)).toEqual(good.map(() => true));
  // Covers extra keys, sources that contradict themselves, malformed ids and times, and keys that
  // do not fit the stated version.
  const bad = [
    { ...event, prompt: 'secret' },
    { ...event, source: { ...source, provider: 'deepseek' } },
    { ...event, source: { ...source, surface: 'dsh_web' } },
    { ...event, source: { ...source, instanceId: source.instanceId.slice(1) } },
    { ...event, eventId: '../x' },
    { ...event, occurredAt: '2026-05-01T10:00Z' },
    { ...event, occurredAt: '2026-05-01T10:00:00+02:00' },
    { ...event, sequence: 1.5 },
    { ...event, schemaVersion: 2 },
    withoutIntegration,
    { ...first, schemaVersion: 4 },
    undefined,
  ];
  expect(bad.map(isEvent)).toEqual(bad.map(() => false));
});

test('older events come in the form of today', () => {
  expect(AgentRuntimeEventSchema.parse({ ...withoutIntegration, schemaVersion: 2 })).toEqual({
    ...event,
    integration: null,
  });
  // 'abc' is no opaque id, so a hash of 32 hex digits replaces it.
  const lifted = AgentRuntimeEventSchema.parse(first);
  expect(lifted).toMatchObject({
    schemaVersion: 3,
    source: { surface: 'codex_unknown', surfaceConfidence: 'unknown' },
    session: { sessionId: expect.stringMatching(/^[0-9a-f]{32}$/), turnId: null },
    integration: null,
  });
  // Already has the form of an opaque id, so it must come through unchanged.
  const whole = 'b'.repeat(32);
  expect(AgentRuntimeEventSchema.parse({ ...first, sessionId: whole }).session.sessionId).toBe(whole);
});
