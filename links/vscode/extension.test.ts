/*
 * Runs the extension as it is packaged, but against an imitation of VS Code. `Host` takes the
 * program out of the package and answers its `require('vscode')` with emitters, so that a test can
 * play tasks and debug sessions by emitting events. The extension writes its own events into a
 * temporary outbox, which is read after `deactivate` has finished.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { packages } from '../../scripts/links.ts';
import {
  type ApplicationRuntimeEvent,
  ApplicationRuntimeEventSchema,
} from '../../src/main/applicationRuntime/events.ts';
import { temporaryFolder } from '../../src/main/base/temporaryFolder.fixture.ts';
import { Emitter } from '../../src/shared/emitter.ts';

/** Plays the part of VS Code that the extension uses. */
class Host {
  readonly happens = new Emitter<Record<'start' | 'endProcess' | 'end' | 'startDebug' | 'endDebug', [object]>>();
  readonly module = {
    version: '1.104.2',
    tasks: {
      onDidStartTask: this.#on('start'),
      onDidEndTaskProcess: this.#on('endProcess'),
      onDidEndTask: this.#on('end'),
    },
    debug: { onDidStartDebugSession: this.#on('startDebug'), onDidTerminateDebugSession: this.#on('endDebug') },
  };
  /**
   * Backs `globalState`. It is empty at first, so the extension makes an installation id and
   * stores it here, where the test finds it.
   */
  readonly state = new Map<string, string>();
  readonly context = {
    extension: { packageJSON: { version: '0.1.0' } },
    globalState: {
      get: (key: string) => this.state.get(key),
      update: async (key: string, value: string) => void this.state.set(key, value),
    },
    subscriptions: [],
  };

  /**
   * Makes a function that subscribes like those of VS Code. It reaches `happens` only when a
   * listener is added.
   */
  #on(name: 'start' | 'endProcess' | 'end' | 'startDebug' | 'endDebug') {
    return (listener: (event: object) => void) => this.happens.on(name, listener);
  }

  /** Loads the program from the package. */
  async load(): Promise<{ activate(context: object): void; deactivate(): Promise<void> }> {
    const link = packages.find(({ archive }) => archive.endsWith('.vsix'))!;
    const program = (await link.files(link)).get('extension/extension.js')!;
    const module = { exports: {} as Awaited<ReturnType<Host['load']>> };
    const nodeRequire = createRequire(import.meta.url);
    // The module `vscode` exists only inside VS Code, so Node could not resolve it.
    const load = (name: string) => (name === 'vscode' ? this.module : nodeRequire(name));
    new Function('module', 'require', Buffer.from(program).toString())(module, load);
    return module.exports;
  }
}

test('it tells how tasks end, and of a debug session only that it has ended', async () => {
  const outbox = temporaryFolder();
  // Set before the extension is activated, so that its events land in the folder that the test
  // reads.
  vi.stubEnv('VANTREL_APPLICATION_RUNTIME_OUTBOX', outbox);
  onTestFinished(() => void vi.unstubAllEnvs());
  const host = new Host();
  const extension = await host.load();
  extension.activate(host.context);
  // Both sides of each border: 0 succeeds, 1 and 127 fail, 130 is cancelled as a signal, 160 lies
  // above the signals and fails, and undefined means that the user stopped it.
  for (const exitCode of [0, 1, 127, 130, 160, undefined]) {
    // One object for all three events, because the extension finds a running task by identity and
    // not by content.
    const execution = { task: { name: 'secret' } };
    host.happens.emit('start', { execution });
    host.happens.emit('endProcess', { execution, exitCode });
    // The end of the process has already removed the task, so this must not report a second end.
    host.happens.emit('end', { execution });
  }
  // No process ends here, so `end` itself reports the task, as `task.ended`. That is the seventh
  // entry of `ends`.
  const withoutProcess = { execution: {} };
  host.happens.emit('start', withoutProcess);
  host.happens.emit('end', withoutProcess);
  const session = { id: 'one', name: 'secret' };
  host.happens.emit('startDebug', session);
  // A session with a parent is not begun, and so its end finds nothing to report either.
  host.happens.emit('startDebug', { id: 'two', parentSession: session });
  host.happens.emit('endDebug', { id: 'two', parentSession: session });
  host.happens.emit('endDebug', session);
  // The last event is written during this call, so the folder may be read only afterwards.
  await extension.deactivate();

  const texts = readdirSync(outbox).map((name) => readFileSync(join(outbox, name), 'utf8'));
  // The names given to the tasks and to the session must not reach the outbox.
  expect(texts.join()).not.toContain('secret');
  const events = texts
    .map((text): ApplicationRuntimeEvent => ApplicationRuntimeEventSchema.parse(JSON.parse(text)))
    .sort((one, next) => one.sequence - next.sequence);
  const ends = ['succeeded', 'failed', 'failed', 'cancelled', 'failed', 'cancelled', 'ended'];
  // Each of the seven tasks gives a start directly followed by its end, since they ran one after
  // another.
  expect(events.map(({ type }) => type)).toEqual([
    'runtime.connected',
    ...ends.flatMap((end) => ['task.started', `task.${end}`]),
    ...['debug.started', 'debug.ended', 'runtime.disconnected'],
  ]);
  // The start and end of the first task carry the same session, by which a reader can pair them.
  expect(events[1]?.session).toEqual(events[2]?.session);
  expect(events[0]?.source).toMatchObject({
    application: 'vscode',
    hostVersion: '1.104.2',
    installationId: host.state.get('installationId'),
  });
});
