/*
 * Creates windows, numbers them and keeps each one in a map until its `closed` event. The map
 * serves lookups by id, placing framed windows anew and rebuilding the windows in the host. When
 * the last entry goes, the owner is told through `allClosed`.
 */
import type { DesktopWindow, Rectangle, WindowOptions, Windows } from '../desktop.ts';
import type { PageMessages } from '../pageMessages.ts';
import type { HostProcess } from './hostProcess.ts';
import { LinuxWindow } from './window.ts';

export interface LinuxWindowsGiven {
  host: HostProcess;
  messages: PageMessages;
  /** Bounds of a new window. */
  place(options: WindowOptions): Rectangle;
  allClosed(): void;
}

export class LinuxWindows implements Windows {
  readonly #given: LinuxWindowsGiven;
  readonly #windows = new Map<number, LinuxWindow>();
  #lastId = 0;

  constructor(given: LinuxWindowsGiven) {
    this.#given = given;
  }

  create(options: WindowOptions): DesktopWindow {
    const { host, messages, place, allClosed } = this.#given;
    const bounds = place(options);
    // Ids start at 1 and are not reused after a window closes.
    const window = new LinuxWindow({ id: ++this.#lastId, options, bounds, host, messages });
    this.#windows.set(window.id, window);
    window.on('closed', () => {
      // Must come before the size check, or the last window would still count itself.
      this.#windows.delete(window.id);
      if (!this.#windows.size) allClosed();
    });
    return window;
  }

  /** Places all framed windows anew after a change of the scale. The application places the others itself. */
  fit(place: (bounds: Rectangle) => Rectangle): void {
    for (const window of this.#windows.values()) if (window.hasFrame) window.setBounds(place(window.getBounds()));
  }

  get(id: number): LinuxWindow | undefined {
    return this.#windows.get(id);
  }

  restore(): void {
    // Rebuilds under the same ids, each window sending its stored state.
    for (const window of this.#windows.values()) window.build();
  }
}
