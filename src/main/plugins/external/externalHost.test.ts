/*
 * Runs small plugins in real processes through the plugin host and watches them from outside. A
 * host comes from hostOf with two records beside it: told lists the capability calls that reached
 * the application, as method and arguments, and failures lists what the host reported. The plugins
 * are given as source text, so what they see can only come back through those calls. The last
 * tests leave the host out and work with the process spawner, counting processes through /proc,
 * which ties them to Linux.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { pluginProgram } from '../../../../scripts/pluginProgram.ts';
import { serviceProcesses } from '../../../shell/serviceProcesses.ts';
import { generateReviewedEntryModule } from '../base/reviewedEntry.ts';
import { examplePackage, exampleUi, pluginId } from './examplePackage.fixture.ts';
import { ExternalPluginProcessSpawner } from './processSpawner.ts';
import { runPlugins, surroundings } from './runningPlugin.fixture.ts';

const { folder, hostEntryPath, hostOf } = runPlugins(pluginProgram);

test.each(surroundings)(
  'within %s a packed feature runs from its start to its end, and its process with it',
  async (_, wall) => {
    const { host, told, failures } = hostOf(generateReviewedEntryModule(pluginId), { wall });
    const active = await host.start();
    expect(active).toMatchObject({
      state: 'active',
      errorCode: null,
      hooks: expect.arrayContaining(['register', 'dispose']),
    });
    // At the end of a session these signals reach every process, but only the application ends its plugins.
    for (const signal of ['SIGHUP', 'SIGINT', 'SIGTERM']) process.kill(active.pid!, signal);
    // An answer to pause shows that the process outlived the three signals. Had it ended, the host
    // would be in state failed and would refuse the call.
    expect(await host.pause()).toMatchObject({ state: 'paused' });
    await host.resume();
    expect(await host.stop()).toMatchObject({ state: 'stopped', pid: null, hooks: [] });
    // Signal 0 is not delivered, it only asks whether the process exists. ESRCH means that the
    // system knows no such pid.
    expect(() => process.kill(active.pid!, 0)).toThrow('ESRCH');
    const switched = (operation: string) => ['invokeRestScreen', { target: 'rest-screen.runtime', operation }];
    // Start gives the first activate, pause the first deactivate, resume the second activate, and
    // the dispose that stop() sends gives the last deactivate. The register hook leaves no call of
    // its own here.
    expect(told).toEqual(['activate', 'deactivate', 'activate', 'deactivate'].map(switched));
    expect(failures).toEqual([]);
  },
);

test('a plugin asks the application for everything', async () => {
  // Inside the plugin, tried turns a refusal into its code or name, so a refused call does not end
  // activate and the final invokeConversation can carry all the results home in one payload.
  const { host, told } = hostOf(`
    const tried = async (call) => {
      try { return await call(); } catch (error) { return error.code ?? error.name; }
    };
    export default {
      async activate({ plugin, capabilities: can }) {
        const bytes = await can.readGrantedFile('one');
        await can.writeGrantedFile('two', new Uint8Array([0, 255]));
        const { status, body, finalUrl } = await can.request({ url: 'https://example.com' });
        await can.invokeConversation({
          plugin, bytes: [...bytes], bytesAre: bytes.constructor.name, status, body: [...body], finalUrl,
          denied: await tried(() => can.launchProcess('terminal')),
          notBytes: await tried(() => can.writeGrantedFile('two', 'text')),
          noPayload: await tried(() => can.writeHostConfiguration('pet')),
          odd: await tried(() => can.invokeRestScreen(new Date())),
          answer: await can.invokeRestScreen({ a: [1, null] }),
        });
      },
    };`);
  await host.start();
  // launchProcess is listed although it was denied, because the refusal came from the
  // application's side. The text given as bytes, the missing payload and the Date are absent:
  // those calls were refused before they got this far. invokeConversation is last because its
  // argument awaits the other calls first.
  expect(told.map(([method]) => method)).toEqual([
    'readGrantedFile',
    'writeGrantedFile',
    'request',
    'launchProcess',
    'invokeRestScreen',
    'invokeConversation',
  ]);
  expect(told[1]).toEqual(['writeGrantedFile', 'two', Buffer.of(0, 255)]);
  // The plugin sees a plain Uint8Array, not a Buffer, and the value 255 comes through unchanged,
  // which it would not if the bytes travelled as UTF-8 text.
  expect(told.at(-1)![1]).toEqual({
    plugin: { id: pluginId, version: expect.any(String) },
    bytes: [1, 2, 255],
    bytesAre: 'Uint8Array',
    status: 200,
    body: [7],
    finalUrl: 'https://example.com/',
    denied: 'PERMISSION_DENIED',
    notBytes: 'INVALID_REQUEST',
    noPayload: 'INVALID_JSON',
    odd: 'INVALID_JSON',
    answer: { said: { a: [1, null] } },
  });
});

test('a plugin that does what all programs do finds everything in its place', async () => {
  // Modules run in strict mode, so own.toString = ... and Old.prototype.constructor = Old would
  // throw if the inherited properties were read-only, as they are on frozen built-in prototypes.
  // The interval hands its extra argument 2 to the callback, so beats goes 2, 4 and resolves at
  // the second beat. Should the cleared timeout still run first, beats would jump to 100, never
  // equal 4, and activate would not end.
  const { host, told } = hostOf(
    `import part, { Odd } from './part.mjs';
    import words from './words.json' with { type: 'json' };
    const own = {};
    own.toString = () => 'mine';
    function Old() {}
    Old.prototype = Object.create(Array.prototype);
    Old.prototype.constructor = Old;
    globalThis.added = new Odd('message');
    export default {
      async activate({ capabilities }) {
        const { default: later } = await import('./part.mjs');
        const { host } = new URL('https://example.com/path');
        const bytes = new TextEncoder().encode('text');
        const names = [String(own), new Old().constructor.name, String(added), words.hello, host, bytes.length];
        let beats = 0;
        await new Promise((resolve) => {
          const timer = setInterval((step) => {
            beats += step;
            if (beats === 4) resolve(clearInterval(timer));
          }, 1, 2);
          clearTimeout(setTimeout(() => { beats = 100; }, 1));
        });
        await capabilities.invokeConversation({ names, isSame: part === later, beats });
      },
    };`,
    {
      files: {
        'part.mjs': `export default {};
          export class Odd extends Error { constructor(text) { super(text); this.name = 'Odd'; this.message += '!'; } }`,
        'words.json': '{"hello":"你好"}',
      },
    },
  );
  await host.start();
  // String(added) joins the name and the message to which the constructor added its mark, and the
  // text encodes to 4 bytes. isSame holds because a static and a dynamic import of one file give
  // the same module instance.
  const names = ['mine', 'Old', 'Odd: message!', '你好', 'example.com', 4];
  expect(told).toEqual([['invokeConversation', { names, isSame: true, beats: 4 }]]);
});

/** Processes are slow to answer and to end on a busy machine. */
const busy = { timeout: 10_000 };

const endless = 'for (;;);';
/**
 * Each row holds the words for the title, the expected error code and the source of the main
 * module. The bare loop hangs while the module is still loading, the last one only once activate
 * has been called.
 */
const unfit: [string, string, string][] = [
  ['fails', 'HOOK_FAILED', `export default { activate() { throw new Error('No'); } }`],
  ['answers something', 'HOOK_FAILED', 'export default { activate: () => false }'],
  ['brings more than hooks', 'HOOK_FAILED', 'export default { activate() {}, version: 1 }'],
  ['needs a module of Node', 'HOOK_FAILED', `import 'node:fs'; export default {}`],
  ['never answers', 'PROTOCOL_TIMEOUT', 'export default { activate: () => new Promise(() => {}) }'],
  ['never comes to its first hook', 'PROTOCOL_TIMEOUT', endless],
  ['never comes back from a hook', 'PROTOCOL_TIMEOUT', `export default { activate() { ${endless} } }`],
];

test.each(unfit)('a plugin that %s does not start, and its process is gone', async (_, code, main) => {
  // Only the plugins that must run out of time get the short limit. The others get ten seconds, so
  // that a slow machine does not turn their HOOK_FAILED into a PROTOCOL_TIMEOUT.
  const { host, failures, isGone } = hostOf(main, { timeoutMs: code === 'PROTOCOL_TIMEOUT' ? 1000 : 10_000 });
  await expect(host.start()).rejects.toThrow(expect.objectContaining({ code }));
  // The host forgets the pid as soon as it gives the process up. The process itself may take a
  // moment longer to go, which is why its end is polled for separately.
  expect(host.snapshot()).toMatchObject({ state: 'failed', errorCode: code, pid: null });
  expect(failures).toEqual([expect.objectContaining({ failedFrom: 'starting', errorCode: code })]);
  await expect.poll(isGone, busy).toBe(true);
  // After a failure there is no process left to ask, so stop() only clears the error and makes a
  // new start possible. The list of failures must not grow by it.
  expect(await host.stop()).toMatchObject({ state: 'stopped', errorCode: null });
  expect(failures).toHaveLength(1);
});

test('a running plugin that fails, floods or hangs ends, and says so once', async () => {
  // Both plugins do their damage from a timer, after activate has returned. That lets start()
  // succeed first, so the failure is reported from active and not from starting.
  const running: [string, string][] = [
    ['PROCESS_EXITED', `setTimeout(() => { throw new Error('No'); }, 20);`],
    ['PROTOCOL_INVALID', 'setInterval(() => { for (let i = 0; i < 400; i++) capabilities.showNotification({}); }, 1);'],
  ];
  for (const [errorCode, work] of running) {
    const { host, failures, isGone } = hostOf(`export default { activate({ capabilities }) { ${work} } }`);
    await host.start();
    await expect.poll(() => failures, busy).toMatchObject([{ failedFrom: 'active', errorCode }]);
    await expect.poll(isGone, busy).toBe(true);
    expect(host.snapshot()).toMatchObject({ state: 'failed', errorCode });
  }
  // stop() asks for dispose, gets no answer within 3000 ms and kills the process. As the host was
  // already stopping, this counts as an ordinary end and is not reported.
  const { host, isGone, failures } = hostOf(`export default { dispose() { ${endless} } }`, { timeoutMs: 3000 });
  await host.start();
  expect(await host.stop()).toMatchObject({ state: 'stopped', errorCode: null });
  await expect.poll(isGone, busy).toBe(true);
  expect(failures).toEqual([]);
});

test('what the user may press is declared, and the rest is refused without a word to the plugin', async () => {
  const { host, told } = hostOf(
    'export default { onUiAction: (action, { capabilities }) => capabilities.showNotification(action) }',
    { files: { 'ui.json': exampleUi } },
  );
  await expect(host.pause()).rejects.toThrow('插件宿主状态不允许pause');
  await host.start();
  await host.dispatchUiAction('garden', 'water');
  // The action is checked against ui.json before anything is sent. The refusal therefore leaves
  // the plugin running, and told holds only the call for water.
  await expect(host.dispatchUiAction('garden', 'burn')).rejects.toThrow(
    expect.objectContaining({ code: 'UI_ACTION_NOT_DECLARED' }),
  );
  expect(told).toEqual([['showNotification', { contributionId: 'garden', actionId: 'water' }]]);
  // A deactivated plugin keeps its contributions, but resume is open only to a paused one.
  // Termination empties the contributions as well.
  expect(await host.deactivate()).toMatchObject({ state: 'inactive', uiContributions: [{ id: 'garden' }] });
  await expect(host.resume()).rejects.toThrow('插件宿主状态不允许resume');
  expect(await host.terminateForSafety('CAPABILITY_DENIED')).toMatchObject({ state: 'failed', uiContributions: [] });
});

test('a plugin takes the process that was prepared for it, and those that nobody takes end', async () => {
  const spawner = new ExternalPluginProcessSpawner(serviceProcesses);
  const wanted = [1, 2].map(() => ({ hostEntryPath, ...examplePackage(folder, {}).current }));
  // Both packages are prepared twice, yet one process for each is expected: preparing again must
  // not start a second one.
  for (const each of [...wanted, ...wanted]) spawner.prepare(each);
  const running = () => wanted.map(({ packageDirectory }) => programsIn(packageDirectory).length);
  await expect.poll(running, busy).toEqual([1, 1]);
  const taken = spawner.spawn(wanted[0]!);
  // dismiss() leaves a process alone once it has been taken, so the test has to end it itself,
  // even when an expectation below fails.
  onTestFinished(() => void taken.kill());
  spawner.dismiss();
  await expect.poll(running, busy).toEqual([1, 0]);
  expect(String(taken.pid)).toBe(programsIn(wanted[0]!.packageDirectory)[0]);
});

test.each(surroundings)('within %s no plugin outlives the application, however that ends', async (_, wall) => {
  // SIGKILL cannot be caught, so the application gets no chance to clean up after itself.
  const kill = (application: ChildProcess) => application.kill('SIGKILL');
  // The loop begins 10 ms after activate, which leaves time for the answer that the application
  // waits for.
  const loop = `setTimeout(() => { ${endless} }, 10)`;
  const ends: [string, string, (application: ChildProcess) => void][] = [
    ['a timer', 'setInterval(() => {}, 1000)', kill],
    ['a loop', loop, (application) => application.stdin!.end()],
    // A process in a loop does not notice that the application is gone. Only the system's wall ends it.
    ...(wall ? [['a loop that nobody ends', loop, kill] satisfies (typeof ends)[number]] : []),
  ];
  for (const [name, work, end] of ends) {
    const { packageDirectory } = examplePackage(folder, { main: `export default { activate() { ${work} } }` }).current;
    const plugin = { id: pluginId, version: '0.5.0', packageDirectory, mainEntry: 'payload/main.mjs' };
    // Gives the absolute path as a quoted string literal, ready to stand in an import of the
    // script below.
    const ours = (path: string) => JSON.stringify(join(import.meta.dirname, path));
    // A minimal application: it starts the plugin, sends initialize and activate, and prints the
    // answer to h-2 alone. When its input ends, it exits by itself 100 ms later, the orderly way
    // out used for the loop.
    const script = `
      import { bubblewrap } from ${ours('../../../shell/linux/bubblewrap.ts')};
      import { serviceProcessesBehind } from ${ours('../../../shell/serviceProcesses.ts')};
      import { ExternalPluginProcessSpawner } from ${ours('processSpawner.ts')};
      const processes = serviceProcessesBehind(() => ${wall ? 'bubblewrap' : 'undefined'});
      const child = new ExternalPluginProcessSpawner(processes).spawn(${JSON.stringify({ hostEntryPath, packageDirectory, pluginId })});
      const ask = (request) => child.postMessage({ schemaVersion: 1, ...request });
      child.on('message', ({ ok, requestId }) => requestId === 'h-2' && console.log(ok));
      ask({ requestId: 'h-1', type: 'initialize', plugin: ${JSON.stringify(plugin)} });
      ask({ requestId: 'h-2', type: 'invoke', operation: 'activate' });
      process.stdin.resume().on('end', () => setTimeout(() => process.exit(), 100));`;
    const application = spawn(process.execPath, ['--input-type=module', '-e', script], {
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    // The first output comes only after activate was answered, so the plugin is known to be
    // running before the application is ended.
    const [said] = await once(application.stdout, 'data');
    expect(String(said)).toBe('true\n');
    // Without this check the poll below would also pass if the process had never been found in
    // this folder.
    expect(programsIn(packageDirectory)).not.toEqual([]);
    end(application);
    await expect.poll(() => programsIn(packageDirectory), { ...busy, message: name }).toEqual([]);
  }
});

/** The ids of all processes whose working directory is this folder. */
const programsIn = (folder: string): string[] =>
  readdirSync('/proc').filter((entry) => {
    // /proc also holds entries that are not processes and have no cwd, a process can end between
    // the listing and the reading, and those of other users may be unreadable. All of these count
    // as not found.
    try {
      return readlinkSync(`/proc/${entry}/cwd`) === folder;
    } catch {
      return false;
    }
  });
