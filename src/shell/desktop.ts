/**
 * All that the application may ask of a desktop. Names and behaviour follow
 * Electron's documented API, so that the adapter to it stays short.
 *
 * Getters that answer at once (bounds, visibility, displays) read state that the
 * desktop keeps up to date; commands are carried out in order.
 * `on` returns the function that removes the listener.
 * All lengths are device-independent pixels.
 */

import type { Off } from '../shared/emitter.ts';
import type { Point, Rectangle, Size } from '../shared/geometry.ts';
import type { ConsoleLevel } from '../shared/pageMessages.ts';
import type { ShortcutWorks } from '../shared/values.ts';

export interface Emits<Events extends Record<string, unknown[]>> {
  on<Name extends keyof Events>(event: Name, listener: (...details: Events[Name]) => void): Off;
}

/** An event whose consequence a listener can prevent. */
export interface Preventable {
  preventDefault(): void;
}

export type { Point, Rectangle, Size };

export interface Desktop {
  readonly app: App;
  readonly screen: Screen;
  readonly windows: Windows;
  readonly ipc: Ipc;
  readonly protocol: Protocol;
  readonly dialog: Dialog;
  readonly tray: Trays;
  readonly clipboard: Clipboard;
  readonly shell: Shell;
  readonly safeStorage: SafeStorage;
  readonly powerMonitor: Emits<PowerEvents>;
  readonly globalShortcut: GlobalShortcut;
  readonly notifications: Notifications;
  readonly utilityProcess: UtilityProcesses;
  readonly autoUpdater: AutoUpdater;
}

// ---------------------------------------------------------------- application

export type FolderName = 'userData' | 'logs' | 'appData' | 'desktop' | 'downloads' | 'home' | 'exe';

export type AppEvents = {
  /** Another launch was refused the single-instance lock; this one should come forward. */
  'second-instance': [];
  'window-all-closed': [];
  /** A request to quit. Whoever prevents it calls `quit` again when ready. */
  'before-quit': [event: Preventable];
  /** The quit can no longer be prevented. */
  'will-quit': [];
  /** The user asked for the application again (macOS: a click on its dock icon). */
  activate: [];
};

export interface App extends Emits<AppEvents> {
  readonly isPackaged: boolean;
  /** Arguments of this launch, without the executable and the script. */
  readonly arguments: readonly string[];
  /** With these variables our own executable (`getPath('exe')`) runs a script, as Node does. */
  readonly scriptModeEnvironment: Readonly<Record<string, string>>;
  whenReady(): Promise<void>;
  getVersion(): string;
  getLocale(): string;
  /** In order of preference; tags may carry "-" or "_". */
  getPreferredSystemLanguages(): string[];
  /** The zone as it is now, also when the user changed it while the application runs. */
  getSystemTimeZone(): string;
  getPath(name: FolderName): string;
  /** Before `whenReady` only. */
  setPath(name: 'userData' | 'logs', path: string): void;
  /** The folder with `resources`, `out` and, unless packaged, `src`. */
  getAppPath(): string;
  requestSingleInstanceLock(): boolean;
  /** Whether pages run in a sandbox, and on Linux the processes of plugins too. Some systems forbid it. */
  hasSandbox(): boolean;
  getLoginItemSettings(): { openAtLogin: boolean };
  setLoginItemSettings(settings: { openAtLogin: boolean }): void;
  quit(): void;
  /** Ends at once: no events, no questions. */
  exit(code: number): void;
}

// -------------------------------------------------------------------- screen

export interface Display {
  /** A whole number that stays the same while the display is attached. */
  id: number;
  bounds: Rectangle;
  workArea: Rectangle;
  scaleFactor: number;
  /** Clockwise, in degrees. */
  rotation: number;
}

export type DisplayMetric = 'bounds' | 'workArea' | 'scaleFactor' | 'rotation';

export type ScreenEvents = {
  'display-added': [display: Display];
  'display-removed': [display: Display];
  'display-metrics-changed': [display: Display, changed: DisplayMetric[]];
};

export interface Screen extends Emits<ScreenEvents> {
  /** In a stable order. */
  getAllDisplays(): Display[];
  getPrimaryDisplay(): Display;
  getDisplayNearestPoint(point: Point): Display;
  /** The display that shares the largest area with the rectangle, else the nearest. */
  getDisplayMatching(rectangle: Rectangle): Display;
  /** Asks the system each time. */
  getCursorScreenPoint(): Promise<Point>;
}

// ------------------------------------------------------------------- windows

/** Two always-on-top levels: 'screen-saver' lies above 'floating' and above full-screen applications. */
export type TopLevel = 'floating' | 'screen-saver';

export interface WindowOptions {
  /** The purpose of the window, such as "pet" or "settings". Logs and tests name it so. */
  role: string;
  /** Absolute path of the script that runs before those of the page, in an isolated world. */
  bridge: string;
  /** Only `setTitle` changes it: the title of the page is ignored. */
  title: string;
  width: number;
  height: number;
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  transparent?: boolean;
  /** This and the switches down to `focusable` are true by default. */
  frame?: boolean;
  hasShadow?: boolean;
  resizable?: boolean;
  movable?: boolean;
  minimizable?: boolean;
  maximizable?: boolean;
  fullscreenable?: boolean;
  /** false: a click on the window leaves the focus where it is. */
  focusable?: boolean;
  /** macOS: full screen without a space of its own. */
  simpleFullscreen?: boolean;
  skipTaskbar?: boolean;
  /** #rrggbb; shown before the page has drawn. */
  backgroundColor?: string;
  /** Hides the menu bar until Alt is pressed. */
  autoHideMenuBar?: boolean;
  /** The click that activates the window also reaches the page (macOS; elsewhere always so). */
  acceptFirstMouse?: boolean;
  /** macOS: leave the window out of Mission Control. */
  hiddenInMissionControl?: boolean;
  devTools?: boolean;
}

export type WindowEvents = {
  /** The first page is drawn. Not repeated for later ones: the user may have hidden the window. */
  'ready-to-show': [];
  show: [];
  hide: [];
  blur: [];
  focus: [];
  /** `move` and `resize` also follow the changes that the application makes. */
  move: [];
  resize: [];
  unresponsive: [];
  closed: [];
};

export interface Windows {
  /** Windows are created hidden. */
  create(options: WindowOptions): DesktopWindow;
}

export interface DesktopWindow extends Emits<WindowEvents> {
  readonly id: number;
  readonly role: string;
  readonly page: Page;
  show(): void;
  /** Shows without taking the focus. */
  showInactive(): void;
  hide(): void;
  focus(): void;
  /** As if the user closed it. */
  close(): void;
  /** Gone at once; `closed` still fires. */
  destroy(): void;
  isVisible(): boolean;
  isFocused(): boolean;
  isDestroyed(): boolean;
  getBounds(): Rectangle;
  /** At once, without animation. Also for windows that the user cannot resize, and for places partly off the screen. */
  setBounds(bounds: Rectangle): void;
  setPosition(x: number, y: number): void;
  setTitle(title: string): void;
  getTitle(): string;
  setAlwaysOnTop(on: boolean, level?: TopLevel): void;
  setVisibleOnAllWorkspaces(on: boolean, options?: { visibleOnFullScreen?: boolean }): void;
  /**
   * true: clicks and file drags go to what lies below. With `forward` the page
   * keeps getting mouse moves, and a leave when the pointer leaves the window.
   */
  setIgnoreMouseEvents(ignore: boolean, options?: { forward?: boolean }): void;
  /** macOS only. Elsewhere it does nothing, and `isSimpleFullScreen` is false. */
  setSimpleFullScreen(on: boolean): void;
  isSimpleFullScreen(): boolean;
  /** A context menu at the pointer. */
  popUpMenu(items: MenuItem[]): void;
}

export type PageEvents = {
  'did-finish-load': [];
  'console-message': [text: string, level: ConsoleLevel];
  'render-process-gone': [reason: string];
};

export interface Page extends Emits<PageEvents> {
  /** A page of the packaged renderer folder, by file name ("settings.html"). Rejects when it cannot be loaded. */
  loadFile(file: string, options?: { query?: Record<string, string> }): Promise<void>;
  /** The development server; unpackaged runs only. */
  loadURL(url: string): Promise<void>;
  reload(): void;
  getURL(): string;
  /** Navigation and redirects that the guard refuses are cancelled. New windows and embedded views are always refused. */
  guardNavigation(isAllowed: (url: string) => boolean): void;
  send(channel: string, ...payload: unknown[]): void;
}

// ------------------------------------------------------------------ messages

export interface MessageEvent {
  /** The page that sent the message. */
  sender: Page;
  fromMainFrame: boolean;
}

export interface Ipc {
  /** A request with one answer. What the handler throws rejects the caller with its message. */
  handle(channel: string, handler: (event: MessageEvent, ...args: unknown[]) => unknown): Off;
  /** One-way messages, in the order in which they were sent. */
  on(channel: string, listener: (event: MessageEvent, ...args: unknown[]) => void): Off;
}

// ------------------------------------------------------------ private scheme

export interface SchemePrivileges {
  standard?: boolean;
  secure?: boolean;
  supportFetchAPI?: boolean;
  stream?: boolean;
}

export interface SchemeRequest {
  method: string;
  url: string;
}

export interface SchemeAnswer {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | null;
}

export interface Protocol {
  /** Before `whenReady` only. */
  registerSchemesAsPrivileged(schemes: { scheme: string; privileges: SchemePrivileges }[]): void;
  /** The desktop adds the header that lets our pages read such pictures back from a canvas. */
  handle(scheme: string, handler: (request: SchemeRequest) => SchemeAnswer | Promise<SchemeAnswer>): void;
}

// ------------------------------------------------------------ dialogs, menus

export interface MessageBoxOptions {
  type: 'none' | 'info' | 'warning' | 'error' | 'question';
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId?: number;
  /** The answer to Escape and to a closed box. */
  cancelId?: number;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface Dialog {
  /** The index of the pressed button. Modal to the window when there is one. */
  showMessageBox(window: DesktopWindow | null, options: MessageBoxOptions): Promise<number>;
  /**
   * The chosen path, or null. A `defaultPath` without a folder is one in the user's documents. A name gets the extension
   * of the first filter unless it has that of any.
   */
  showSaveDialog(
    window: DesktopWindow | null,
    options: { title?: string; defaultPath?: string; filters?: FileFilter[] },
  ): Promise<string | null>;
  showOpenFolderDialog(
    window: DesktopWindow | null,
    options: { title?: string; message?: string; defaultPath?: string; createDirectory?: boolean },
  ): Promise<string | null>;
}

export type MenuItem = { type: 'separator' } | { label: string; enabled?: boolean; click?: () => void };

export interface Trays {
  create(iconPng: Uint8Array): Tray;
  /** Whether the desktop shows tray icons: not all do. */
  isShown(): Promise<boolean>;
}

export type TrayEvents = { click: [] };

export interface Tray extends Emits<TrayEvents> {
  setToolTip(text: string): void;
  /** macOS only; does nothing elsewhere. */
  setTitle(text: string): void;
  setContextMenu(items: MenuItem[]): void;
  destroy(): void;
}

export interface Clipboard {
  writeText(text: string): void;
}

export interface Shell {
  openExternal(url: string): Promise<void>;
  /** The error message, or "" on success. */
  openPath(path: string): Promise<string>;
  showItemInFolder(path: string): void;
}

// ----------------------------------------------------------- system services

/** Methods with "Async" in their name may let the system ask the user to unlock its secret store. The others never do. */
export interface SafeStorage {
  /** False also while the store is locked. */
  isEncryptionAvailable(): boolean;
  /** Like `isEncryptionAvailable`, but checks the store again: the user may have unlocked it for another program. */
  isOpen(): Promise<boolean>;
  encryptString(text: string): Uint8Array;
  decryptString(sealed: Uint8Array): string;
  isAsyncEncryptionAvailable(): Promise<boolean>;
  encryptStringAsync(text: string): Promise<Uint8Array>;
  /** `shouldReEncrypt`: the text was encrypted with an outdated key or method, and should be encrypted again. */
  decryptStringAsync(sealed: Uint8Array): Promise<{ result: string; shouldReEncrypt: boolean }>;
}

export type PowerEvents = {
  suspend: [];
  resume: [];
  'lock-screen': [];
  'unlock-screen': [];
};

export interface GlobalShortcut {
  /** "CommandOrControl+Alt+L" */
  register(accelerator: string, pressed: () => void): Promise<ShortcutWorks>;
  unregister(accelerator: string): void;
}

export type NotificationEvents = {
  click: [];
  close: [];
  failed: [message: string];
};

export interface Notification extends Emits<NotificationEvents> {
  close(): void;
}

export interface Notifications {
  isSupported(): boolean;
  /** Replaces an earlier notification with the same `id`. */
  show(options: { id?: string; title: string; body: string }): Notification;
}

export type UtilityProcessEvents = {
  spawn: [];
  /** Undefined when the process wrote something that is not JSON. */
  message: [message: unknown];
  exit: [code: number];
  error: [error: Error];
};

export interface UtilityProcess extends Emits<UtilityProcessEvents> {
  /** Undefined until it has spawned and after it has exited. */
  readonly pid: number | undefined;
  /** JSON data, up to 16 MiB. The process reads and writes messages as lines on file descriptor 3. */
  postMessage(message: unknown): void;
  kill(): boolean;
}

export interface UtilityProcesses {
  /** Starts a Node process with exactly this environment and no standard streams. In a sandbox it can read only `cwd`. */
  fork(
    script: string,
    args: string[],
    options: { serviceName: string; cwd: string; env: Record<string, string>; execArgv?: string[] },
  ): UtilityProcess;
}

export interface UpdateInfo {
  version: string;
  releaseNotes?: string | { version: string; note: string | null }[] | null;
}

export interface DownloadProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

export type AutoUpdaterEvents = {
  'checking-for-update': [];
  'update-available': [info: UpdateInfo];
  'update-not-available': [info: UpdateInfo];
  'download-progress': [progress: DownloadProgress];
  'update-downloaded': [info: UpdateInfo];
  error: [error: Error];
};

export interface AutoUpdater extends Emits<AutoUpdaterEvents> {
  autoDownload: boolean;
  /** Installs at `will-quit`, so not when a quit was prevented. */
  autoInstallOnAppQuit: boolean;
  checkForUpdates(): Promise<void>;
  quitAndInstall(): void;
}
