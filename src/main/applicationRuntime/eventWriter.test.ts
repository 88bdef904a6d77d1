/*
 * Runs the writer against a real temporary folder with a clock moved by hand, then looks at the
 * files that arrive. Each test starts with an empty outbox and a new writer. Because `report`
 * returns before its file is written, the tests await `end` before they look.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { ApplicationRuntimeEventSchema } from './events.ts';
import { applicationEventTypes, applicationOutboxFileName } from './eventTypes.ts';
import { EventWriter, newEventId } from './eventWriter.ts';

let outbox: string;
let clock: ManualClock;
let writer: EventWriter;
beforeEach(() => {
  outbox = temporaryFolder();
  clock = new ManualClock(Date.parse('2026-03-01T08:00:00Z'));
  const installationId = newEventId();
  const source = { application: 'vscode', extensionVersion: '0.1.0', hostVersion: '1.9', installationId } as const;
  writer = new EventWriter({ source, outbox, clock });
});

/**
 * File names are random, so only the sequence number restores the order. Parsing throws for an
 * event that the schema refuses.
 */
const written = () =>
  readdirSync(outbox)
    .map((name) => ApplicationRuntimeEventSchema.parse(JSON.parse(readFileSync(join(outbox, name), 'utf8'))))
    .sort((a, b) => a.sequence - b.sequence);

test('whatever is written passes the check of the reader, in the order in which it happened', async () => {
  writer.start();
  // One minute at an interval of 30 seconds gives the two heartbeats expected below.
  clock.advance(60_000);
  for (const type of applicationEventTypes) writer.report(type, newEventId());
  await writer.end();
  clock.advance(60_000);
  const runtime = ['runtime.connected', 'runtime.heartbeat', 'runtime.heartbeat'];
  expect(written().map(({ type }) => type)).toEqual([...runtime, ...applicationEventTypes, 'runtime.disconnected']);
  for (const name of readdirSync(outbox)) {
    expect(name).toMatch(applicationOutboxFileName);
    expect(statSync(join(outbox, name)).mode & 0o777).toBe(0o600);
  }
});

test('a full outbox takes nothing more, and a missing one is not made', async () => {
  // With 199 files waiting there is room for one: `task.started` becomes the 200th, and
  // `task.ended` and `runtime.disconnected` are dropped. The folder `other` does not match the
  // name pattern, so it takes no place but makes 201 entries.
  for (let count = 0; count < 199; count++) writeFileSync(join(outbox, `event-${newEventId()}.json`), '');
  mkdirSync(join(outbox, 'other'));
  writer.report('task.started');
  writer.report('task.ended');
  await writer.end();
  expect(readdirSync(outbox)).toHaveLength(201);

  // Listing the missing folder now fails, and `end` must still resolve.
  rmSync(outbox, { recursive: true });
  writer.report('task.started');
  await writer.end();
  expect(existsSync(outbox)).toBe(false);
});
