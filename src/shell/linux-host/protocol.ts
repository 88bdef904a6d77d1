/** What main and the desktop host may ask of each other. */

import type {
  Display,
  FileFilter,
  MessageBoxOptions,
  Point,
  PowerEvents,
  Rectangle,
  SchemePrivileges,
  SchemeRequest,
  TopLevel,
  WindowOptions,
} from '../desktop.ts';

/** The whole state of a window. A restarted host rebuilds every window from it. */
export interface WindowState {
  bounds: Rectangle;
  title: string;
  visible: boolean;
  level: TopLevel | null;
  onAllWorkspaces: boolean;
  mouse: 'taken' | 'ignored' | 'forwarded';
}

export interface Displays {
  all: Display[];
  primary: number;
}

export interface SchemeReply {
  status: number;
  headers: Record<string, string>;
  /** In Base64. */
  body: string | null;
}

/** Null is a separator. */
export type MenuEntry = { label: string; enabled: boolean } | null;

export interface TrayState {
  /** A PNG picture in Base64. */
  icon: string;
  toolTip: string;
  /** The number of this menu. It changes whenever the entries do. */
  menu: number;
  entries: MenuEntry[];
}

export interface FileDialogOptions {
  title?: string;
  message?: string;
  defaultPath?: string;
  filters?: FileFilter[];
  createDirectory?: boolean;
}

export interface NotificationOptions {
  id?: string;
  title: string;
  body: string;
}

export interface HostCalls {
  cursor(): Point;
  addScheme(scheme: string, privileges: SchemePrivileges): void;

  createWindow(id: number, options: WindowOptions, state: WindowState): void;
  /** `turn` counts the changes. `windowMoved` carries the last one that the host knew, so that main ignores old reports. */
  changeWindow(id: number, turn: number, change: Partial<WindowState>): void;
  focusWindow(id: number): void;
  /** As if the user closed it. */
  closeWindow(id: number): void;
  destroyWindow(id: number): void;

  loadPage(id: number, url: string): void;
  reloadPage(id: number): void;
  /** For tests: the value of an expression in the page as JSON, or what it threw. */
  evaluate(id: number, expression: string): Promise<{ value?: unknown; error?: string }>;
  /** For tests: a PNG picture in Base64 of a page, or with null of the screen. */
  takePicture(id: number | null): Promise<string>;
  /** A text for the bridge of the page, as JSON. */
  tellPage(id: number, message: string): void;

  /** In the dialogs `window` is the parent, if there is one. */
  showMessageBox(window: number | null, options: MessageBoxOptions): Promise<number>;
  showSaveDialog(window: number | null, options: FileDialogOptions): Promise<string | null>;
  showOpenFolderDialog(window: number | null, options: FileDialogOptions): Promise<string | null>;
  popUpMenu(window: number, entries: MenuEntry[]): Promise<number | null>;
  hasPanel(): Promise<boolean>;
  setTray(state: TrayState | null): void;

  writeClipboard(text: string): void;
  openAddress(address: string): Promise<void>;
  openFile(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  notify(notification: number, options: NotificationOptions): void;
  closeNotification(notification: number): void;
  bindShortcut(accelerator: string): boolean;
  unbindShortcut(accelerator: string): void;
  readKey(fresh: string, mayAskUser: boolean): Promise<string | null>;
}

export interface MainCalls {
  ready(displays: Displays, hasSandbox: boolean): void;
  displaysChanged(displays: Displays): void;
  serve(request: SchemeRequest): Promise<SchemeReply>;

  windowMoved(id: number, turn: number, bounds: Rectangle): void;
  windowFocused(id: number, focused: boolean): void;
  windowClosed(id: number): void;
  /** The page can be shown. */
  windowReady(id: number): void;

  pageLoaded(id: number, url: string, error: string | null): void;
  pageGone(id: number, reason: string): void;
  /** The page does not answer any more. */
  pageHangs(id: number): void;
  pageSaid(id: number, message: string): void;
  /** The page has called `alert` or `confirm`. The answer is the index of the pressed button. */
  pageAsks(id: number, message: string, buttons: string[]): Promise<number>;
  mayNavigate(id: number, url: string): boolean;

  trayClicked(): void;
  trayChosen(menu: number, entry: number): void;
  supportsNotifications(): void;
  notificationClicked(notification: number): void;
  notificationClosed(notification: number): void;
  notificationFailed(notification: number, message: string): void;
  power(event: keyof PowerEvents): void;
  shortcutPressed(accelerator: string): void;
}
