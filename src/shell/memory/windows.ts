import { Emitter } from '../../shared/emitter.ts';
import { chooseItem } from '../chooseItem.ts';
import type { DesktopWindow, MenuItem, Rectangle, TopLevel, WindowEvents, WindowOptions, Windows } from '../desktop.ts';
import type { DisplayList } from '../displayList.ts';
import type { PageMessages } from '../pageMessages.ts';
import { MemoryPage } from './page.ts';

interface MemoryWindowsGiven {
  screen: DisplayList;
  messages: PageMessages;
  allClosed(): void;
}

export class MemoryWindows implements Windows {
  /** In the order of their creation. */
  readonly open: MemoryWindow[] = [];
  readonly #given: MemoryWindowsGiven;
  #lastId = 0;
  /** The windows that had the focus, the latest at the end. */
  #order: MemoryWindow[] = [];
  #focused: MemoryWindow | undefined;

  constructor(given: MemoryWindowsGiven) {
    this.#given = given;
  }

  create(options: WindowOptions): MemoryWindow {
    const { screen, messages, allClosed } = this.#given;
    const window = new MemoryWindow({
      id: ++this.#lastId,
      options,
      bounds: screen.place(options),
      page: new MemoryPage(messages),
      desk: this,
    });
    this.open.push(window);
    window.on('closed', () => {
      this.open.splice(this.open.indexOf(window), 1);
      if (!this.open.length) allClosed();
    });
    return window;
  }

  /** The newest window of this role. */
  find(role: string): MemoryWindow {
    const window = this.open.findLast((one) => one.role === role);
    if (!window) throw new Error(`There is no ${role} window`);
    return window;
  }

  /** Gives the focus to a window, or, as a click on the desktop does, to none. */
  setFocus(window: MemoryWindow | undefined): void {
    const before = this.#focused;
    if (before === window) return;
    this.#focused = window;
    if (window) this.#order = [...this.#order.filter((one) => one !== window), window];
    queueMicrotask(() => {
      before?.emit('blur');
      window?.emit('focus');
    });
  }

  /** Gives the focus of a window that goes to the one that had it before. Those without a place in the taskbar are skipped. */
  passFocusOn(from: MemoryWindow): void {
    if (!this.hasFocus(from)) return;
    this.setFocus(this.#order.findLast((one) => one !== from && one.isVisible() && !one.options.skipTaskbar));
  }

  hasFocus(window: MemoryWindow): boolean {
    return this.#focused === window;
  }
}

export class MemoryWindow extends Emitter<WindowEvents> implements DesktopWindow {
  readonly id: number;
  readonly role: string;
  readonly options: WindowOptions;
  readonly page: MemoryPage;
  /** Null for an ordinary window. */
  level: TopLevel | null = null;
  onAllWorkspaces = false;
  mouse: 'taken' | 'ignored' | 'forwarded' = 'taken';
  /** The last menu that popped up over the window. */
  contextMenu: MenuItem[] = [];
  readonly #desk: MemoryWindows;
  #bounds: Rectangle;
  #title: string;
  #visible = false;
  #destroyed = false;

  constructor(given: { id: number; options: WindowOptions; bounds: Rectangle; page: MemoryPage; desk: MemoryWindows }) {
    super();
    this.id = given.id;
    this.role = given.options.role;
    this.options = given.options;
    this.page = given.page;
    this.#title = given.options.title;
    this.#bounds = given.bounds;
    this.#desk = given.desk;
    const stop = this.page.on('did-finish-load', () => {
      stop();
      this.#announce('ready-to-show');
    });
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    this.#toggle(true);
  }

  hide(): void {
    this.#toggle(false);
  }

  focus(): void {
    if (this.isVisible() && this.options.focusable !== false) this.#desk.setFocus(this);
  }

  close(): void {
    this.destroy();
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#desk.passFocusOn(this);
    this.#destroyed = true;
    this.#announce('closed');
  }

  isVisible(): boolean {
    return this.#visible && !this.#destroyed;
  }

  isFocused(): boolean {
    return this.#desk.hasFocus(this);
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  getBounds(): Rectangle {
    return { ...this.#bounds };
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    if (this.#destroyed) return;
    const before = this.#bounds;
    this.#bounds = { x, y, width, height };
    if (x !== before.x || y !== before.y) this.#announce('move');
    if (width !== before.width || height !== before.height) this.#announce('resize');
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ ...this.#bounds, x, y });
  }

  setTitle(title: string): void {
    this.#title = title;
  }

  getTitle(): string {
    return this.#title;
  }

  setAlwaysOnTop(on: boolean, level: TopLevel = 'floating'): void {
    this.level = on ? level : null;
  }

  setVisibleOnAllWorkspaces(on: boolean): void {
    this.onAllWorkspaces = on;
  }

  setIgnoreMouseEvents(ignore: boolean, options?: { forward?: boolean }): void {
    this.mouse = ignore ? (options?.forward ? 'forwarded' : 'ignored') : 'taken';
  }

  setSimpleFullScreen(): void {}

  isSimpleFullScreen(): boolean {
    return false;
  }

  popUpMenu(items: MenuItem[]): void {
    this.contextMenu = items;
  }

  /** False when the last context menu has no such item, or a grey one. */
  chooseMenu(label: string): boolean {
    return chooseItem(this.contextMenu, label);
  }

  #toggle(visible: boolean): void {
    if (visible === this.#visible || this.#destroyed) return;
    this.#visible = visible;
    this.#announce(visible ? 'show' : 'hide');
    if (!visible) this.#desk.passFocusOn(this);
  }

  /** Events come after the call that caused them, as they do from a window manager. */
  #announce(event: 'ready-to-show' | 'show' | 'hide' | 'move' | 'resize' | 'closed'): void {
    queueMicrotask(() => this.emit(event));
  }
}
