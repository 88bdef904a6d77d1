/** Runs in the bridge's world before the bridge, and gives it the way to main. */

import { type ConsoleLevel, type FromPage, packArguments, type ToPage } from '../../../shared/pageMessages.ts';
import { Crossing } from './crossing.ts';
import { DraggedFiles } from './draggedFiles.ts';
import { pointerMoved, setForwarding } from './forwardedPointer.ts';

declare const webkit: { messageHandlers: Record<'main' | 'drawn', { postMessage(message: string): void }> };

const tellMain = (message: FromPage) => webkit.messageHandlers.main.postMessage(JSON.stringify(message));

const files = new DraggedFiles();
const paths = new WeakMap<File, string>();
const listeners = new Map<string, Set<(...payload: unknown[]) => void>>();
const calls = new Map<number, PromiseWithResolvers<unknown>>();

// A late answer for the page that stood here before must not fit a call of this one.
let lastCall = Math.floor(Math.random() * 2 ** 50);

const crossing = new Crossing('bridge', files, {
  print: (level: ConsoleLevel, text: string) => tellMain({ print: text, level }),
});

const vantrelHost: VantrelHost = {
  invoke(channel, ...args) {
    const call = ++lastCall;
    const answer = Promise.withResolvers<unknown>();
    calls.set(call, answer);
    tellMain({ invoke: channel, args: packArguments(args), call });
    return answer.promise;
  },
  send(channel, ...args) {
    tellMain({ send: channel, args: packArguments(args) });
  },
  on(channel, listener) {
    const own = (...payload: unknown[]) => listener(...payload);
    const known = listeners.get(channel) ?? new Set();
    listeners.set(channel, known.add(own));
    return () => void known.delete(own);
  },
  pathOfFile: (file) => paths.get(file) ?? '',
  expose: (name, calls) => void crossing.call('expose', name, calls),
};

function push(channel: string, payload: unknown[]): void {
  for (const listener of [...(listeners.get(channel) ?? [])]) {
    try {
      listener(...payload);
    } catch (error) {
      reportError(error);
    }
  }
}

function settle(call: number, value: unknown, error: string | undefined): void {
  const answer = calls.get(call);
  calls.delete(call);
  if (error === undefined) answer?.resolve(value);
  else answer?.reject(new Error(error));
}

/** The page learns the names, the paths stay here. */
function startDrag(dragged: string[]): void {
  const names = dragged.map((path) => path.slice(path.lastIndexOf('/') + 1));
  files.start(names);
  for (const [index, file] of files.all.entries()) paths.set(file, dragged[index] ?? '');
  crossing.call('startDrag', names);
}

function receive(message: ToPage): void {
  if ('push' in message) push(message.push, Array.from(message.args));
  else if ('answer' in message) settle(message.answer, message.value, message.error);
  else if ('pointer' in message) pointerMoved(message.pointer);
  else if ('forwarding' in message) setForwarding(message.forwarding);
  else if ('size' in message) expect(message.size);
  else startDrag(message.dragged);
}

let expected: { width: number; height: number } | undefined;

/** The first frame of a new size is on its way when the second begins. */
function expect(size: { width: number; height: number }): void {
  expected = size;
  const look = (): void => {
    if (expected !== size) return;
    if (innerWidth !== size.width || innerHeight !== size.height) requestAnimationFrame(look);
    else requestAnimationFrame(() => webkit.messageHandlers.drawn.postMessage(JSON.stringify(size)));
  };
  requestAnimationFrame(look);
}

Object.assign(globalThis, { vantrelHost: Object.freeze(vantrelHost), vantrelReceive: receive });
