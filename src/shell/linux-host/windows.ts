import type Gtk from 'gi://Gtk?version=3.0';
import type { WindowOptions } from '../desktop.ts';
import { pause } from './pause.ts';
import type { HostCalls, MainCalls, WindowState } from './protocol.ts';
import { tidyProxies } from './proxies.ts';
import type { Web } from './web.ts';
import { HostWindow } from './window.ts';
import type { Wire } from './wire.ts';

/** Milliseconds after which the process of a closed window has ended too. */
const gone = 2000;

/** All windows, by the ids that main gave them. */
export class HostWindows {
  readonly #web: Web;
  readonly #main: Wire<MainCalls, HostCalls>;
  readonly #windows = new Map<number, HostWindow>();

  constructor(web: Web, main: Wire<MainCalls, HostCalls>) {
    this.#web = web;
    this.#main = main;
  }

  get(id: number): HostWindow | undefined {
    return this.#windows.get(id);
  }

  widget(id: number | null): Gtk.Window | null {
    return (id !== null && this.#windows.get(id)?.widget) || null;
  }

  create(id: number, options: WindowOptions, state: WindowState): void {
    const main = this.#main;
    const page = this.#web.createPage(options, {
      said: (message) => main.tell('pageSaid', id, message),
      drawn: (size) => this.get(id)?.drawn(size),
      loaded: (url, error) => {
        tidyProxies();
        main.tell('pageLoaded', id, url, error);
        main.tell('windowReady', id);
      },
      gone: (reason) => main.tell('pageGone', id, reason),
      hangs: () => main.tell('pageHangs', id),
      mayNavigate: (url) => main.ask('mayNavigate', id, url),
      asks: async (message, buttons) => (await main.ask('pageAsks', id, message, buttons)) === buttons.length - 1,
    });
    const window = new HostWindow(options, state, page, {
      moved: (turn, bounds) => main.tell('windowMoved', id, turn, bounds),
      mapped: () => void (window.level && this.#orderLevels()),
      focused: (focused) => main.tell('windowFocused', id, focused),
      // The pointer may go on to a click-through window nearby, which polls it too seldom to notice soon.
      crossed: () => {
        for (const each of this.#windows.values()) each.lookForPointer();
      },
      closed: () => {
        this.#forget(id);
        main.tell('windowClosed', id);
      },
    });
    this.#windows.set(id, window);
  }

  destroy(id: number): void {
    this.#windows.get(id)?.destroy();
    this.#forget(id);
  }

  #forget(id: number): void {
    this.#windows.delete(id);
    void pause(gone).then(tidyProxies);
  }

  /**
   * X11 has a single always-on-top level, where the newest window lies on top. But a window manager keeps each window
   * above its parent: so the lower level becomes the parent of the upper one.
   */
  #orderLevels(): void {
    const all = [...this.#windows.values()];
    const lower = all.find(({ level }) => level === 'floating');
    for (const window of all) if (lower && window.level === 'screen-saver') window.stayAbove(lower);
  }
}
