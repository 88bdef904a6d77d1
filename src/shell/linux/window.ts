import { Emitter } from '../../shared/emitter.ts';
import type { DesktopWindow, MenuItem, Rectangle, TopLevel, WindowEvents, WindowOptions } from '../desktop.ts';
import type { WindowState } from '../linux-host/protocol.ts';
import type { PageMessages } from '../pageMessages.ts';
import type { HostProcess } from './hostProcess.ts';
import { choose, entriesOf } from './menus.ts';
import { LinuxPage } from './page.ts';

export interface LinuxWindowGiven {
  id: number;
  options: WindowOptions;
  bounds: Rectangle;
  host: HostProcess;
  messages: PageMessages;
}

/** Keeps the state of a window as the application wants it and tells the host each change. */
export class LinuxWindow extends Emitter<WindowEvents> implements DesktopWindow {
  readonly id: number;
  readonly role: string;
  readonly page: LinuxPage;
  readonly #options: WindowOptions;
  readonly #host: HostProcess;
  readonly #state: WindowState;
  /** Counts the changes that the host was told. */
  #turn = 0;
  #focused = false;
  #destroyed = false;
  #isReady = false;

  constructor({ id, options, bounds, host, messages }: LinuxWindowGiven) {
    super();
    this.id = id;
    this.role = options.role;
    this.page = new LinuxPage({ windowId: id, host, messages });
    this.#options = options;
    this.#host = host;
    this.#state = { bounds, title: options.title, visible: false, level: null, onAllWorkspaces: false, mouse: 'taken' };
    this.build();
  }

  get hasFrame(): boolean {
    return this.#options.frame ?? true;
  }

  /** Creates the window in the host, also in a new host after a restart. */
  build(): void {
    this.#host.tell('createWindow', this.id, this.#options, this.#state);
    this.page.restore();
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    if (this.#change({ visible: true })) this.#announce('show');
  }

  hide(): void {
    if (this.#change({ visible: false })) this.#announce('hide');
  }

  focus(): void {
    if (!this.#destroyed) this.#host.tell('focusWindow', this.id);
  }

  close(): void {
    if (!this.#destroyed) this.#host.tell('closeWindow', this.id);
  }

  destroy(): void {
    if (!this.#destroyed) this.#host.tell('destroyWindow', this.id);
    this.closed();
  }

  isVisible(): boolean {
    return this.#state.visible && !this.#destroyed;
  }

  isFocused(): boolean {
    return this.#focused;
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  getBounds(): Rectangle {
    return { ...this.#state.bounds };
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    const before = this.#state.bounds;
    if (this.#change({ bounds: { x, y, width, height } })) this.#announceBounds(before);
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ ...this.#state.bounds, x, y });
  }

  setTitle(title: string): void {
    this.#change({ title });
  }

  getTitle(): string {
    return this.#state.title;
  }

  setAlwaysOnTop(on: boolean, level: TopLevel = 'floating'): void {
    this.#change({ level: on ? level : null });
  }

  setVisibleOnAllWorkspaces(on: boolean): void {
    this.#change({ onAllWorkspaces: on });
  }

  setIgnoreMouseEvents(ignore: boolean, options?: { forward?: boolean }): void {
    this.#change({ mouse: ignore ? (options?.forward ? 'forwarded' : 'ignored') : 'taken' });
  }

  setSimpleFullScreen(): void {}

  isSimpleFullScreen(): boolean {
    return false;
  }

  popUpMenu(items: MenuItem[]): void {
    this.#host.ask('popUpMenu', this.id, entriesOf(items)).then(
      (entry) => choose(items, entry),
      () => {},
    );
  }

  // What the host reports.

  /** Called for every page that is loaded, also after a restart of the host. Only the first counts. */
  ready(): void {
    if (!this.#isReady) this.emit('ready-to-show');
    this.#isReady = true;
  }

  /** `turn` is the last change that the host had carried out: a report from before the newest one is outdated. */
  moved(turn: number, bounds: Rectangle): void {
    if (turn < this.#turn || this.#destroyed) return;
    const before = this.#state.bounds;
    this.#state.bounds = bounds;
    this.#announceBounds(before);
  }

  focusChanged(focused: boolean): void {
    if (focused === this.#focused || this.#destroyed) return;
    this.#focused = focused;
    this.emit(focused ? 'focus' : 'blur');
  }

  closed(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#focused = false;
    this.#announce('closed');
  }

  /** False when nothing has changed. */
  #change(change: Partial<WindowState>): boolean {
    const differs = Object.entries(change).some(
      ([name, value]) => JSON.stringify(value) !== JSON.stringify(this.#state[name as keyof WindowState]),
    );
    if (!differs || this.#destroyed) return false;
    Object.assign(this.#state, change);
    this.#host.tell('changeWindow', this.id, ++this.#turn, change);
    return true;
  }

  #announceBounds(before: Rectangle): void {
    const { x, y, width, height } = this.#state.bounds;
    if (x !== before.x || y !== before.y) this.#announce('move');
    if (width !== before.width || height !== before.height) this.#announce('resize');
  }

  /** Events come after the call that caused them, as they do from a window manager. */
  #announce(event: 'show' | 'hide' | 'move' | 'resize' | 'closed'): void {
    queueMicrotask(() => this.emit(event));
  }
}
