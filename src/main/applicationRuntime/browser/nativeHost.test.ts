/*
 * Exercises the native host in two ways: most tests call it directly with hand-made chunks of
 * input, and the last also starts the whole program as a child process. Messages are wrapped in
 * frames with a length prefix, fed in, and judged by the event files that then lie in the outbox.
 * Those files pile up over several runs within a test, so a test either deletes the outbox between
 * runs or counts on the sum.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { ApplicationRuntimeEventSchema } from '../events.ts';
import { type ApplicationEventType, outcomeOf } from '../eventTypes.ts';
import { browserIntegrationFolder, pinnedBrowserExtensionOrigin } from './identity.ts';
import { runBrowserNativeHost } from './nativeHost.ts';

let home: string;
let integrationDirectory: string;
let outboxDirectory: string;
// The outbox is only a path at this point. Unless a test makes the folder, the host has to create
// it.
beforeEach(() => {
  home = temporaryFolder();
  integrationDirectory = join(home, 'integration');
  outboxDirectory = join(home, 'outbox');
  mkdirSync(integrationDirectory);
  writeFileSync(join(integrationDirectory, 'installation-id'), `${'1'.repeat(32)}\n`);
});

/**
 * `changes` comes last, so it can replace a field or add one that the schema does not know. The
 * semantic key follows from the sequence: 3 becomes 31 zeros and a 3.
 */
const message = (sequence: number, type: ApplicationEventType, changes: object = {}) => ({
  schemaVersion: 1,
  extensionVersion: '0.1.0',
  instanceId: 'a'.repeat(32),
  sessionId: 'b'.repeat(32),
  sequence,
  occurredAt: '2026-03-01T08:00:00.000Z',
  type,
  outcome: outcomeOf(type),
  semanticKey: String(sequence).padStart(32, '0'),
  ...changes,
});

/** The content is filled up with blanks to `length`. */
function frame(content: unknown, length?: number): Buffer {
  // `padEnd` counts characters and the prefix counts bytes. Both agree because the messages are
  // pure ASCII, so a length of 16,384 gives exactly that many bytes after the four of the prefix.
  const text = Buffer.from(JSON.stringify(content).padEnd(length ?? 0));
  const prefix = Buffer.alloc(4);
  prefix.writeUInt32LE(text.length);
  return Buffer.concat([prefix, text]);
}

const argv = ['node', 'pet', pinnedBrowserExtensionOrigin];
async function* inPieces(...pieces: Uint8Array[]) {
  yield* pieces;
}
const run = (...pieces: Uint8Array[]) =>
  runBrowserNativeHost({ argv, integrationDirectory, outboxDirectory, now: () => 0, input: inPieces(...pieces) });

/**
 * Parsing throws for a file that breaks the event schema, so each use checks the format too. The
 * sort is needed because the order of file names says nothing about the sequence.
 */
const written = () =>
  readdirSync(outboxDirectory)
    .filter((name) => /^event-[0-9a-f]{32}\.json$/.test(name))
    .map((name) => ApplicationRuntimeEventSchema.parse(JSON.parse(readFileSync(join(outboxDirectory, name), 'utf8'))))
    .sort((a, b) => a.sequence - b.sequence)
    .map(({ sequence, type }) => `${sequence} ${type}`);

const connected = frame(message(3, 'runtime.connected'));

// The sequence may start at 3 and skip 5, as long as it rises. The closing event takes the last
// number plus one, here 8. The padded message has the largest size that is accepted; the test of
// refusals below sends one byte more.
test('whatever pieces the frames come in, each message becomes an event, and the end one more', async () => {
  const talk = Buffer.concat([
    connected,
    frame(message(4, 'download.started'), 16_384),
    frame(message(6, 'download.failed')),
    frame(message(7, 'runtime.heartbeat')),
  ]);
  const events = ['3 runtime.connected', '4 download.started', '6 download.failed', '7 runtime.heartbeat'];
  const bytes = Array.from(talk, (_, index) => talk.subarray(index, index + 1));
  // All at once, byte by byte, and in three pieces: the cut at 2 splits the first prefix, and the
  // one at 400 falls inside the padded second frame.
  for (const pieces of [[talk], bytes, [talk.subarray(0, 2), talk.subarray(2, 400), talk.subarray(400)]]) {
    await run(...pieces);
    expect(written()).toEqual([...events, '8 runtime.disconnected']);
    rmSync(outboxDirectory, { recursive: true });
  }
});

test('a connection that breaks off at any byte leaves what was whole, and no end', async () => {
  const next = frame(message(4, 'site.started'));
  // Every beginning of the piece that is neither empty nor whole: five bytes give the first 1, 2,
  // 3 and 4.
  const cuts = (piece: Buffer) => Array.from(piece.subarray(1), (_, index) => piece.subarray(0, index + 1));
  for (const piece of cuts(connected)) await expect(run(piece)).rejects.toThrow('BROWSER_NATIVE_TRUNCATED_FRAME');
  expect(written()).toEqual([]);
  // A single byte, the four bytes of the prefix without content, and everything but the last byte.
  for (const piece of [cuts(next)[0]!, cuts(next)[3]!, cuts(next).at(-1)!]) {
    await expect(run(connected, piece)).rejects.toThrow('BROWSER_NATIVE_TRUNCATED_FRAME');
  }
  // Three runs into the same outbox leave three files, though their events are the same.
  expect(written()).toEqual(Array(3).fill('3 runtime.connected'));
});

test('what is out of order, malformed or endless ends the host, and what came before stays', async () => {
  const prefix = (length: number) => Buffer.from(new Uint32Array([length]).buffer);
  // Each piece follows `connected`, which has sequence 3, so a second 3 is a repetition. The last
  // piece is a complete frame of four bytes whose JSON breaks off.
  const refused: [Buffer, string | RegExp][] = [
    [prefix(0), 'BROWSER_NATIVE_FRAME_REJECTED'],
    [prefix(16_385), 'BROWSER_NATIVE_FRAME_REJECTED'],
    [prefix(0xffffffff), 'BROWSER_NATIVE_FRAME_REJECTED'],
    [frame(message(3, 'site.started')), 'BROWSER_NATIVE_SEQUENCE_REJECTED'],
    [frame(message(4, 'site.started', { instanceId: 'c'.repeat(32) })), 'BROWSER_NATIVE_SEQUENCE_REJECTED'],
    [frame(message(4, 'download.failed', { outcome: null })), 'download.failed outcome must be failed'],
    [frame(message(4, 'site.started', { outcome: 'failed' })), 'site.started outcome must be null'],
    [frame(message(4, 'command.started')), /type/],
    [frame(message(4, 'site.started', { url: 'https://example.com' })), /url/],
    [frame(message(4, 'site.started', { extensionVersion: '0.1.1' })), /extensionVersion/],
    [Buffer.concat([prefix(4), Buffer.from('{"a"')]), /JSON/],
  ];
  for (const [piece, failure] of refused) {
    // The valid frame behind the refused piece shows that the host does not carry on: neither its
    // event nor a closing one may appear.
    await expect(run(connected, piece, frame(message(9, 'site.ended')))).rejects.toThrow(failure);
    expect(written()).toEqual(['3 runtime.connected']);
    rmSync(outboxDirectory, { recursive: true });
  }
  // The number is fine here, but a conversation has to open with 'runtime.connected'.
  await expect(run(frame(message(1, 'runtime.heartbeat')))).rejects.toThrow('BROWSER_NATIVE_ORDER_REJECTED');
  expect(written()).toEqual([]);
});

test('a full outbox, a vanished one and a link in its place take nothing', async () => {
  mkdirSync(outboxDirectory);
  // With 199 files there, the connection becomes the 200th. The closing event would be the 201st
  // and is refused. Files with other name prefixes count towards the limit as well.
  for (let count = 0; count < 199; count++) {
    writeFileSync(join(outboxDirectory, `heartbeat-${String(count).padStart(32, '0')}.json`), '');
  }
  await expect(run(connected)).rejects.toThrow('BROWSER_NATIVE_OUTBOX_FULL');
  expect(written()).toEqual(['3 runtime.connected']);

  // The code behind the first `yield` runs only when the host asks for more input, so the folder
  // vanishes between two messages.
  async function* outboxVanishes() {
    yield connected;
    rmSync(outboxDirectory, { recursive: true });
    yield frame(message(4, 'site.started'));
  }
  rmSync(outboxDirectory, { recursive: true });
  const input = outboxVanishes();
  await expect(runBrowserNativeHost({ argv, integrationDirectory, outboxDirectory, input })).rejects.toThrow('ENOENT');
  // The host must not create the outbox anew in the middle of a conversation.
  expect(readdirSync(home)).toEqual(['integration']);

  const elsewhere = join(home, 'elsewhere');
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, outboxDirectory);
  await expect(run(connected)).rejects.toThrow('BROWSER_NATIVE_DIRECTORY_REJECTED');
  expect(readdirSync(elsewhere)).toEqual([]);
});

test('a browser gets an exit code and no word, and an extension that is not ours gets nothing', async () => {
  // Waits for 'close' and not for 'exit', since only then has all output arrived.
  const launch = async (...pieces: Buffer[]) => {
    const environment = {
      VANTREL_BROWSER_NATIVE_INTEGRATION_DIR: integrationDirectory,
      VANTREL_BROWSER_NATIVE_OUTBOX_DIR: outboxDirectory,
    };
    const host = spawn(process.execPath, [join(import.meta.dirname, '../../index.ts'), pinnedBrowserExtensionOrigin], {
      env: { ...process.env, ...environment },
    });
    let output = '';
    host.stdout.on('data', (text) => (output += text));
    // The host may quit before it has read everything. Without a listener, the resulting write
    // error would bring down the test.
    host.stdin.on('error', () => {}).end(Buffer.concat(pieces));
    const code = await new Promise((resolve) => host.on('close', resolve));
    return { code, output };
  };
  expect(await launch()).toEqual({ code: 0, output: '' });
  expect(await launch(connected)).toEqual({ code: 0, output: '' });
  // These two come from the second launch. The first one ended before any connection, so it has no
  // end to report.
  expect(written()).toEqual(['3 runtime.connected', '4 runtime.disconnected']);
  // The first four letters are read as a length, which is far above the limit.
  expect(await launch(connected, Buffer.from('rubbish'))).toEqual({ code: 1, output: '' });
  mkdirSync(join(home, '.vantrel-pal'));
  // The variables still point to the old place, so the next launch fails for want of the
  // installation id.
  renameSync(integrationDirectory, browserIntegrationFolder(home));
  expect(await launch(connected)).toEqual({ code: 1, output: '' });
  // An installed pet ignores the variables and uses the user's home folder.
  vi.stubEnv('HOME', home);
  // Loads a small module into the child that sets `process.versions.electron`, so the program
  // takes itself for an installed one. `launch` copies `process.env` on each call, which is how
  // both stubs reach the child.
  vi.stubEnv('NODE_OPTIONS', `--import=data:text/javascript,Object.assign(process.versions,{electron:'1'})`);
  expect(await launch(connected)).toEqual({ code: 0, output: '' });
  vi.unstubAllEnvs();

  const strange = pinnedBrowserExtensionOrigin.replace('m', 'n');
  // The right origin given twice is refused just as none at all is.
  for (const argv of [[], [strange], [pinnedBrowserExtensionOrigin, pinnedBrowserExtensionOrigin]]) {
    await expect(runBrowserNativeHost({ argv })).rejects.toThrow('BROWSER_NATIVE_ORIGIN_REJECTED');
  }
});
