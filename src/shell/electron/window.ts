import { app, BrowserWindow } from 'electron';
import { Emitter } from '../../shared/emitter.ts';
import type { DesktopWindow, MenuItem, Rectangle, TopLevel, WindowEvents, WindowOptions } from '../desktop.ts';
import type { PageMessages } from '../pageMessages.ts';
import { menuOf } from './menus.ts';
import { ElectronPage } from './page.ts';

const isMac = process.platform === 'darwin';

/** Without 'show' and 'hide': Electron also fires those when other windows cover this one, and for repeated calls. */
const nativeEvents = ['blur', 'focus', 'move', 'resize', 'unresponsive', 'closed'] as const;

/** On a screen of 125 % or 150 % Electron reports bounds that differ by up to this from those that were set. */
const rounding = 2;

/** On macOS an application without a Dock icon gets the keyboard only when it steals the focus. */
function comeForward(): void {
  if (isMac) app.focus({ steal: true });
}

/** Electron throws for fractions, and for -0. */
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
  readonly #fillsScreen: boolean;
  /** As the application set them, without rounding to the pixels of the screen. */
  #bounds: Rectangle;

  constructor({ role, bridge, devTools = false, ...options }: WindowOptions, messages: PageMessages) {
    super();
    const hasFrame = options.frame !== false;
    this.#fillsScreen = options.simpleFullscreen === true;
    const native = new BrowserWindow({
      ...options,
      show: false,
      // Otherwise macOS pushes the window below its menu bar.
      enableLargerThanScreen: !hasFrame,
      roundedCorners: hasFrame,
      webPreferences: {
        preload: bridge,
        devTools,
        sandbox: true,
        contextIsolation: true,
        // The spell checker would download dictionaries.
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
    // Electron repeats it for every page that loads while the window is hidden.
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

  /** Returns what was set unless the user changed it: with rounded bounds the window would grow at each `setPosition`. */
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
    // On macOS menus, and the words that an input method proposes, lie below the level of screen savers. A rest screen has
    // to hide them, the pet must not. It is seen above full screens all the same (`visibleOnFullScreen`).
    const isBelowMenus = isMac && level === 'screen-saver' && !this.#fillsScreen;
    this.#do((native) => native.setAlwaysOnTop(on, isBelowMenus ? 'modal-panel' : level));
  }

  setVisibleOnAllWorkspaces(on: boolean, options?: { visibleOnFullScreen?: boolean }): void {
    // The application is an accessory already, and its windows would blink while Electron changes that.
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
      // A program in full screen can push it off the top on Windows. Electron lifts it again only when something changes.
      if (this.#level && !isMac) {
        native.setAlwaysOnTop(false);
        native.setAlwaysOnTop(true, this.#level);
      }
      // Windows has a single always-on-top level, where the window that was shown last lies above the others.
      if (this.#level !== 'floating') return;
      for (const other of open) if (other.#level === 'screen-saver' && other.isVisible()) other.native.moveTop();
    });
  }

  /** Does nothing once the window is gone, where Electron would throw: the application may not have heard of it yet. */
  #do(order: (native: BrowserWindow) => void): void {
    if (!this.native.isDestroyed()) order(this.native);
  }

  /** Events come after the call that caused them, as they do from a window manager. */
  #announce(event: keyof WindowEvents): void {
    queueMicrotask(() => this.emit(event));
  }
}
