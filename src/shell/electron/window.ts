import { app, BrowserWindow } from 'electron';
import { Emitter } from '../../shared/emitter.ts';
import type { DesktopWindow, MenuItem, Rectangle, TopLevel, WindowEvents, WindowOptions } from '../desktop.ts';
import type { PageMessages } from '../pageMessages.ts';
import { menuOf } from './menus.ts';
import { ElectronPage } from './page.ts';

const isMac = process.platform === 'darwin';

/** Shown and hidden are told by the window itself: Electron also says so when others cover it, and for every call. */
const nativeEvents = ['blur', 'focus', 'move', 'resize', 'unresponsive', 'closed'] as const;

/** How much larger or further a rectangle may have become on a screen with 125 % or 150 %. */
const rounding = 2;

/** macOS gives the keys to an application without a place in the Dock only when it insists. */
function comeForward(): void {
  if (isMac) app.focus({ steal: true });
}

/** Electron takes no other numbers, not even -0. */
export const whole = <Place extends object>(place: Place): Place =>
  Object.fromEntries(Object.entries(place).map(([side, length]) => [side, Math.round(length) + 0])) as Place;

const open = new Set<ElectronWindow>();

export class ElectronWindow extends Emitter<WindowEvents> implements DesktopWindow {
  readonly id: number;
  readonly role: string;
  readonly page: ElectronPage;
  readonly native: BrowserWindow;
  #isShown = false;
  #level: TopLevel | null = null;
  /** As the application asked for it. */
  #bounds: Rectangle;

  constructor({ role, bridge, devTools = false, ...options }: WindowOptions, messages: PageMessages) {
    super();
    const hasFrame = options.frame !== false;
    const native = new BrowserWindow({
      ...options,
      show: false,
      // macOS would push it below its menu bar.
      enableLargerThanScreen: !hasFrame,
      roundedCorners: hasFrame,
      webPreferences: {
        preload: bridge,
        devTools,
        sandbox: true,
        contextIsolation: true,
        // It would fetch its dictionaries from a server.
        spellcheck: false,
      },
    });
    this.native = native;
    this.id = native.id;
    this.role = role;
    this.page = new ElectronPage(native.webContents, messages);
    this.#bounds = { ...native.getBounds(), width: options.width, height: options.height };
    native.on('page-title-updated', (event) => event.preventDefault());
    const events: NodeJS.EventEmitter = native;
    for (const name of nativeEvents) events.on(name, () => this.#announce(name));
    // It is told of every page that loads while the window is hidden.
    native.once('ready-to-show', () => this.emit('ready-to-show'));
    open.add(this);
    native.once('closed', () => open.delete(this));
  }

  show(): void {
    this.#show((native) => {
      if (native.isMinimized()) native.restore();
      native.show();
      comeForward();
    });
  }

  showInactive(): void {
    this.#show((native) => native.showInactive());
  }

  hide(): void {
    this.#do((native) => {
      native.hide();
      if (this.#isShown) this.#announce('hide');
      this.#isShown = false;
    });
  }

  focus(): void {
    this.#do((native) => {
      native.focus();
      comeForward();
    });
  }

  close(): void {
    this.#do((native) => native.close());
  }

  destroy(): void {
    this.#do((native) => native.destroy());
  }

  isVisible(): boolean {
    return this.#isShown && !this.isDestroyed();
  }

  isFocused(): boolean {
    return !this.isDestroyed() && this.native.isFocused();
  }

  isDestroyed(): boolean {
    return this.native.isDestroyed();
  }

  /** What the screen made of the wish is forgotten, or a window that is only moved would grow with each step. */
  getBounds(): Rectangle {
    if (this.isDestroyed()) return this.#bounds;
    const bounds = this.native.getBounds();
    const sides = ['x', 'y', 'width', 'height'] as const;
    const isRounded = sides.every((side) => Math.abs(bounds[side] - this.#bounds[side]) <= rounding);
    return isRounded ? { ...this.#bounds } : bounds;
  }

  setBounds(bounds: Rectangle): void {
    this.#do((native) => {
      this.#bounds = whole(bounds);
      native.setBounds(this.#bounds);
    });
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ ...this.getBounds(), x, y });
  }

  setTitle(title: string): void {
    this.#do((native) => native.setTitle(title));
  }

  getTitle(): string {
    return this.isDestroyed() ? '' : this.native.getTitle();
  }

  setAlwaysOnTop(on: boolean, level: TopLevel = 'floating'): void {
    this.#level = on ? level : null;
    this.#do((native) => native.setAlwaysOnTop(on, level));
  }

  setVisibleOnAllWorkspaces(on: boolean, options?: { visibleOnFullScreen?: boolean }): void {
    // The application is of the right type already, and windows blink while that changes.
    this.#do((native) => native.setVisibleOnAllWorkspaces(on, { ...options, skipTransformProcessType: true }));
  }

  setIgnoreMouseEvents(ignore: boolean, options?: { forward?: boolean }): void {
    this.#do((native) => native.setIgnoreMouseEvents(ignore, options));
  }

  setSimpleFullScreen(on: boolean): void {
    if (isMac) this.#do((native) => native.setSimpleFullScreen(on));
  }

  isSimpleFullScreen(): boolean {
    return isMac && !this.isDestroyed() && this.native.isSimpleFullScreen();
  }

  popUpMenu(items: MenuItem[]): void {
    this.#do((window) => menuOf(items).popup({ window }));
  }

  #show(show: (native: BrowserWindow) => void): void {
    this.#do((native) => {
      show(native);
      if (!this.#isShown) this.#announce('show');
      this.#isShown = true;
      // Some systems have a single level above all others, where the last to come lies on top.
      if (this.#level !== 'floating') return;
      for (const other of open) if (other.#level === 'screen-saver' && other.isVisible()) other.native.moveTop();
    });
  }

  /** Electron throws when a window is gone, and the application need not know that yet. */
  #do(order: (native: BrowserWindow) => void): void {
    if (!this.native.isDestroyed()) order(this.native);
  }

  /** Events come after the call that caused them, as they do from a window manager. */
  #announce(event: keyof WindowEvents): void {
    queueMicrotask(() => this.emit(event));
  }
}
