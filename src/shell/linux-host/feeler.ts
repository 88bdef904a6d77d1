import GLib from 'gi://GLib?version=2.0';
import type Gtk from 'gi://Gtk?version=3.0';
import cairo from 'cairo';
import type { ClearPage } from './clearPage.ts';
import { pause } from './pause.ts';
import { lookUnderPointer } from './pointerTarget.ts';
import type { WindowState } from './protocol.ts';
import { difference } from './regions.ts';

/** So much later, what takes the pointer has the shape of what is drawn. */
const reshaped = 200;
/** By then a compositor has heard of a new shape, and takes note of it with the next drawing. */
const noted = 50;
/** As many pixels as the outline moves over when the pet breathes. */
const breath = 500;

/** Mutter forgets the later shapes of a window that has once taken the pointer everywhere. */
const allButCorner = new cairo.Region();
allButCorner.unionRectangle({ x: 1, y: 0, width: 10_000, height: 1 });
allButCorner.unionRectangle({ x: 0, y: 1, width: 10_000, height: 10_000 });

/** In a Wayland session, lets what is drawn in a clear window feel the pointer also while clicks are let through. */
export class Feeler {
  readonly #window: Gtk.Window;
  readonly #page: ClearPage;
  #mouse: WindowState['mouse'] = 'taken';
  #felt = new cairo.Region();
  #reshaping: number | null = null;

  constructor(window: Gtk.Window, page: ClearPage) {
    this.#window = window;
    this.#page = page;
  }

  set(mouse: WindowState['mouse']): void {
    this.#mouse = mouse;
    this.#feel(mouse === 'taken' ? allButCorner : mouse === 'forwarded' ? this.#page.drawn : new cairo.Region());
  }

  /** To be called for each picture of the page. */
  follow(): void {
    if (this.#mouse !== 'forwarded' || this.#reshaping !== null) return;
    this.#reshaping = GLib.timeout_add(GLib.PRIORITY_DEFAULT, reshaped, () => {
      this.#reshaping = null;
      const { drawn } = this.#page;
      if (this.#mouse === 'forwarded' && difference(drawn, this.#felt) > breath) this.#feel(drawn);
      return GLib.SOURCE_REMOVE;
    });
  }

  stop(): void {
    if (this.#reshaping !== null) GLib.source_remove(this.#reshaping);
  }

  #feel(region: cairo.Region): void {
    this.#felt = region;
    this.#window.input_shape_combine_region(region);
    void pause(noted).then(() => {
      this.#page.drawTrace();
      lookUnderPointer(this.#window);
    });
  }
}
