/** What main and the desktop host may ask of each other. */

import type {
  Display,
  Point,
  Rectangle,
  SchemePrivileges,
  SchemeRequest,
  TopLevel,
  WindowOptions,
} from '../desktop.ts';

/** All that makes a window what it is; a host that starts anew builds every window from this. */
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

export interface HostCalls {
  addScheme(scheme: string, privileges: SchemePrivileges): void;
  cursor(): Point;

  createWindow(id: number, options: WindowOptions, state: WindowState): void;
  /** `turn` counts the changes; reports about the window carry the last one that they know. */
  changeWindow(id: number, turn: number, change: Partial<WindowState>): void;
  focusWindow(id: number): void;
  /** As if the user closed it. */
  closeWindow(id: number): void;
  destroyWindow(id: number): void;

  loadPage(id: number, url: string): void;
  reloadPage(id: number): void;
  /** A text for the bridge of the page, as JSON. */
  tellPage(id: number, message: string): void;
}

export interface MainCalls {
  ready(displays: Displays): void;
  windowMoved(id: number, turn: number, bounds: Rectangle): void;
  windowFocused(id: number, focused: boolean): void;
  windowClosed(id: number): void;
  /** The page can be shown. */
  windowReady(id: number): void;

  pageLoaded(id: number, url: string, error: string | null): void;
  pageGone(id: number, reason: string): void;
  pageSaid(id: number, message: string): void;
  mayNavigate(id: number, url: string): boolean;
  serve(request: SchemeRequest): Promise<SchemeReply>;
}
