/**
 * Stand-in for the parts of Electron that the application uses, without a screen. As the documentation says, most of
 * them throw before the app is ready, and it is not ready until the main script has run to its end.
 */

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { later, mustBeWhole, needsMac, needsReady, state } from './electronWindow.ts';

export { BrowserWindow } from './electronWindow.ts';

/** Electron sets this to the folder with the files that a package adds to the application. */
Object.assign(process, { resourcesPath: process.env.ELECTRON_RESOURCES ?? homedir() });

interface Item {
  label?: string;
  click?: () => void;
}

/** Everything on the desktop but the windows, for tests to look at and change. */
export const desk = {
  pointer: { x: 0, y: 0 },
  display: {
    id: 7,
    bounds: { x: 0, y: 0, width: 1280, height: 800 },
    workArea: { x: 0, y: 0, width: 1280, height: 800 },
    scaleFactor: 1,
    rotation: 0,
  },
  tray: undefined as Tray | undefined,
  notification: undefined as Notification | undefined,
  shortcuts: new Map<string, () => void>(),
  pressEscape: () => {},
};

/** Emits an event that listeners can prevent. Returns false when one did. */
function isLetPass(source: EventEmitter, name: string): boolean {
  let isHeld = false;
  source.emit(name, {
    preventDefault() {
      isHeld = true;
    },
  });
  return !isHeld;
}

class CommandLine {
  readonly #switches = new Map<string, string>();

  /** Takes the place of an earlier value. Chromium has read them all when the app is ready. */
  appendSwitch(name: string, value = ''): void {
    if (state.isReady) throw new Error(`--${name} comes too late`);
    this.#switches.set(name, value);
  }

  getSwitchValue(name: string): string {
    return this.#switches.get(name) ?? '';
  }
}

class App extends EventEmitter {
  readonly isPackaged = false;
  readonly name = 'vantrel-pal';
  readonly commandLine = new CommandLine();
  readonly #ready = Promise.withResolvers<void>();
  readonly #paths: Record<string, string> = {
    appData: join(homedir(), 'AppData'),
    userData: join(homedir(), 'AppData/vantrel-pal'),
    logs: join(homedir(), 'AppData/vantrel-pal/logs'),
    exe: process.execPath,
    home: homedir(),
  };
  /** Tests replace this, or it would end their process. */
  end = (code: number): void => process.exit(code);

  whenReady(): Promise<void> {
    return this.#ready.promise;
  }

  /** Makes the app ready. Called when the main script has run to its end. */
  begin(): void {
    state.isReady = true;
    state.allClosed = () => this.emit('window-all-closed');
    this.#ready.resolve();
  }

  getVersion(): string {
    return '0.5.0';
  }

  getLocale(): string {
    needsReady('app');
    return 'en-US';
  }

  getPreferredSystemLanguages(): string[] {
    return [this.getLocale()];
  }

  getPath(name: string): string {
    return this.#paths[name] ?? join(homedir(), name);
  }

  setPath(name: string, path: string): void {
    if (!existsSync(path)) throw new Error(`Failed to set path: ${path}`);
    this.#paths[name] = path;
  }

  requestSingleInstanceLock(): boolean {
    return true;
  }

  getLoginItemSettings(): { openAtLogin: boolean } {
    return { openAtLogin: false };
  }

  setAppUserModelId(): void {
    needsReady('app');
  }

  setActivationPolicy(): void {
    needsMac('app.setActivationPolicy');
  }

  focus(): void {}

  quit(): void {
    if (!isLetPass(this, 'before-quit')) return;
    for (const window of state.windows) window.destroy();
    if (isLetPass(this, 'will-quit')) this.end(0);
  }

  exit(code: number): void {
    this.end(code);
  }
}

export const app = new App();

/** Electron forbids even `on` before the app is ready. */
class LateEmitter extends EventEmitter {
  readonly #name: string;

  constructor(name: string) {
    super();
    this.#name = name;
  }

  override on(event: string, listener: (...details: unknown[]) => void): this {
    needsReady(this.#name);
    return super.on(event, listener);
  }
}

class Screen extends LateEmitter {
  getPrimaryDisplay() {
    needsReady('screen');
    return structuredClone(desk.display);
  }

  getAllDisplays() {
    return [this.getPrimaryDisplay()];
  }

  getDisplayNearestPoint(point: object) {
    mustBeWhole(point);
    return this.getPrimaryDisplay();
  }

  getDisplayMatching(rectangle: object) {
    mustBeWhole(rectangle);
    return this.getPrimaryDisplay();
  }

  getCursorScreenPoint() {
    return { ...desk.pointer };
  }
}

export const screen = new Screen('screen');
export const powerMonitor = new LateEmitter('powerMonitor');

export const session = {
  get defaultSession() {
    needsReady('session');
    return {
      setPermissionRequestHandler() {},
      setPermissionCheckHandler() {},
      registerPreloadScript: ({ filePath }: { filePath: string }) => state.preloads.push(filePath),
    };
  },
};

export const protocol = {
  registerSchemesAsPrivileged(schemes: { scheme: string }[]): void {
    if (state.isReady) throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
    // A second list takes the place of the first.
    state.schemes = new Map(schemes.map(({ scheme }) => [scheme, undefined]));
  },
  handle(scheme: string, handler: (request: Request) => Response | Promise<Response>): void {
    needsReady('protocol');
    if (!state.schemes.has(scheme)) throw new Error(`${scheme} has no privileges`);
    state.schemes.set(scheme, handler);
  },
};

export const net = {
  async fetch(url: string): Promise<Response> {
    const path = fileURLToPath(url);
    if (!existsSync(path)) throw new Error('net::ERR_FILE_NOT_FOUND');
    return new Response(readFileSync(path));
  },
};

const open = <Answer>(cancelled: Answer): Promise<Answer> =>
  new Promise((resolve) => {
    desk.pressEscape = () => resolve(cancelled);
  });

export const dialog = {
  showMessageBox: (...given: { cancelId?: number }[]) => open({ response: given.at(-1)?.cancelId ?? 0 }),
  showSaveDialog: () => open({ canceled: true, filePath: '' }),
  showOpenDialog: () => open({ canceled: true, filePaths: [] }),
};

export const Menu = {
  buildFromTemplate: (items: Item[]) => ({ items, popup() {} }),
  setApplicationMenu() {},
};

export class Tray extends EventEmitter {
  menu: { items: Item[] } = { items: [] };

  constructor(image: object) {
    super();
    needsReady('Tray');
    if (!image) throw new TypeError('Argument must be a file path or a NativeImage');
    desk.tray = this;
  }

  setToolTip(): void {}

  setTitle(): void {
    needsMac('tray.setTitle');
  }

  setContextMenu(menu: { items: Item[] }): void {
    this.menu = menu;
  }

  destroy(): void {}
}

export const nativeImage = {
  createEmpty: () => ({}),
  createFromBuffer(buffer: unknown): object {
    if (!Buffer.isBuffer(buffer)) throw new TypeError('buffer must be a node Buffer');
    return {};
  },
};

export const clipboard = { async writeText() {} };

export const shell = { openExternal: async () => {}, openPath: async () => '', showItemInFolder() {} };

export const globalShortcut = {
  register(accelerator: string, pressed: () => void): boolean {
    needsReady('globalShortcut');
    if (desk.shortcuts.has(accelerator)) return false;
    desk.shortcuts.set(accelerator, pressed);
    return true;
  },
  unregister: (accelerator: string) => void desk.shortcuts.delete(accelerator),
};

export class Notification extends EventEmitter {
  static isSupported(): boolean {
    return true;
  }

  show(): void {
    needsReady('Notification');
    desk.notification = this;
  }

  close(): void {
    later(() => this.emit('close', {}));
  }
}

const key = randomBytes(32);

function seal(text: string): Buffer {
  needsReady('safeStorage');
  const nonce = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', key, nonce);
  const sealed = Buffer.concat([cipher.update(text), cipher.final()]);
  return Buffer.concat([Buffer.from('v10'), nonce, cipher.getAuthTag(), sealed]);
}

function unseal(sealed: unknown): string {
  needsReady('safeStorage');
  if (!Buffer.isBuffer(sealed)) throw new TypeError('Expected the first argument to be a buffer');
  if (sealed.toString('latin1', 0, 3) !== 'v10') throw new Error('Error while decrypting the ciphertext');
  const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(3, 15), { authTagLength: 16 });
  decipher.setAuthTag(sealed.subarray(15, 31));
  return Buffer.concat([decipher.update(sealed.subarray(31)), decipher.final()]).toString();
}

export const safeStorage = {
  isEncryptionAvailable: () => state.isReady,
  encryptString: seal,
  decryptString: unseal,
  isAsyncEncryptionAvailable: async () => state.isReady,
  encryptStringAsync: async (text: string) => seal(text),
  decryptStringAsync: async (sealed: unknown) => ({ result: unseal(sealed), shouldReEncrypt: false }),
};
