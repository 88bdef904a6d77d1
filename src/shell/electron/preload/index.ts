/** Runs before the bridge, in the same isolated world, and gives it `vantrelHost` to reach main. */

import { contextBridge, ipcRenderer, webUtils } from 'electron';
import { PageCalls } from '../../../shared/pageCalls.ts';

const calls = new PageCalls((message) => ipcRenderer.send('vantrel', JSON.stringify(message)));
ipcRenderer.on('vantrel', (_, message: string) => calls.receive(JSON.parse(message)));

const vantrelHost: VantrelHost = {
  invoke: calls.invoke,
  send: calls.send,
  on: calls.on,
  pathOfFile: (file) => webUtils.getPathForFile(file),
  expose: (name, functions) => contextBridge.exposeInMainWorld(name, functions),
};

Object.assign(globalThis, { vantrelHost: Object.freeze(vantrelHost) });
