/** Windows and pages of the stand-in for Electron. A page runs nothing but its preload scripts. */

import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import vm from 'node:vm';

type Place = Record<'x' | 'y' | 'width' | 'height', number>;

export const later = (run: () => void): void => void setImmediate(run);

/** Shared by all modules of the stand-in. */
export const state = {
  isReady: false,
  /** Screen pixels per application pixel. */
  scaleFactor: 1,
  preloads: [] as string[],
  schemes: new Map<string, ((request: Request) => Response | Promise<Response>) | undefined>(),
  /** From bottom to top. As on Windows, there is one always-on-top level. */
  windows: [] as BrowserWindow[],
  allClosed: () => {},
};

export function needsReady(what: string): void {
  if (!state.isReady) throw new Error(`The '${what}' module can't be used before the app 'ready' event`);
}

/** What the documentation marks as macOS only does not exist elsewhere. */
export function needsMac(name: string): void {
  if (process.platform !== 'darwin') throw new TypeError(`${name} is not a function`);
}

/** The levels of macOS, with those of its menus and of what an input method proposes. */
export const levels = {
  normal: 0,
  floating: 3,
  'modal-panel': 8,
  proposedWords: 20,
  menu: 101,
  'screen-saver': 1000,
};

/** Electron converts these numbers to 32-bit integers, and throws for fractions and -0. */
export function mustBeWhole(place: object): void {
  for (const [name, value] of Object.entries(place)) {
    if (value === (value | 0) && !Object.is(value, -0)) continue;
    throw new TypeError(`Error processing argument at index 0, conversion failure from ${name} ${value}`);
  }
}

class WebContents extends EventEmitter {
  readonly ipc = new EventEmitter();
  readonly #preload: string;
  #url = '';
  #renderer = new EventEmitter();
  #page = vm.createContext({});
  isGone = false;

  constructor(preload: string) {
    super();
    this.#preload = preload;
  }

  isDestroyed(): boolean {
    return this.isGone;
  }

  setWindowOpenHandler(): void {}

  getURL(): string {
    this.#mustLive();
    return this.#url;
  }

  async loadURL(url: string): Promise<void> {
    this.#mustLive();
    const answer = await state.schemes.get(new URL(url).protocol.slice(0, -1))?.({ method: 'GET', url } as Request);
    if (!answer?.ok) throw new Error(`ERR_FAILED (-2) loading '${url}'`);
    const [, title] = /<title>(.*)<\/title>/.exec(await answer.text()) ?? [];
    if (this.isGone) return;
    this.#url = url;
    this.#startBridge();
    this.emit('page-title-updated', title);
    this.emit('did-finish-load');
  }

  reload(): void {
    void this.loadURL(this.getURL());
  }

  send(channel: string, ...args: unknown[]): void {
    this.#mustLive();
    const renderer = this.#renderer;
    const copy = structuredClone(args);
    later(() => renderer.emit(channel, {}, ...copy));
  }

  async executeJavaScript(code: string): Promise<unknown> {
    this.#mustLive();
    return structuredClone(await vm.runInContext(code, this.#page));
  }

  #startBridge(): void {
    this.#renderer = new EventEmitter();
    const page = vm.createContext({});
    this.#page = page;
    const electron = {
      ipcRenderer: {
        on: this.#renderer.on.bind(this.#renderer),
        send: (channel: string, ...args: unknown[]) => {
          const copy = structuredClone(args);
          later(() => !this.isGone && this.ipc.emit(channel, { sender: this }, ...copy));
        },
      },
      webUtils: { getPathForFile: () => '' },
      contextBridge: {
        exposeInMainWorld(name: string, value: object): void {
          page[name] = Object.freeze(value);
        },
      },
    };
    const assign = (to: string) => this.#visit(new URL(to, this.#url).href);
    const bridge = vm.createContext({ queueMicrotask, location: { assign } });
    for (const script of [...state.preloads, this.#preload]) {
      const run = vm.runInContext(`(function (require) {${readFileSync(script, 'utf8')}\n})`, bridge);
      run((name: string) => {
        if (name !== 'electron') throw new Error(`module not found: ${name}`);
        return electron;
      });
    }
  }

  #visit(url: string): void {
    let isHeld = false;
    this.emit('will-navigate', {
      url,
      preventDefault() {
        isHeld = true;
      },
    });
    if (!isHeld) void this.loadURL(url);
  }

  #mustLive(): void {
    if (this.isGone) throw new TypeError('Object has been destroyed');
  }
}

interface Options extends Partial<Place> {
  width: number;
  height: number;
  title?: string;
  webPreferences: { preload: string };
}

const focusNow = (window: BrowserWindow | undefined) => {
  if (focused === window) return;
  const before = focused;
  focused = window;
  before?.emit('blur', {});
  window?.emit('focus', {});
};
let focused: BrowserWindow | undefined;

export class BrowserWindow extends EventEmitter {
  static #last = 0;
  readonly id = ++BrowserWindow.#last;
  readonly #webContents: WebContents;
  /** In screen pixels. */
  #place: Place;
  #title: string;
  #isVisible = false;
  #isGone = false;

  constructor({ x, y, width, height, title = 'Electron', webPreferences }: Options) {
    super();
    if (!state.isReady) throw new Error('Cannot create BrowserWindow before app is ready');
    if ((x === undefined) !== (y === undefined)) throw new Error('x and y are required together');
    this.#title = title;
    this.#place = onScreen({ x: x ?? (1280 - width) / 2, y: y ?? (800 - height) / 2, width, height });
    this.#webContents = new WebContents(webPreferences.preload);
    this.#webContents.on('page-title-updated', (next: string) => {
      let isHeld = false;
      const event = {
        preventDefault() {
          isHeld = true;
        },
      };
      this.emit('page-title-updated', event, next);
      if (!isHeld) this.#title = next;
    });
    this.#webContents.on('did-finish-load', () =>
      later(() => !this.#isVisible && !this.#isGone && this.emit('ready-to-show')),
    );
    state.windows.push(this);
  }

  get webContents(): WebContents {
    return this.#live().#webContents;
  }

  isDestroyed(): boolean {
    return this.#isGone;
  }

  show(): void {
    this.showInactive();
    this.focus();
  }

  /** Emits `show` for every call, also when the window is visible already. */
  showInactive(): void {
    this.moveTop();
    this.#isVisible = true;
    this.emit('show');
  }

  hide(): void {
    this.#live().#isVisible = false;
    this.emit('hide');
    const next = state.windows.findLast((window) => window.#isVisible && window.#hadFocus);
    if (focused === this) later(() => focusNow(next));
  }

  #hadFocus = false;

  focus(): void {
    if (!this.#live().#isVisible) return;
    this.#hadFocus = true;
    later(() => focusNow(this));
  }

  moveTop(): void {
    this.#live();
    state.windows = [...state.windows.filter((window) => window !== this), this];
  }

  close(): void {
    this.#live();
    later(() => this.destroy());
  }

  destroy(): void {
    if (this.#isGone) return;
    this.#isGone = true;
    this.#webContents.isGone = true;
    state.windows = state.windows.filter((window) => window !== this);
    if (focused === this) later(() => focusNow(undefined));
    this.emit('closed');
    if (!state.windows.length) state.allClosed();
  }

  isMinimized(): boolean {
    return !this.#live();
  }

  isFocused(): boolean {
    return this.#live() === focused;
  }

  getBounds(): Place {
    return inWindow(this.#live().#place);
  }

  setBounds(bounds: Place): void {
    mustBeWhole(bounds);
    const { x, y, width, height } = this.#live().#place;
    const next = onScreen(bounds);
    this.#place = next;
    if (next.x !== x || next.y !== y) this.emit('move');
    if (next.width !== width || next.height !== height) this.emit('resize');
  }

  setTitle(title: string): void {
    this.#live().#title = title;
  }

  getTitle(): string {
    return this.#live().#title;
  }

  /** For macOS. */
  level = levels.normal;

  setAlwaysOnTop(on: boolean, level: 'floating' | 'modal-panel' | 'screen-saver' = 'floating'): void {
    this.moveTop();
    this.level = levels[on ? level : 'normal'];
  }

  #isSimpleFullScreen = false;

  setSimpleFullScreen(on: boolean): void {
    needsMac('window.setSimpleFullScreen');
    this.#live().#isSimpleFullScreen = on;
  }

  isSimpleFullScreen(): boolean {
    needsMac('window.isSimpleFullScreen');
    return this.#live().#isSimpleFullScreen;
  }

  setVisibleOnAllWorkspaces(): void {
    this.#live();
  }

  setIgnoreMouseEvents(): void {
    this.#live();
  }

  #live(): this {
    if (this.#isGone) throw new TypeError('Object has been destroyed');
    return this;
  }
}

/** The smallest rectangle of whole pixels around the scaled one. Scaled back, it can have grown, as in Electron. */
const enclosing = ({ x, y, width, height }: Place, scale: number): Place => {
  const left = Math.floor(x * scale);
  const top = Math.floor(y * scale);
  return {
    x: left,
    y: top,
    width: Math.ceil((x + width) * scale) - left,
    height: Math.ceil((y + height) * scale) - top,
  };
};
const onScreen = (place: Place): Place => enclosing(place, state.scaleFactor);
const inWindow = (place: Place): Place => enclosing(place, 1 / state.scaleFactor);
