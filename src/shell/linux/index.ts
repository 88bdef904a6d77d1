/*
 * Builds the `Desktop` for Linux out of parts that work through one host process. Requests leave
 * through `host.ask`, whose answer is awaited, and `host.tell`, whose result nobody uses here.
 * Reports of the host arrive in the table `calls`, which hands them to the part concerned; for
 * windows and pages it finds that part by window id. When the host has been started again, the
 * parts that keep state for it send that state once more. The finished desktop goes through
 * `withDriver`, and what that returns is what the caller gets.
 */
import { join } from 'node:path';
import { Emitter } from '../../shared/emitter.ts';
import type { Desktop, Dialog, PowerEvents } from '../desktop.ts';
import { DisplayList } from '../displayList.ts';
import { withDriver } from '../driver.ts';
import { NoUpdates } from '../noUpdates.ts';
import { PageMessages } from '../pageMessages.ts';
import { serviceProcessesBehind } from '../serviceProcesses.ts';
import { LinuxApp } from './app.ts';
import { bubblewrap } from './bubblewrap.ts';
import { LinuxDialog } from './dialog.ts';
import { LinuxGlobalShortcut } from './globalShortcut.ts';
import { HostProcess } from './hostProcess.ts';
import { LinuxNotifications } from './notifications.ts';
import { LinuxProtocol } from './protocol.ts';
import { LinuxSafeStorage } from './safeStorage.ts';
import { LinuxShell } from './shell.ts';
import { LinuxTrays } from './tray.ts';
import { LinuxWindows } from './windows.ts';

export interface LinuxDesktopGiven {
  /** The folder with package.json, `out` and `resources`. */
  appPath: string;
  /** The folder of the built pages; `out/renderer` unless told otherwise. */
  pages?: string;
  /** Environment variables for the host, and for programs that are opened for the user. */
  environment?: NodeJS.ProcessEnv;
}

/** Starts the desktop host, which takes a while: call it before anything else. */
export function createLinuxDesktop(given: LinuxDesktopGiven): Desktop {
  const { appPath, pages = join(appPath, 'out/renderer'), environment = process.env } = given;
  const ready = Promise.withResolvers<void>();
  // Stays false until the host reports `ready`. The parts below therefore get functions that read
  // it, not its value at this moment.
  let hasSandbox = false;
  // The callbacks name constants that are declared further down. That works only because they run
  // later: a call that came in before this function got to those lines would throw a
  // ReferenceError.
  const host = new HostProcess({
    programFolder: join(appPath, 'out/host'),
    pages,
    environment,
    calls: {
      // The sandbox answer and the displays are stored before `ready` resolves, so whoever waits
      // for it finds both in place. The key is fetched last and without asking the user; until it
      // arrives, the synchronous methods of `safeStorage` have no key to work with.
      ready(displays, isSandboxAllowed) {
        hasSandbox = isSandboxAllowed;
        screen.update(displays);
        ready.resolve();
        void safeStorage.isOpen();
      },
      displaysChanged: (displays) => screen.update(displays),
      serve: (request) => protocol.answer(request),

      // A report may name a window that is no longer in `windows`. The optional chaining here and
      // below drops such a report.
      windowMoved: (id, turn, bounds) => windows.get(id)?.moved(turn, bounds),
      windowFocused: (id, focused) => windows.get(id)?.focusChanged(focused),
      windowClosed: (id) => windows.get(id)?.closed(),
      windowReady: (id) => windows.get(id)?.ready(),

      pageLoaded: (id, url, error) => windows.get(id)?.page.loaded(url, error),
      pageGone: (id, reason) => windows.get(id)?.page.emit('render-process-gone', reason),
      pageHangs: (id) => windows.get(id)?.emit('unresponsive'),
      pageSaid: (id, message) => windows.get(id)?.page.said(message),
      pageAsks(id, message, buttons) {
        const window = windows.get(id) ?? null;
        // The last button is the default: of two buttons that is index 1.
        const defaultId = buttons.length - 1;
        return dialog.showMessageBox(window, { type: 'question', title: 'Vantrel Pal', message, buttons, defaultId });
      },
      // Without a window of this id the answer is no, so the host gets a boolean in either case.
      mayNavigate: (id, url) => windows.get(id)?.page.mayNavigate(url) ?? false,

      trayClicked: () => tray.clicked(),
      trayChosen: (menu, entry) => tray.chosen(menu, entry),
      supportsNotifications: () => notifications.arrive(),
      notificationClicked: (notification) => notifications.clicked(notification),
      notificationClosed: (notification) => notifications.closed(notification),
      notificationFailed: (notification, message) => notifications.failed(notification, message),
      power: (event) => powerMonitor.emit(event),
      shortcutPressed: (accelerator) => globalShortcut.pressed(accelerator),
    },
    restarted() {
      // The order matters: the schemes are announced before the windows are restored, because a
      // page can have an address in one of them.
      for (const part of [protocol, windows, tray, globalShortcut]) part.restore();
    },
    failed(reason) {
      console.error(reason);
      // Set before the quit, so that the process ends with a failure code although it ends in an
      // orderly way.
      process.exitCode = 1;
      app.quit();
    },
  });

  const app = new LinuxApp({ appPath, ready: ready.promise, hasSandbox: () => hasSandbox });
  const screen = new DisplayList(() => host.ask('cursor'));
  const protocol = new LinuxProtocol(host);
  const messages = new PageMessages();
  const windows = new LinuxWindows({
    host,
    messages,
    place: (options) => screen.place(options),
    allClosed: () => app.emit('window-all-closed'),
  });
  // Other changes of the metrics, such as a new work area, leave the windows as they are.
  screen.on('display-metrics-changed', (_, changed) => {
    if (changed.includes('scaleFactor')) windows.fit((bounds) => screen.fit(bounds));
  });
  /** Replaced by the driver's in a test run, which then also answers `alert` and `confirm` of pages. */
  let dialog: Dialog = new LinuxDialog(host);
  const tray = new LinuxTrays(host);
  const notifications = new LinuxNotifications(host);
  const globalShortcut = new LinuxGlobalShortcut(host);
  const powerMonitor = new Emitter<PowerEvents>();
  // A quit while the system asks for the password of its secret store counts as a refusal: nothing waits for it.
  const givenUp = new Promise<null>((giveUp) => app.on('before-quit', () => giveUp(null)));
  // Whichever settles first counts. After `before-quit` that is null, which `LinuxSafeStorage`
  // treats like a locked store: it keeps no key.
  const safeStorage = new LinuxSafeStorage((fresh, mayAskUser) =>
    Promise.race([host.ask('readKey', fresh, mayAskUser), givenUp]),
  );
  const desktop: Desktop = {
    app,
    screen,
    windows,
    ipc: messages,
    protocol,
    dialog,
    tray,
    clipboard: { writeText: (text) => host.tell('writeClipboard', text) },
    shell: new LinuxShell(host),
    safeStorage,
    powerMonitor,
    globalShortcut,
    notifications,
    utilityProcess: serviceProcessesBehind(() => (hasSandbox ? bubblewrap : undefined)),
    autoUpdater: new NoUpdates(app.getVersion()),
  };
  const driven = withDriver(desktop, {
    async evaluate(window, expression) {
      // The host returns a failure of the expression as a field of its answer. It is thrown here,
      // so that the caller sees a rejected promise.
      const { value, error } = await host.ask('evaluate', window.id, expression);
      if (error !== undefined) throw new Error(error);
      return value;
    },
    // The picture comes as base64 text. Without a window the host gets null in place of an id.
    screenshot: async (window) => Buffer.from(await host.ask('takePicture', window?.id ?? null), 'base64'),
    // `activate` belongs to the application; the other events that the driver can emit are power
    // events.
    emit: (event) => (event === 'activate' ? app.emit(event) : powerMonitor.emit(event)),
    // The X server works off its requests in order: when it answers this one, the earlier ones are done.
    catchUp: () => host.ask('cursor').catch(() => {}),
  });
  // `pageAsks` reads this variable at each question, so from here on questions of pages go to the
  // dialog of the driver too.
  dialog = driven.dialog;
  return driven;
}
