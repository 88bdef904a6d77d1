/*
 * Checks the event schema and the activity of event types on plain objects, without files or a
 * writer. Cases for the schema start from one valid event and replace a few fields, so the
 * replaced fields alone decide the result.
 */
import { expect, test } from 'vitest';
import { ApplicationRuntimeEventSchema } from './events.ts';
import { applicationEventActivity } from './eventTypes.ts';

const id = '0123456789abcdef'.repeat(2);
const event = {
  schemaVersion: 1,
  eventId: id,
  semanticKey: id,
  source: { application: 'wps', extensionVersion: '0.1.0', hostVersion: '12.1', installationId: id, instanceId: id },
  session: { sessionId: id },
  sequence: 1,
  occurredAt: '2026-03-01T08:00:00.123Z',
  type: 'task.started',
  outcome: null,
};
/**
 * The merge is shallow: a case that changes `source` must give all of it, and `outcome: undefined`
 * replaces the null.
 */
const passes = (part: object) => ApplicationRuntimeEventSchema.safeParse({ ...event, ...part }).success;

test('an event is taken whole or not at all', () => {
  // The empty case proves that the base event itself is valid. 2028 is a leap year, so its 29
  // February exists.
  for (const part of [
    {},
    { type: 'document.save.failed', outcome: 'failed' },
    { type: 'download.cancelled', outcome: 'cancelled' },
    { type: 'task.ended', outcome: 'unknown' },
    { occurredAt: '2028-02-29T08:00Z' },
    { occurredAt: '2026-03-01T08:00:00.123456789Z' },
  ]) {
    // The case stands on both sides so that a failure shows which one it was.
    expect([part, passes(part)]).toEqual([part, true]);
  }
  // `task.ended` keeps the null of the base event but needs `unknown`, and `render.failed` is not
  // in the list of types. 2 ** 53 is one above the largest safe integer.
  for (const part of [
    { type: 'task.ended' },
    { type: 'prompt.ready', outcome: 'unknown' },
    { type: 'render.failed', outcome: 'failed' },
    { occurredAt: '2026-03-01T08:00:00+01:00' },
    { occurredAt: '2026-02-30T08:00Z' },
    { sequence: 0 },
    { sequence: 1.5 },
    { sequence: 2 ** 53 },
    { eventId: id.toUpperCase() },
    { source: { ...event.source, project: 'secret' } },
    { outcome: undefined },
  ]) {
    expect([part, passes(part)]).toEqual([part, false]);
  }
});

test('the pet takes part in what begins, succeeds and fails', () => {
  const types = [
    'render.started',
    'window.activated',
    'note.modified',
    'document.save.succeeded',
    'load.failed',
  ] as const;
  expect(types.map(applicationEventActivity)).toEqual(['running', 'running', 'ready', 'ready', 'blocked']);
  expect((['task.ended', 'save.failed', 'prompt.ready'] as const).map(applicationEventActivity)).toEqual([
    'idle',
    'blocked',
    'idle',
  ]);
});
