/*
 * Bundles the plugin in memory and runs it against a small imitation of Obsidian. `load` evaluates
 * the bundle with its own `require`, which supplies the imitation and a temporary home. The tests
 * then emit events on the host, move a fake clock, and read what has arrived in the outbox. The
 * plugin listens for notes only once `layoutIsReady` is called, so a test has to do that after
 * loading.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { obsidianPlugin } from '../../scripts/build.ts';
import { ApplicationRuntimeEventSchema } from '../../src/main/applicationRuntime/events.ts';
import { temporaryFolder } from '../../src/main/base/temporaryFolder.fixture.ts';
import { Emitter } from '../../src/shared/emitter.ts';

/**
 * The plugin recognizes notes with `instanceof`, so the tests must make their files from the same
 * class that the module below hands out.
 */
class TFile {
  readonly extension: string;
  constructor(extension: string) {
    this.extension = extension;
  }
}

/** Plays the part of Obsidian that the plugin uses. */
class Host {
  /**
   * Serves as vault and workspace at once, which works because their event names differ.
   */
  readonly events = new Emitter<Record<'create' | 'modify' | 'delete' | 'file-open' | 'quit', [unknown]>>();
  /**
   * Does nothing until the plugin passes its callback to `onLayoutReady`, which takes this place.
   */
  layoutIsReady = () => {};
  readonly app = {
    vault: this.events,
    workspace: { on: this.events.on.bind(this.events), onLayoutReady: (run: () => void) => (this.layoutIsReady = run) },
  };
  readonly module = {
    apiVersion: '1.8.10',
    TFile,
    Plugin: class {
      readonly app: unknown;
      readonly manifest: unknown;
      constructor(app: unknown, manifest: unknown) {
        this.app = app;
        this.manifest = manifest;
      }
      registerEvent() {}
    },
  };
}

let home: string;
let outbox: string;
beforeEach(() => {
  home = temporaryFolder();
  outbox = join(home, '.vantrel-pal/application-runtime-outbox');
  mkdirSync(outbox, { recursive: true });
  // `nextTick` and `setImmediate` are left real, so that asynchronous file work can finish while
  // the clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'Date'] });
});
afterEach(() => {
  vi.useRealTimers();
});

async function load(host: Host): Promise<void> {
  const { outputFiles } = await build({ ...obsidianPlugin, write: false });
  const nodeRequire = createRequire(import.meta.url);
  // Looked up before Node's own modules, so that the plugin takes the temporary folder for the
  // home directory.
  const modules: Record<string, unknown> = { obsidian: host.module, os: { homedir: () => home } };
  const module = { exports: {} as { default: new (app: unknown, manifest: unknown) => { onload(): void } } };
  // Gives the bundle the `module` and `require` that a CommonJS file expects.
  new Function('module', 'require', outputFiles![0]!.text)(
    module,
    (name: string) => modules[name] ?? nodeRequire(name),
  );
  new module.exports.default(host.app, { version: '0.1.0' }).onload();
}

test('it tells of notes when they are made, opened and left alone, and of nothing that was there before', async () => {
  const own = join(home, '.vantrel-pal/obsidian-integration-v1');
  mkdirSync(own);
  // The plugin stays silent without this file. It trims the line break and then wants exactly 32
  // hexadecimal digits.
  writeFileSync(join(own, 'installation-id'), `${'5'.repeat(32)}\n`);
  const host = new Host();
  await load(host);
  const [note, other] = [new TFile('md'), new TFile('md')];
  // Nobody listens yet, so this adds no `note.created` to the list below.
  host.events.emit('create', note);
  host.layoutIsReady();
  // A picture and something that is no `TFile`, as a folder would be. Neither counts as a note.
  for (const file of [new TFile('png'), {}]) host.events.emit('create', file);
  host.events.emit('create', note);
  host.events.emit('file-open', null);
  host.events.emit('file-open', note);
  // Ten changes at seconds 0 to 18. Each restarts the ten quiet seconds, so the only report comes
  // at second 28.
  for (let second = 0; second < 20; second += 2) {
    host.events.emit('modify', note);
    vi.advanceTimersByTime(2000);
  }
  host.events.emit('modify', other);
  // Cancels the timer that the change has just started, so `other` is never reported as modified.
  host.events.emit('delete', other);
  // Reaches second 31, past the report at 28 and the first heartbeat.
  vi.advanceTimersByTime(11_000);
  const tasks: Promise<unknown>[] = [];
  host.events.emit('quit', { addPromise: (task: Promise<unknown>) => tasks.push(task) });
  // The plugin adds the promise of its ending, and the last event is certain to be written only
  // when that resolves.
  await Promise.all(tasks);

  const texts = readdirSync(outbox).map((name) => readFileSync(join(outbox, name), 'utf8'));
  const events = texts.map((text) => ApplicationRuntimeEventSchema.parse(JSON.parse(text)));
  expect(events.sort((one, next) => one.sequence - next.sequence).map(({ type }) => type)).toEqual([
    'runtime.connected',
    'note.created',
    'note.opened',
    'note.modified',
    'runtime.heartbeat',
    'runtime.disconnected',
  ]);
  expect(events[0]?.source).toMatchObject({ installationId: '5'.repeat(32), hostVersion: '1.8.10' });
});

test('in a vault that came from another computer it is silent', async () => {
  // The home has no installation id, so `onload` returns before it makes a writer or waits for the
  // layout.
  const host = new Host();
  await load(host);
  host.layoutIsReady();
  vi.advanceTimersByTime(60_000);
  expect(readdirSync(outbox)).toEqual([]);
});
