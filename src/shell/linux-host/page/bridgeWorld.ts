/** Runs before the bridge, in the same isolated world, and gives it `vantrelHost` to reach main. */

import './ownPixels.ts';
import { PageCalls } from '../../../shared/pageCalls.ts';
import type { ConsoleLevel, FromPage, ToPage } from '../../../shared/pageMessages.ts';
import { Crossing } from './crossing.ts';
import { DraggedFiles } from './draggedFiles.ts';
import { pointAgain, pointerMoved, setForwarding } from './forwardedPointer.ts';

declare const webkit: { messageHandlers: Record<'main' | 'drawn', { postMessage(message: string): void }> };

const tellMain = (message: FromPage) => webkit.messageHandlers.main.postMessage(JSON.stringify(message));

const files = new DraggedFiles();
const paths = new WeakMap<File, string>();
const calls = new PageCalls(tellMain);

const crossing = new Crossing('bridge', files, {
  print: (level: ConsoleLevel, text: string) => tellMain({ print: text, level }),
});

const vantrelHost: VantrelHost = {
  invoke: calls.invoke,
  send: calls.send,
  on: calls.on,
  pathOfFile: (file) => paths.get(file) ?? '',
  expose: (name, functions) => void crossing.call('expose', name, functions),
};

/** The page learns only the names of the files. Their paths stay in this world. */
function startDrag(dragged: string[]): void {
  const names = dragged.map((path) => path.slice(path.lastIndexOf('/') + 1));
  files.start(names);
  for (const [index, file] of files.all.entries()) paths.set(file, dragged[index] ?? '');
  crossing.call('startDrag', names);
}

function receive(message: ToPage): void {
  if ('push' in message || 'answer' in message) calls.receive(message);
  else if ('pointer' in message) pointerMoved(message.pointer);
  else if ('forwarding' in message) setForwarding(message.forwarding);
  else if ('size' in message) expect(message.size);
  else if ('isResizing' in message) {
    document.documentElement.toggleAttribute('data-is-resizing', message.isResizing);
    pointAgain();
  } else startDrag(message.dragged);
}

let expected: { width: number; height: number } | undefined;

/** In a zoomed page the size may differ by a pixel, from rounding. */
const isAbout = (length: number, wanted: number) => Math.abs(length - wanted) <= 1;

/** Reports when the page is drawn at this size: the first frame is on its way when the second begins. */
function expect(size: { width: number; height: number }): void {
  expected = size;
  const look = (): void => {
    if (expected !== size) return;
    if (isAbout(innerWidth, size.width) && isAbout(innerHeight, size.height))
      requestAnimationFrame(() => webkit.messageHandlers.drawn.postMessage(JSON.stringify(size)));
    else requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}

Object.assign(globalThis, { vantrelHost: Object.freeze(vantrelHost), vantrelReceive: receive });
