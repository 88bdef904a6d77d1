import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import {
  app,
  type BrowserWindow,
  clipboard,
  dialog,
  globalShortcut,
  Menu,
  Notification,
  nativeImage,
  powerMonitor,
  protocol,
  safeStorage,
  screen,
  session,
  shell,
  Tray,
} from 'electron';
import { Emitter } from '../../shared/emitter.ts';
import type { Desktop, DesktopWindow, NotificationEvents, PowerEvents, ScreenEvents, TrayEvents } from '../desktop.ts';
import { withDriver } from '../driver.ts';
import { NoUpdates } from '../noUpdates.ts';
import { pageScheme } from '../pageAddresses.ts';
import { PageMessages } from '../pageMessages.ts';
import { serviceProcesses } from '../serviceProcesses.ts';
import { electronApp, scriptMode } from './app.ts';
import { menuOf, plain } from './menus.ts';
import { servePages } from './pages.ts';
import { ElectronWindow, whole } from './window.ts';

const isMac = process.platform === 'darwin';

/** Passes on events of one of Electron's objects, without the event object that comes first. */
function passOn<Events extends Record<string, unknown[]>>(
  source: NodeJS.EventEmitter,
  events: Emitter<Events>,
  ...names: (keyof Events & string)[]
): Emitter<Events> {
  for (const name of names) source.on(name, (_, ...details) => events.emit(name, ...(details as Events[typeof name])));
  return events;
}

/** Electron takes no null for a dialog without a window. */
const ask = <Options, Answer>(
  show: { (window: BrowserWindow, options: Options): Promise<Answer>; (options: Options): Promise<Answer> },
  window: DesktopWindow | null,
  options: Options,
): Promise<Answer> =>
  window instanceof ElectronWindow && !window.isDestroyed() ? show(window.native, options) : show(options);

const contentsOf = (window: DesktopWindow) => (window as ElectronWindow).native.webContents;

/** The desktops of macOS and Windows. Until the application is ready, most parts of Electron must not even be touched. */
export async function createElectronDesktop(given: { appPath: string; pages?: string }): Promise<Desktop> {
  const { appPath, pages = join(appPath, 'out/renderer') } = given;
  const messages = new PageMessages();
  const displays = new Emitter<ScreenEvents>();
  const powerEvents = new Emitter<PowerEvents>();
  if (!isMac) {
    // While clicks go through the pet, Electron for Windows tells of the pointer only the first view that the window had.
    // With this feature of Chromium a reload makes a new view, which would never hear that the pointer is on the pet.
    const without = [app.commandLine.getSwitchValue('disable-features'), 'RenderDocument'].filter(Boolean);
    app.commandLine.appendSwitch('disable-features', without.join());
  }

  const ready = app.whenReady().then(() => {
    // Ctrl+C comes three times, since `npm start` and Electron's own starter pass it on. Without these listeners Electron
    // ends at the second one, whatever the application is doing.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => app.quit());
    passOn(screen, displays, 'display-added', 'display-removed', 'display-metrics-changed');
    passOn(powerMonitor, powerEvents, 'suspend', 'resume', 'lock-screen', 'unlock-screen');
    // Only an accessory application may show windows above the full screen of others.
    if (isMac) app.setActivationPolicy('accessory');
    // Windows shows notifications only from an application with an id.
    else app.setAppUserModelId(app.isPackaged ? 'com.vantrel.pal' : process.execPath);
    // On macOS copy and paste need entries in the menu. It has none to close or quit, whose keys would end the pet.
    Menu.setApplicationMenu(
      isMac ? Menu.buildFromTemplate([{ label: app.name, submenu: [] }, { role: 'editMenu' }]) : null,
    );
    const { defaultSession } = session;
    defaultSession.setPermissionRequestHandler((_page, _permission, decide) => decide(false));
    defaultSession.setPermissionCheckHandler(() => false);
    defaultSession.registerPreloadScript({ type: 'frame', filePath: join(appPath, 'out/electron/preload.js') });
    servePages(pages);
  });

  const desktop: Desktop = {
    app: electronApp(appPath, ready),
    screen: {
      on: displays.on.bind(displays),
      getAllDisplays: () => screen.getAllDisplays(),
      getPrimaryDisplay: () => screen.getPrimaryDisplay(),
      getDisplayNearestPoint: (point) => screen.getDisplayNearestPoint(whole(point)),
      getDisplayMatching: (rectangle) => screen.getDisplayMatching(whole(rectangle)),
      getCursorScreenPoint: async () => screen.getCursorScreenPoint(),
    },
    windows: { create: (options) => new ElectronWindow(options, messages) },
    ipc: messages,
    protocol: {
      registerSchemesAsPrivileged(schemes) {
        const own = { scheme: pageScheme, privileges: { standard: true, secure: true, supportFetchAPI: true } };
        // Without `corsEnabled` a page may not even ask for a picture that its canvas can read.
        const others = schemes.map((each) => ({ ...each, privileges: { ...each.privileges, corsEnabled: true } }));
        protocol.registerSchemesAsPrivileged([own, ...others]);
      },
      handle(scheme, handler) {
        protocol.handle(scheme, async ({ method, url }) => {
          const { status, headers, body } = await handler({ method, url });
          return new Response(body && Buffer.from(body), {
            status,
            headers: { 'Access-Control-Allow-Origin': '*', ...headers },
          });
        });
      },
    },
    dialog: {
      async showMessageBox(window, { title, message, detail, buttons, ...options }) {
        // macOS does not show the title of a message box.
        const texts = isMac
          ? { message: title, detail: [message, detail].filter(Boolean).join('\n\n') }
          : { title, message, detail };
        const box = { ...options, ...texts, buttons: buttons.map(plain), noLink: true };
        return (await ask(dialog.showMessageBox, window, box)).response;
      },
      async showSaveDialog(window, { defaultPath = '', ...options }) {
        const path = isAbsolute(defaultPath) ? defaultPath : join(app.getPath('documents'), defaultPath);
        return (await ask(dialog.showSaveDialog, window, { ...options, defaultPath: path })).filePath || null;
      },
      async showOpenFolderDialog(window, { createDirectory = false, ...options }) {
        const properties = ['openDirectory' as const, ...(createDirectory ? ['createDirectory' as const] : [])];
        return (await ask(dialog.showOpenDialog, window, { ...options, properties })).filePaths[0] ?? null;
      },
    },
    tray: {
      isShown: async () => true,
      create(icon) {
        // macOS shows the title instead of an icon, and a click there only opens the menu.
        const tray = new Tray(isMac ? nativeImage.createEmpty() : nativeImage.createFromBuffer(Buffer.from(icon)));
        const events = new Emitter<TrayEvents>();
        if (!isMac) tray.on('click', () => events.emit('click'));
        return {
          on: events.on.bind(events),
          setToolTip: (text) => tray.setToolTip(text),
          setTitle: (text) => void (isMac && tray.setTitle(text)),
          setContextMenu: (items) => tray.setContextMenu(menuOf(items)),
          destroy: () => tray.destroy(),
        };
      },
    },
    clipboard: { writeText: (text) => void clipboard.writeText(text) },
    shell,
    safeStorage: {
      isEncryptionAvailable: () => safeStorage.isEncryptionAvailable(),
      isOpen: async () => safeStorage.isEncryptionAvailable(),
      encryptString: (text) => safeStorage.encryptString(text),
      decryptString: (sealed) => safeStorage.decryptString(Buffer.from(sealed)),
      isAsyncEncryptionAvailable: () => safeStorage.isAsyncEncryptionAvailable(),
      encryptStringAsync: (text) => safeStorage.encryptStringAsync(text),
      decryptStringAsync: (sealed) => safeStorage.decryptStringAsync(Buffer.from(sealed)),
    },
    powerMonitor: powerEvents,
    globalShortcut: {
      register: async (accelerator, pressed) => (globalShortcut.register(accelerator, pressed) ? 'always' : 'never'),
      unregister: (accelerator) => globalShortcut.unregister(accelerator),
    },
    notifications: {
      isSupported: () => Notification.isSupported(),
      show(options) {
        const notification = new Notification(options);
        const events = passOn(notification, new Emitter<NotificationEvents>(), 'click', 'failed');
        // One that timed out is still in Windows' notification centre, where the user may click it hours later.
        notification.on('close', ({ reason }) => reason === 'timedOut' || events.emit('close'));
        notification.show();
        return { on: events.on.bind(events), close: () => notification.close() };
      },
    },
    utilityProcess: {
      // Electron's own utilityProcess ignores Node's permission flags. In script mode Electron is Node, and obeys them.
      fork: (script, args, options) =>
        serviceProcesses.fork(script, args, { ...options, env: { ...options.env, ...scriptMode } }),
    },
    // A package has this file only if it was built for an update server.
    autoUpdater: existsSync(join(process.resourcesPath, 'app-update.yml'))
      ? (await import('./updates.ts')).packageUpdates
      : new NoUpdates(app.getVersion()),
  };
  return withDriver(desktop, {
    evaluate: (window, expression) => contentsOf(window).executeJavaScript(`(async () => (${expression}))()`),
    async screenshot(window) {
      if (!window) throw new Error('Only windows can be taken pictures of');
      return (await contentsOf(window).capturePage()).toPNG();
    },
    emit: (event) => void (event === 'activate' ? app : powerMonitor).emit(event),
    catchUp: async () => {},
  });
}
