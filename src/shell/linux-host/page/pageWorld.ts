/** Runs in the page's own world before its first script, and leaves nothing there but the bridge's one object. */

import { Crossing } from './crossing.ts';
import { DraggedFiles } from './draggedFiles.ts';
import { passOnFileDrags } from './fileDrags.ts';

const files = new DraggedFiles();

const crossing = new Crossing('page', files, {
  expose(name: string, calls: object) {
    Object.defineProperty(window, name, { value: Object.freeze(calls), enumerable: true });
  },
  startDrag: (names: string[]) => files.start(names),
});
passOnFileDrags(files);

const textOf = (value: unknown): string => {
  if (value instanceof Error) return value.stack ? `${value}\n${value.stack}` : String(value);
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
};
const print = (...values: unknown[]) => crossing.call('print', values.map(textOf).join(' '));

for (const level of ['debug', 'log', 'info', 'warn', 'error'] as const) {
  const original = console[level];
  console[level] = (...values: unknown[]) => {
    original.apply(console, values);
    print(...values);
  };
}
addEventListener('error', (event) => print('Uncaught', event.error ?? event.message));
addEventListener('unhandledrejection', (event) => print('Uncaught (in promise)', event.reason));
