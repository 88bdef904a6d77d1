/**
 * Wraps a desktop for a test, which then sees and does what otherwise only a user
 * could: what was shown is recorded, dialogs take prepared answers, and links
 * are noted instead of opened.
 */

import { chooseItem } from './chooseItem.ts';
import type { Desktop, DesktopWindow, Dialog, MenuItem } from './desktop.ts';

export type DialogAnswer = number | string | null;
export type MenuName = 'tray' | 'context';

/** What was shown since the last `takeShown`. Only the tray menu stays. */
export interface Shown {
  dialogs: object[];
  notifications: object[];
  opened: string[];
  clipboard: string | null;
  trayMenu: MenuItem[];
  contextMenu: MenuItem[];
}

const nothing = (trayMenu: MenuItem[]): Shown => ({
  dialogs: [],
  notifications: [],
  opened: [],
  clipboard: null,
  trayMenu,
  contextMenu: [],
});

export class Witness {
  /** The desktop that the application gets. */
  readonly desktop: Desktop;
  readonly windows: DesktopWindow[] = [];
  readonly clickThrough = new Set<DesktopWindow>();
  readonly #answers: DialogAnswer[] = [];
  #shown = nothing([]);
  #contextMenu: MenuItem[] = [];

  constructor(real: Desktop) {
    this.desktop = {
      ...real,
      windows: { create: (options) => this.#watch(real.windows.create(options)) },
      dialog: this.#dialogs(real.dialog),
      notifications: {
        isSupported: () => real.notifications.isSupported(),
        show: (options) => {
          this.#shown.notifications.push(options);
          return real.notifications.show(options);
        },
      },
      tray: {
        isShown: () => real.tray.isShown(),
        create: (icon) => {
          const tray = real.tray.create(icon);
          const setContextMenu = tray.setContextMenu.bind(tray);
          tray.setContextMenu = (items) => {
            this.#shown.trayMenu = items;
            setContextMenu(items);
          };
          return tray;
        },
      },
      clipboard: {
        writeText: (text) => {
          this.#shown.clipboard = text;
          real.clipboard.writeText(text);
        },
      },
      shell: {
        openExternal: async (url) => void this.#open(url),
        openPath: async (path) => this.#open(path),
        showItemInFolder: (path) => void this.#open(path),
      },
    };
  }

  /** The next dialog gets this answer instead of being shown. */
  answerDialog(answer: DialogAnswer): void {
    this.#answers.push(answer);
  }

  takeShown(): Shown {
    const shown = this.#shown;
    this.#shown = nothing(shown.trayMenu);
    return shown;
  }

  chooseMenu(menu: MenuName, label: string): boolean {
    return chooseItem(menu === 'tray' ? this.#shown.trayMenu : this.#contextMenu, label);
  }

  #open(address: string): string {
    this.#shown.opened.push(address);
    return '';
  }

  #watch(window: DesktopWindow): DesktopWindow {
    this.windows.push(window);
    window.on('closed', () => this.windows.splice(this.windows.indexOf(window), 1));
    const popUpMenu = window.popUpMenu.bind(window);
    window.popUpMenu = (items) => {
      this.#contextMenu = items;
      this.#shown.contextMenu = items;
      popUpMenu(items);
    };
    const setIgnoreMouseEvents = window.setIgnoreMouseEvents.bind(window);
    window.setIgnoreMouseEvents = (ignore, options) => {
      if (ignore) this.clickThrough.add(window);
      else this.clickThrough.delete(window);
      setIgnoreMouseEvents(ignore, options);
    };
    return window;
  }

  #dialogs(real: Dialog): Dialog {
    /** The prepared answer; undefined when there is none and the real dialog is shown. */
    const takeAnswer = (options: object): DialogAnswer | undefined => {
      this.#shown.dialogs.push(options);
      return this.#answers.shift();
    };
    const path = (answer: DialogAnswer) => (typeof answer === 'string' ? answer : null);
    return {
      async showMessageBox(window, options) {
        const answer = takeAnswer(options);
        if (answer === undefined) return real.showMessageBox(window, options);
        return typeof answer === 'number' ? answer : (options.cancelId ?? 0);
      },
      async showSaveDialog(window, options) {
        const answer = takeAnswer(options);
        return answer === undefined ? real.showSaveDialog(window, options) : path(answer);
      },
      async showOpenFolderDialog(window, options) {
        const answer = takeAnswer(options);
        return answer === undefined ? real.showOpenFolderDialog(window, options) : path(answer);
      },
    };
  }
}
