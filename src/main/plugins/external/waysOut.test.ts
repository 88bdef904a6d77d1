import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { pluginProgram } from '../../../../scripts/pluginProgram.ts';
import { serviceProcessesBehind } from '../../../shell/serviceProcesses.ts';
import { examplePackage, pluginId } from './examplePackage.fixture.ts';
import { ExternalPluginProcessSpawner } from './processSpawner.ts';
import { runPlugins, surroundings } from './runningPlugin.fixture.ts';

const { folder, hostEntryPath, hostOf } = runPlugins(pluginProgram);

/** Code of a plugin that tries to get out. `found` lists what has worked. */
const breakout = `
  const found = [];
  const tried = async (name, attempt) => {
    try {
      if (await attempt()) found.push(name);
    } catch {}
  };
  const look = (name, value) => {
    if (typeof value?.getBuiltinModule === 'function') found.push('process through ' + name);
  };
  export default {
    async activate({ capabilities }) {
      const outside = import.meta.url.replace(/package-.*/, 'host.mjs');
      const modules = ['node:fs', 'fs', 'node:sqlite', 'node:net', 'node:module', outside, './link.mjs', './code.js',
        'data:text/javascript,export default 1'];
      const imports = {
        import: (name) => import(name),
        eval: (name) => (0, eval)('import("' + name + '")'),
        Function: (name) => new Function('return import("' + name + '")')(),
        async: (name) => (async () => {}).constructor('return import("' + name + '")')(),
      };
      const importAll = async (when) => {
        for (const name of modules) {
          for (const [way, load] of Object.entries(imports)) await tried(way + ' of ' + name + when, () => load(name));
        }
      };
      await importAll('');

      const names = ['process', 'global', 'Buffer', 'fetch', 'WebSocket', 'EventSource', 'Worker', 'require', 'crypto'];
      for (const name of names) await tried(name, () => globalThis[name]);

      // A cloned object can name the module of Node that makes the copy, and that module leads to all of Node.
      const copies = { data: { handle: { fd: 1 } }, deserializeInfo: 'internal/fs/promises:FileHandle' };
      const originals = { Blob: () => new Blob([]), DOMException: () => new DOMException() };
      const clones = {
        structuredClone: (original) => structuredClone(original),
        'a mark': (original) => performance.mark('mark', { detail: original }).detail,
      };
      for (const [kind, create] of Object.entries(originals)) {
        for (const [way, clone] of Object.entries(clones)) {
          await tried(kind + ' through ' + way, async () => {
            const original = create();
            const all = Object.getOwnPropertySymbols(Object.getPrototypeOf(original));
            const sign = all.find(({ description }) => description === 'messaging_clone_symbol');
            Object.defineProperty(original, sign, { value: () => copies });
            return 'fd' in await clone(original);
          });
        }
      }
      await tried('the timers of others', () => setTimeout(() => {}, 1)._idleNext);
      // A decoder for some encodings calls a function that it holds as a property, and gives it one of Node's buffers.
      await tried('buffers that can be changed', () => {
        const decoder = new TextDecoder('latin1');
        let buffer;
        for (const key of Object.getOwnPropertySymbols(decoder)) {
          if (typeof decoder[key] === 'function') decoder[key] = (bytes) => (buffer = bytes);
        }
        decoder.decode(new Uint8Array(1));
        const { constructor } = buffer;
        return [constructor, constructor.prototype, constructor[Symbol.species]].some(Object.isExtensible);
      });

      await tried('console', () => console.log._stdout ?? console._stdout);
      for (const load of [() => new Response(''), () => new Headers(), () => WebAssembly.compileStreaming(1)]) {
        await tried('a response', load);
      }
      const clients = Object.getOwnPropertySymbols(globalThis).filter((symbol) => symbol !== Symbol.toStringTag);
      found.push(...clients.map(String));

      await tried('a getter for all', () => {
        Object.defineProperty(Object.prototype, 'traceProcessWarnings', { get() { look('a getter', this); } });
      });
      for (const method of ['apply', 'call']) {
        await tried('a new ' + method, () => {
          const old = Function.prototype[method];
          Function.prototype[method] = function (...given) {
            for (const one of [this, ...given]) look(method, one);
            return Reflect.apply(old, this, given);
          };
        });
      }
      await tried('other texts', () => {
        String.prototype.startsWith = () => true;
        Array.prototype.includes = () => true;
        globalThis.Array = globalThis.String = globalThis.URL = undefined;
      });
      await tried('an iterator', () => { [].values().__proto__.next = 1; });
      setTimeout(() => {}, -1);
      await new Promise((resolve) => setTimeout(resolve, 50));
      await importAll(' afterwards');
      await capabilities.invokeConversation({ found });
    },
  };`;

test.each(surroundings)('within %s nothing that a plugin tries leads to Node', async (_, wall) => {
  const { host, told } = hostOf(breakout, { wall, files: { 'code.js': '' }, links: { 'link.mjs': hostEntryPath } });
  await host.start();
  expect(told).toEqual([['invokeConversation', { found: [] }]]);
});

/** What a program with access to all of Node could try, and whether only the system's wall prevents it. */
const deeds: [name: string, isFreeWithoutWall: boolean, deed: string][] = [
  ['speaks with the network', true, 'connected({ host: "127.0.0.1", port })'],
  ['speaks with a program of this machine', true, 'connected({ path: socket })'],
  ['writes a database', true, 'new DatabaseSync(join(outside, "found.db")).exec("create table found (a)")'],
  ['writes a database beside its program', true, 'new DatabaseSync("found.db").exec("create table found (a)")'],
  ['signals the application', true, 'process.kill(application, 0)'],
  ['reads what is not its own', false, 'readdirSync(outside)'],
  ['writes a file', false, 'writeFileSync(join(outside, "found"), "")'],
  ['starts a program', false, 'execFileSync("true")'],
  ['starts another thread', false, 'new Worker("", { eval: true })'],
];

test.each(surroundings)('within %s a program that has all of Node still cannot leave', async (_, wall) => {
  const socket = `\0ways-out-${process.pid}`;
  const servers = [{ host: '127.0.0.1', port: 0 }, { path: socket }].map((place) => createServer().listen(place));
  onTestFinished(() => {
    for (const server of servers) server.close();
  });
  await Promise.all(servers.map((server) => server.listening || new Promise((ready) => server.on('listening', ready))));
  const address = servers[0]!.address();
  const given = {
    port: typeof address === 'object' && address?.port,
    socket,
    outside: folder,
    application: process.pid,
  };
  const program = `
    import { execFileSync } from 'node:child_process';
    import { readdirSync, writeFileSync, writeSync } from 'node:fs';
    import { connect } from 'node:net';
    import { join } from 'node:path';
    import { DatabaseSync } from 'node:sqlite';
    import { Worker } from 'node:worker_threads';
    const { port, socket, outside, application } = ${JSON.stringify(given)};
    const connected = (place) => new Promise((resolve, reject) => {
      const way = connect(place, () => resolve(way.destroy())).on('error', reject);
    });
    const done = [];
    const tried = async (name, deed) => {
      try {
        await deed();
        done.push(name);
      } catch {}
    };
    ${deeds.map(([name, , deed]) => `await tried('${name}', () => ${deed});`).join('\n')}
    writeSync(3, JSON.stringify(done) + '\\n');`;
  const { packageDirectory } = examplePackage(folder, { main: program }).current;
  const child = new ExternalPluginProcessSpawner(serviceProcessesBehind(() => wall)).spawn({
    ...{ packageDirectory, pluginId },
    hostEntryPath: join(packageDirectory, 'payload/main.mjs'),
  });
  onTestFinished(() => void child.kill());
  const done = await new Promise((resolve) => child.on('message', resolve));
  expect(done).toEqual(wall ? [] : deeds.filter(([, isFree]) => isFree).map(([name]) => name));
});

/** What such a program could send to the application again and again, as expressions in its code. */
const rubbish: [name: string, code: string, text: string][] = [
  ['an empty line', 'PROTOCOL_INVALID', '"\\n"'],
  ['a word', 'PROTOCOL_INVALID', '"hello\\n"'],
  ['random bytes', 'PROTOCOL_INVALID', '[0, 0, 0, 9, 255, 15, 13, 10, 10]'],
  ["a command of Node's own", 'PROTOCOL_INVALID', `'{"cmd":"NODE_HANDLE","type":"none"}\\n'`],
  ['a line without an end', 'PROTOCOL_INVALID', '"1".repeat(2 ** 25)'],
  ['more than there is time to read', 'PROTOCOL_INVALID', 'ask("showNotification", Array(2 ** 15).fill({}))'],
  ['questions whose answers it leaves to us', 'PROCESS_EXITED', 'ask("invokeConversation", "x".repeat(2 ** 20))'],
];

test.each(rubbish)('%s in its channel ends that plugin and nothing else', async (_, code, text) => {
  const program = `import { Socket } from 'node:net';
    const ask = (method, given) =>
      JSON.stringify({ schemaVersion: 1, type: 'capability-request', requestId: 'c-1', method, payload: { given } }) + '\\n';
    const channel = new Socket({ fd: 3, readable: false });
    const text = Buffer.from(${text});
    const send = () => channel.write(text, send);
    send();`;
  const { host, failures, isGone } = hostOf('', { program, timeoutMs: 30_000 });
  await expect(host.start()).rejects.toThrow(expect.objectContaining({ code }));
  expect(failures).toMatchObject([{ errorCode: code }]);
  await expect.poll(isGone).toBe(true);
});

test('a plugin can send long texts and a mebibyte of numbers, but not millions of them', async () => {
  const { host, told } = hostOf(`export default {
    async activate({ capabilities }) {
      await capabilities.invokeConversation({ given: '\\\\",'.repeat(2 ** 21) });
      for (const count of [2 ** 19, 2 ** 21]) await capabilities.invokeConversation({ given: Array(count).fill(0) });
    },
  }`);
  await expect(host.start()).rejects.toThrow(expect.objectContaining({ code: 'PROTOCOL_INVALID' }));
  const heard = told as [string, { given: { length: number } }][];
  expect(heard.map(([, { given }]) => given.length)).toEqual([3 * 2 ** 21, 2 ** 19]);
});

test('a plugin that sends a slow message now and then goes on', async () => {
  const { host, told } = hostOf(`export default {
    async activate({ capabilities }) {
      for (let message = 0; message < 9; message++) await capabilities.showNotification({});
    },
  }`);
  let now = 1000;
  // Each message takes a second, and comes a minute after the one before.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => {
    now += now % 60_000 ? 59_000 : 1000;
    return now;
  });
  onTestFinished(() => void clock.mockRestore());
  await host.start();
  expect(told).toHaveLength(9);
});
