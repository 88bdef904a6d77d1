/** Runs in the bridge's world before the bridge, and gives it the way to main. */

import { Crossing } from './crossing.ts';
import { DraggedFiles } from './draggedFiles.ts';

declare const webkit: { messageHandlers: Record<'main' | 'host', { postMessage(message: string): void }> };

/** Arguments that are undefined stay so: an object leaves them out where a list would say null. */
type Arguments = ArrayLike<unknown>;

type FromMain = { answer: number; value?: unknown; error?: string } | { push: string; args: Arguments };

const tellMain = (message: object) => webkit.messageHandlers.main.postMessage(JSON.stringify(message));
const packed = (args: unknown[]): Arguments => ({ ...args, length: args.length });

const files = new DraggedFiles();
const paths = new WeakMap<File, string>();
const listeners = new Map<string, Set<(...payload: unknown[]) => void>>();
const calls = new Map<number, PromiseWithResolvers<unknown>>();

// A late answer for the page that stood here before must not fit a call of this one.
let lastCall = Math.floor(Math.random() * 2 ** 50);

const crossing = new Crossing('bridge', files, {
  print: (text: string) => tellMain({ print: text }),
});

const vantrelHost: VantrelHost = {
  invoke(channel, ...args) {
    const call = ++lastCall;
    const answer = Promise.withResolvers<unknown>();
    calls.set(call, answer);
    tellMain({ invoke: channel, args: packed(args), call });
    return answer.promise;
  },
  send(channel, ...args) {
    tellMain({ send: channel, args: packed(args) });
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

function receive(message: FromMain): void {
  if ('push' in message) {
    for (const listener of [...(listeners.get(message.push) ?? [])]) {
      try {
        listener(...Array.from(message.args));
      } catch (error) {
        reportError(error);
      }
    }
    return;
  }
  const answer = calls.get(message.answer);
  calls.delete(message.answer);
  if (message.error === undefined) answer?.resolve(message.value);
  else answer?.reject(new Error(message.error));
}

Object.assign(globalThis, { vantrelHost: Object.freeze(vantrelHost), vantrelReceive: receive });
