/** Runs in the page's own world before its first script, and leaves nothing there but the bridge's one object. */

import './ownPixels.ts';
import type { ConsoleLevel } from '../../../shared/pageMessages.ts';
import { Crossing } from './crossing.ts';
import { DraggedFiles } from './draggedFiles.ts';
import { passOnFileDrags } from './fileDrags.ts';

const files = new DraggedFiles();

const crossing = new Crossing('page', files, {
  // The functions in `calls` are counterparts that call into the bridge's world. The property
  // cannot be written or redefined, so each name can be exposed only once.
  expose(name: string, calls: object) {
    Object.defineProperty(window, name, { value: Object.freeze(calls), enumerable: true });
  },
  // The bridge starts its own list with the same names, which keeps the numbers of both worlds
  // equal.
  startDrag: (names: string[]) => files.start(names),
});
passOnFileDrags(files);

const textOf = (value: unknown): string => {
  if (value instanceof Error) return value.stack ? `${value}\n${value.stack}` : String(value);
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
};
/**
 * Only finished text crosses: `'a', { b: 1 }` becomes `a {"b":1}`.
 */
const print = (level: ConsoleLevel, ...values: unknown[]) =>
  crossing.call('print', level, values.map(textOf).join(' '));

const levels = { debug: 'debug', log: 'info', info: 'info', warn: 'warning', error: 'error' } as const;
for (const [name, level] of Object.entries(levels) as [keyof typeof levels, ConsoleLevel][]) {
  // Kept from before the replacement, as calling `console[name]` inside it would never end.
  const original = console[name];
  console[name] = (...values: unknown[]) => {
    original.apply(console, values);
    print(level, ...values);
  };
}
// `error` may be null, and then only the message is known.
addEventListener('error', (event) => print('error', 'Uncaught', event.error ?? event.message));
addEventListener('unhandledrejection', (event) => print('error', 'Uncaught (in promise)', event.reason));
