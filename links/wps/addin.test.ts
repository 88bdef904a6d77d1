import { webcrypto } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createContext, runInContext } from 'node:vm';
import { expect, test } from 'vitest';
import { ApplicationRuntimeEventSchema } from '../../src/main/applicationRuntime/events.ts';

const source = join(import.meta.dirname, '../../resources/wps-addin/source');
const sandbox = '/home/Library/Containers/com.kingsoft.wpsoffice.mac/Data';
const bridge = {
  schemaVersion: 1,
  installationId: 'a'.repeat(32),
  hostVersion: 'wps-12.1.2',
  extensionVersion: '0.1.0',
};

/** Plays the part of a WPS program that the add-in uses. */
function startComponent(type: 'wps' | 'et' | 'wpp', { home = '/home', unknownEvents = [] as string[] } = {}) {
  const files = new Map([[`${sandbox}/.vantrel-pal/wps-integration-v1/bridge.json`, JSON.stringify(bridge)]]);
  const listeners: Record<string, (...details: unknown[]) => void> = {};
  const timers: (() => void)[] = [];
  const listen = (name: string, listener: () => void) => {
    listeners[name] = listener;
  };
  const context = createContext({
    crypto: webcrypto,
    setInterval: (run: () => void) => timers.push(run),
    addEventListener: listen,
    Application: {
      Env: { GetHomePath: () => home },
      FileSystem: {
        Exists: (path: string) => files.has(path),
        readAsBinaryString: (path: string) => files.get(path),
        writeAsBinaryString: (path: string, data: string) => Boolean(files.set(path, data)),
      },
      ApiEvent: {
        AddApiEventListener(name: string, listener: () => void) {
          if (unknownEvents.includes(name)) throw new Error('No such event');
          listen(name, listener);
        },
      },
    },
  });
  for (const name of ['runtime.js', `main-${type}.js`]) runInContext(readFileSync(join(source, name), 'utf8'), context);
  const outbox = `${sandbox}/.vantrel-pal/wps-runtime-outbox/`;
  const waiting = () => [...files.keys()].filter((path) => path.startsWith(outbox));
  return {
    happens: (name: string, ...details: unknown[]) => listeners[name]?.(...details),
    beat: () => timers.forEach((run) => void run()),
    loaded: () => runInContext('OnAddinLoad()', context),
    waiting,
    /** Reads and removes the events, as the pet does. */
    read: () =>
      waiting().map((path) => {
        const event = ApplicationRuntimeEventSchema.parse(JSON.parse(files.get(path)!));
        files.delete(path);
        return event;
      }),
  };
}

test.each([
  [
    'wps',
    'DocumentAfterSave',
    ['DocumentNew', 'DocumentOpen', 'DocumentAfterClose', 'WindowActivate', 'WindowDeactivate'],
  ],
  ['et', 'WorkbookAfterSave', ['NewWorkbook', 'WorkbookOpen', 'none', 'WindowActivate', 'WindowDeactivate']],
  ['wpp', 'none', ['NewPresentation', 'PresentationOpen', 'PresentationCloseFinal', 'WindowActivate', 'none']],
] as const)('%s tells what happens to documents and windows, and how a save went', (type, save, events) => {
  const told = ['document.created', 'document.opened', 'document.closed', 'window.activated', 'window.deactivated'];
  const component = startComponent(type, type === 'et' ? { home: `${sandbox}/` } : {});
  expect(component.loaded()).toBe(true);
  expect(component.read().map((event) => event.type)).toEqual(['runtime.connected']);
  for (const event of events) component.happens(event, { secret: 'a document' });
  expect(component.read().map((event) => event.type)).toEqual(told.filter((_, index) => events[index] !== 'none'));

  for (const details of [[{}, true], [{}], [{}, false]]) component.happens(save, ...details);
  component.beat();
  component.happens('beforeunload');
  const last = component.read();
  expect(last.map(({ type, outcome }) => [type, outcome])).toEqual([
    ...(save === 'none'
      ? []
      : [
          ['document.save.succeeded', 'succeeded'],
          ['document.save.succeeded', 'succeeded'],
          ['document.save.failed', 'failed'],
        ]),
    ['runtime.heartbeat', null],
    ['runtime.disconnected', null],
  ]);
  expect(last[0]?.source).toMatchObject({ installationId: bridge.installationId, hostVersion: 'wps-12.1.2' });
});

test('an unknown event costs only itself, and while nobody reads, no more than 60 wait', () => {
  const component = startComponent('wps', { unknownEvents: ['DocumentNew'] });
  for (let index = 0; index < 100; index++) component.happens('DocumentOpen');
  expect(component.waiting()).toHaveLength(60);
  component.read();
  component.happens('DocumentOpen');
  expect(component.read()).toHaveLength(1);
  expect(startComponent('wps', { home: '/elsewhere' }).waiting()).toEqual([]);
});
