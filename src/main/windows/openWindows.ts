import { join } from 'node:path';
import type { PayloadOf, PushChannel } from '../../shared/channels/calls.ts';
import { type WindowRole, windowKinds } from '../../shared/channels/row.ts';
import { type Channels, channels } from '../../shared/channels/table.ts';
import type { Desktop, DesktopWindow, MessageEvent, WindowOptions } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import type { PageWindows } from '../base/pageWindows.ts';

const folderOf = (url: string) => new URL('.', url).href;

/** Every window of the application. A message counts only when it comes from one of them. */
export class OpenWindows implements PageWindows {
  readonly #desktop: Pick<Desktop, 'windows'>;
  readonly #log: Log;
  readonly #bridgeFolder: string;
  readonly #developmentServer: string | undefined;
  readonly #roles = new Map<DesktopWindow, WindowRole>();

  constructor(given: {
    desktop: Pick<Desktop, 'windows'>;
    log: Log;
    bridgeFolder: string;
    /** Pages come from there instead of the build. */
    developmentServer?: string | undefined;
  }) {
    this.#desktop = given.desktop;
    this.#log = given.log;
    this.#bridgeFolder = given.bridgeFolder;
    this.#developmentServer = given.developmentServer;
  }

  open(role: WindowRole, options: Omit<WindowOptions, 'role' | 'bridge' | 'devTools'>): DesktopWindow {
    const window = this.#desktop.windows.create({
      ...options,
      role,
      bridge: join(this.#bridgeFolder, `${windowKinds[role].bridge}.js`),
      devTools: this.#developmentServer !== undefined,
    });
    this.#roles.set(window, role);
    window.on('closed', () => this.#roles.delete(window));
    this.#logErrors(window);
    window.page.guardNavigation((url) => this.#isAllowedNavigation(url, window.page.getURL()));
    return window;
  }

  async loadRendererPage(window: DesktopWindow, query: Record<string, string> = {}): Promise<void> {
    const role = this.#roles.get(window);
    if (!role) return;
    const { page } = windowKinds[role];
    if (this.#developmentServer === undefined) return window.page.loadFile(page, { query });
    const address = new URL(page, this.#developmentServer);
    for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value);
    return window.page.loadURL(address.href);
  }

  forwardRendererConsole(window: DesktopWindow, name: string): void {
    window.page.on('console-message', (text) => console.error(name, text));
  }

  /** The window of a kind that exists at most once. */
  find(role: Exclude<WindowRole, 'rest-screen'>): DesktopWindow | undefined {
    for (const [window, its] of this.#roles) if (its === role && !window.isDestroyed()) return window;
    return undefined;
  }

  count(): number {
    return this.#roles.size;
  }

  /** The window that sent a message. Undefined for a frame inside a page and for a window that has closed. */
  senderOf({ sender, fromMainFrame }: MessageEvent): { window: DesktopWindow; role: WindowRole } | undefined {
    if (!fromMainFrame) return undefined;
    for (const [window, role] of this.#roles) if (window.page === sender) return { window, role };
    return undefined;
  }

  /** Tells every open window that the table names for this push. */
  readonly push = <Name extends PushChannel>(channel: Name, payload: PayloadOf<Channels[Name]>): void => {
    const { roles } = channels[channel];
    for (const [window, role] of this.#roles) {
      if ((roles as readonly WindowRole[]).includes(role) && !window.isDestroyed()) window.page.send(channel, payload);
    }
  };

  /** Logs an error that repeats at every frame only once. */
  #logErrors({ role, page }: DesktopWindow): void {
    let last: string | undefined;
    page.on('console-message', (text, level) => {
      if (level !== 'error' || text === last) return;
      last = text;
      this.#log.logError('window.pageError', text, { role });
    });
  }

  #isAllowedNavigation(url: string, current: string): boolean {
    if (!URL.canParse(url) || !URL.canParse(current)) return false;
    if (this.#developmentServer !== undefined) return new URL(url).origin === new URL(this.#developmentServer).origin;
    return new URL(url).href.startsWith(folderOf(current));
  }
}
