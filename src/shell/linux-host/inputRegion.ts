import GLib from 'gi://GLib?version=2.0';
import type Gtk from 'gi://Gtk?version=3.0';
import cairo from 'cairo';
import type { ClearPage } from './clearPage.ts';
import { difference } from './drawing.ts';
import { pause } from './pause.ts';
import { lookUnderPointer } from './pointerTarget.ts';
import type { WindowState } from './protocol.ts';

/** Milliseconds until the input region follows a change of the picture. */
const reshaped = 200;
/** Milliseconds until a compositor has received a new region. Mutter applies it with the next drawing. */
const noted = 50;
/** Changes of up to so many pixels are ignored: the pet makes them when it breathes. */
const breath = 500;

/** Once a window has taken the pointer everywhere, Mutter ignores its later regions. So one pixel is always left out. */
const allButCorner = new cairo.Region();
allButCorner.unionRectangle({ x: 1, y: 0, width: 10_000, height: 1 });
allButCorner.unionRectangle({ x: 0, y: 1, width: 10_000, height: 10_000 });

/**
 * Sets which part of a transparent window takes the pointer, in a Wayland session. For a window that lets clicks through
 * and still wants to know of the pointer, that is whatever is drawn: only there does the system tell where it is.
 */
export class InputRegion {
  readonly #window: Gtk.Window;
  readonly #page: ClearPage;
  #mouse: WindowState['mouse'] = 'taken';
  #region = new cairo.Region();
  /** Of the window when the region was set. Mutter cuts the region to it, and keeps that when the window grows. */
  #size = '';
  #timer: number | null = null;

  constructor(window: Gtk.Window, page: ClearPage) {
    this.#window = window;
    this.#page = page;
  }

  set(mouse: WindowState['mouse']): void {
    this.#mouse = mouse;
    this.#apply(mouse === 'taken' ? allButCorner : mouse === 'forwarded' ? this.#page.drawn : new cairo.Region());
  }

  /** Call it for each new picture of the page. */
  follow(): void {
    if (this.#mouse === 'ignored' || this.#timer !== null) return;
    this.#timer = GLib.timeout_add(GLib.PRIORITY_DEFAULT, reshaped, () => {
      this.#timer = null;
      if (this.#mouse === 'forwarded') {
        const { drawn } = this.#page;
        if (difference(drawn, this.#region) > breath) this.#apply(drawn);
      } else if (this.#mouse === 'taken' && this.#size !== String(this.#window.get_size())) this.#apply(allButCorner);
      return GLib.SOURCE_REMOVE;
    });
  }

  stop(): void {
    if (this.#timer !== null) GLib.source_remove(this.#timer);
  }

  #apply(region: cairo.Region): void {
    this.#region = region;
    this.#size = String(this.#window.get_size());
    this.#window.input_shape_combine_region(region);
    void pause(noted).then(() => {
      this.#page.drawTrace();
      lookUnderPointer(this.#window);
    });
  }
}
