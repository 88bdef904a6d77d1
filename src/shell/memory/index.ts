import { Emitter } from '../../shared/emitter.ts';
import type { ShortcutWorks } from '../../shared/values.ts';
import type { Clipboard, Desktop, Display, GlobalShortcut, PowerEvents, Shell } from '../desktop.ts';
import { PageMessages } from '../pageMessages.ts';
import { serviceProcesses } from '../serviceProcesses.ts';
import { type Circumstances, MemoryApp } from './app.ts';
import { MemoryDialogs } from './dialogs.ts';
import { MemoryNotifications } from './notifications.ts';
import { MemoryProtocol } from './protocol.ts';
import { display, MemoryScreen } from './screen.ts';
import { MemorySecrets } from './secrets.ts';
import { MemoryTrays } from './trays.ts';
import { MemoryUpdates } from './updates.ts';
import { MemoryWindows } from './windows.ts';

export { display } from './screen.ts';

class MemoryClipboard implements Clipboard {
  text = '';

  writeText(text: string): void {
    this.text = text;
  }
}

/** Records links and folders instead of opening them. */
class MemoryShell implements Shell {
  readonly opened: string[] = [];
  /** The error that `openPath` returns, if any. */
  complaint = '';

  async openExternal(url: string): Promise<void> {
    this.opened.push(url);
  }

  async openPath(path: string): Promise<string> {
    // With a complaint set, the path is not recorded, so `opened` holds only the paths that
    // succeeded.
    if (!this.complaint) this.opened.push(path);
    return this.complaint;
  }

  showItemInFolder(path: string): void {
    this.opened.push(path);
  }
}

class MemoryShortcuts implements GlobalShortcut {
  /** What this desktop says of every shortcut. */
  works: ShortcutWorks = 'always';
  readonly #registered = new Map<string, () => void>();

  async register(accelerator: string, pressed: () => void): Promise<ShortcutWorks> {
    // A second registration of the same accelerator is refused and the first callback stays in
    // place until `unregister`.
    if (this.works === 'never' || this.#registered.has(accelerator)) return 'never';
    this.#registered.set(accelerator, pressed);
    // Any answer other than `never` means that the callback was stored.
    return this.works;
  }

  unregister(accelerator: string): void {
    this.#registered.delete(accelerator);
  }

  /** False when nobody listens. */
  press(accelerator: string): boolean {
    // Looked up before the call, so the result is still true when the callback unregisters its own
    // accelerator.
    const pressed = this.#registered.get(accelerator);
    pressed?.();
    return pressed !== undefined;
  }
}

/**
 * A desktop without a screen. What a user, the system or a page would do, a test
 * does through the same objects; what the application did can be read from them.
 */
export class MemoryDesktop implements Desktop {
  readonly app: MemoryApp;
  readonly screen: MemoryScreen;
  readonly windows: MemoryWindows;
  /**
   * Field initializers run before the constructor body, so the hub exists by the time the windows
   * are given it.
   */
  readonly ipc = new PageMessages();
  readonly protocol = new MemoryProtocol();
  readonly dialog = new MemoryDialogs();
  readonly tray = new MemoryTrays();
  readonly clipboard = new MemoryClipboard();
  readonly shell = new MemoryShell();
  readonly safeStorage = new MemorySecrets();
  readonly powerMonitor = new Emitter<PowerEvents>();
  readonly globalShortcut = new MemoryShortcuts();
  readonly notifications = new MemoryNotifications();
  readonly utilityProcess = serviceProcesses;
  readonly autoUpdater: MemoryUpdates;

  /**
   * `displays` is split off because it belongs to the screen; the rest goes to the app.
   */
  constructor({ displays, ...circumstances }: Partial<Circumstances> & { displays?: Display[] } = {}) {
    // The caller's values are spread last and override these defaults. A key passed explicitly as
    // undefined overrides its default as well.
    this.app = new MemoryApp({
      isPackaged: false,
      version: '0.5.0',
      arguments: [],
      languages: ['en'],
      timeZone: 'UTC',
      home: '/home/somebody',
      appPath: '/opt/vantrel-pal',
      lockTaken: false,
      hasSandbox: true,
      ...circumstances,
    });
    // The default display has a work area 1040 high, as `display` takes 40 off for the panel.
    this.screen = new MemoryScreen(displays ?? [display(1, { x: 0, y: 0, width: 1920, height: 1080 })]);
    this.windows = new MemoryWindows({
      screen: this.screen,
      messages: this.ipc,
      allClosed: () => this.app.emit('window-all-closed'),
    });
    // Needs `app` to be set already, since the constructor subscribes to its `will-quit`.
    this.autoUpdater = new MemoryUpdates(this.app);
  }
}
