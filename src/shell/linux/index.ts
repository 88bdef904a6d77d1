import { join } from 'node:path';
import type { Desktop } from '../desktop.ts';
import { LinuxApp } from './app.ts';
import { HostProcess } from './hostProcess.ts';
import { notYet } from './notYet.ts';
import { PageMessages } from './pageMessages.ts';
import { LinuxProtocol } from './protocol.ts';
import { LinuxScreen } from './screen.ts';
import { LinuxWindows } from './windows.ts';

export interface LinuxDesktopOptions {
  /** The folder with package.json, `out` and `resources`. */
  appPath: string;
  /** The folder of the built pages; `out/renderer` unless told otherwise. */
  pages?: string;
}

/** Starts the desktop host. Call it before anything else: it needs its time to come up. */
export function createLinuxDesktop({ appPath, pages = join(appPath, 'out/renderer') }: LinuxDesktopOptions): Desktop {
  const ready = Promise.withResolvers<void>();
  const host = new HostProcess({
    programFolder: join(appPath, 'out/host'),
    pages,
    calls: {
      ready(displays) {
        screen.update(displays);
        ready.resolve();
      },
      windowMoved: (id, turn, bounds) => windows.get(id)?.moved(turn, bounds),
      windowFocused: (id, focused) => windows.get(id)?.focusChanged(focused),
      windowClosed: (id) => windows.get(id)?.closed(),
      windowReady: (id) => windows.get(id)?.emit('ready-to-show'),
      pageLoaded: (id, url, error) => windows.get(id)?.page.loaded(url, error),
      pageGone: (id, reason) => windows.get(id)?.page.emit('render-process-gone', reason),
      pageSaid: (id, message) => windows.get(id)?.page.said(message),
      serve: (request) => protocol.answer(request),
      mayNavigate: (id, url) => windows.get(id)?.page.mayNavigate(url) ?? false,
    },
    restarted() {
      for (const part of [protocol, windows]) part.restore();
    },
    failed(reason) {
      console.error(reason);
      process.exitCode = 1;
      app.quit();
    },
  });
  const app = new LinuxApp({ appPath, ready: ready.promise, end: () => host.stop() });
  const screen = new LinuxScreen(() => host.ask('cursor'));
  const protocol = new LinuxProtocol(host);
  const messages = new PageMessages();
  const windows = new LinuxWindows({
    host,
    messages,
    middle: (size) => screen.middle(size),
    allClosed: () => app.emit('window-all-closed'),
  });
  return { ...notYet, app, screen, windows, ipc: messages, protocol };
}
