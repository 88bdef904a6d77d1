import { join } from 'node:path';
import type { Desktop } from '../../src/shell/desktop.ts';
import type { Trial } from './contract.ts';

/** Lets a test control real pages, through `trialBridge.js`. */
export function obedientPages(
  desktop: Desktop,
): Pick<Trial, 'bridge' | 'invoke' | 'tell' | 'visit' | 'missingPage' | 'heard'> {
  const calls = new Map<unknown, PromiseWithResolvers<unknown>>();
  const heard = new Map<unknown, unknown[][]>();
  desktop.ipc.on('answer', (_, number, value, error) => {
    if (error === undefined) calls.get(number)?.resolve(value);
    else calls.get(number)?.reject(new Error(String(error)));
  });
  desktop.ipc.on('heard', ({ sender }, ...payload) => {
    heard.set(sender, [...(heard.get(sender) ?? []), payload]);
  });
  return {
    bridge: join(import.meta.dirname, 'trialBridge.js'),
    invoke(window, channel, ...args) {
      const number = calls.size;
      const call = Promise.withResolvers<unknown>();
      calls.set(number, call);
      window.page.send('invoke', number, channel, ...args);
      return call.promise;
    },
    tell: (window, channel, ...args) => window.page.send('tell', channel, ...args),
    visit: (window, url) => window.page.send('visit', url),
    missingPage: () => 'missing.html',
    heard: (window) => heard.get(window.page) ?? [],
  };
}
