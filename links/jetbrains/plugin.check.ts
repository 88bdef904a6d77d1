/*
 * Runs the packaged plugin in a Java process of its own and checks the events that it leaves
 * behind. The classes are compiled once. After that, each call of `play` hands its steps to
 * `PlayIde` as arguments, the plugin writes JSON files into the outbox below a temporary home, and
 * `events` reads them back in order. Whether a test creates that outbox first decides whether the
 * plugin finds a pet.
 */
import { execFile } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { compileJava } from '../../scripts/links.ts';
import { root } from '../../scripts/setup.mjs';
import { ApplicationRuntimeEventSchema } from '../../src/main/applicationRuntime/events.ts';

const classes = join(root, 'out/links/jetbrains-check');
const plugin = join(root, 'resources/jetbrains-plugin/vantrel-pal-jetbrains-0.1.0.jar');

let home: string;
let outbox: string;
beforeAll(() => {
  // Otherwise classes whose sources are gone would stay on the class path.
  rmSync(classes, { recursive: true, force: true });
  compileJava(join(root, 'links/jetbrains/platform'), classes);
  // Comes second, because it is also given the folder with the compiled platform.
  compileJava(join(root, 'links/jetbrains/check'), classes, classes);
});
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'ide-'));
  // Only the path is set here. A test that wants a pet to be present creates the folder itself.
  outbox = join(home, '.vantrel-pal/application-runtime-outbox');
});
afterEach(() => rmSync(home, { recursive: true }));

/** Plays these steps in an IDE and returns its output, which should be empty. */
async function play(steps: string[], options: string[] = []) {
  // Options have to stand before the class name, since Java passes whatever follows it to the
  // program.
  const classPath = ['-cp', `${plugin}:${classes}`, `-Duser.home=${home}`, ...options, 'PlayIde'];
  // No shell is involved, so a step with spaces such as `exit a Run 0` stays one argument. An exit
  // code other than 0 rejects and fails the test.
  const { stdout, stderr } = await promisify(execFile)('java', [...classPath, ...steps]);
  return stdout + stderr;
}

/**
 * Files are listed by name, so the order of events comes from their sequence numbers. A file that
 * does not fit the schema throws.
 */
const events = () =>
  readdirSync(outbox)
    .map((name) => ApplicationRuntimeEventSchema.parse(JSON.parse(readFileSync(join(outbox, name), 'utf8'))))
    .sort((one, other) => one.sequence - other.sequence);

test('the pet hears of every run, test, debug session and build how it ends, whatever language the IDE speaks', async () => {
  mkdirSync(outbox, { recursive: true });
  const settings = `settings ${join(home, 'settings')}`;
  // With this locale Java may format numbers with Arabic digits, which `JSON.parse` would refuse.
  const arabic = ['-Duser.language=ar', '-Duser.country=EG'];
  const steps = [
    ...['open', 'Run a', 'Debug b', 'exit a Run 0', 'exit b Debug 1'],
    ...['Coverage c', 'stop c', 'exit c Coverage 0'],
    ...['test a', 'test b', 'test c', 'tested c stopped', 'tested b failed', 'tested a fine'],
    ...['build', 'build', 'built failed', 'built stopped', 'build', 'built fine', 'close'],
  ];
  expect(await play([settings, ...steps], arabic)).toBe('');
  const happened = events();
  // Session ids differ from run to run, so each is replaced by its place of first appearance: the
  // IDE itself is 0, run `a` is 1, debugging `b` is 2.
  const sessions = [...new Set(happened.map(({ session }) => session.sessionId))];
  expect(happened.map(({ type, session }) => `${sessions.indexOf(session.sessionId)} ${type}`)).toEqual([
    ...['0 runtime.connected', '1 run.started', '2 debug.started', '1 run.succeeded', '2 debug.failed'],
    ...['3 run.started', '3 run.cancelled'],
    ...['4 test.started', '5 test.started', '6 test.started', '6 test.cancelled', '5 test.failed', '4 test.succeeded'],
    ...['7 build.started', '8 build.started', '8 build.failed', '7 build.cancelled'],
    ...['9 build.started', '9 build.succeeded', '0 runtime.disconnected'],
  ]);
  expect(happened[0]?.source).toMatchObject({ application: 'jetbrains', extensionVersion: '0.1.0' });
  // The mask drops the file type and leaves the permissions: reading and writing for the owner
  // alone.
  for (const name of readdirSync(outbox)) expect(statSync(join(outbox, name)).mode & 0o777).toBe(0o600);

  // The outbox is not emptied, so the sources below come from both runs. The same settings folder
  // keeps the installation, while each process is a new instance.
  await play([settings, 'open', 'close']);
  const sources = events().map(({ source }) => source);
  expect(new Set(sources.map(({ installationId }) => installationId)).size).toBe(1);
  expect(new Set(sources.map(({ instanceId }) => instanceId)).size).toBe(2);
});

test('an IDE that answers nothing is still heard, and one without a pet is left in peace', async () => {
  // The first exit belongs to a run that never started, and no event is expected for it.
  const steps = ['open', 'exit nobody Run 0', 'Run a', 'exit a Run 1', 'close'];
  expect(await play(steps)).toBe('');
  expect(existsSync(join(home, '.vantrel-pal'))).toBe(false);

  mkdirSync(outbox, { recursive: true });
  expect(await play(steps)).toBe('');
  expect(events().map(({ type }) => type)).toEqual([
    ...['runtime.connected', 'run.started', 'run.failed', 'runtime.disconnected'],
  ]);

  // Four events are there already, so this adds files 4 to 199. With 200 files waiting, another
  // run must add none.
  for (let index = events().length; index < 200; index++) {
    writeFileSync(join(outbox, `event-${String(index).padStart(32, '0')}.json`), '');
  }
  expect(await play(steps)).toBe('');
  expect(readdirSync(outbox)).toHaveLength(200);
});

test('an IDE in which nothing happens still gives a sign twice a minute', async () => {
  mkdirSync(outbox, { recursive: true });
  // There is no `close`, hence no `runtime.disconnected` at the end.
  await play(['open', 'wait 31']);
  expect(events().map(({ type }) => type)).toEqual(['runtime.connected', 'runtime.heartbeat']);
});
