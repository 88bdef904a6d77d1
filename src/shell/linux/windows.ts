import type { DesktopWindow, Rectangle, WindowOptions, Windows } from '../desktop.ts';
import type { PageMessages } from '../pageMessages.ts';
import type { HostProcess } from './hostProcess.ts';
import { LinuxWindow } from './window.ts';

export interface LinuxWindowsOptions {
  host: HostProcess;
  messages: PageMessages;
  /** Where a new window stands. */
  place(options: WindowOptions): Rectangle;
  allClosed(): void;
}

export class LinuxWindows implements Windows {
  readonly #options: LinuxWindowsOptions;
  readonly #windows = new Map<number, LinuxWindow>();
  #lastId = 0;

  constructor(options: LinuxWindowsOptions) {
    this.#options = options;
  }

  create(options: WindowOptions): DesktopWindow {
    const { host, messages, place, allClosed } = this.#options;
    const bounds = place(options);
    const window = new LinuxWindow({ id: ++this.#lastId, options, bounds, host, messages });
    this.#windows.set(window.id, window);
    window.on('closed', () => {
      this.#windows.delete(window.id);
      if (!this.#windows.size) allClosed();
    });
    return window;
  }

  /** After a change of the scale. What has no frame is placed by the application. */
  fit(place: (bounds: Rectangle) => Rectangle): void {
    for (const window of this.#windows.values()) if (window.hasFrame) window.setBounds(place(window.getBounds()));
  }

  get(id: number): LinuxWindow | undefined {
    return this.#windows.get(id);
  }

  restore(): void {
    for (const window of this.#windows.values()) window.build();
  }
}
