import GLib from 'gi://GLib?version=2.0';
import type Gtk from 'gi://Gtk?version=3.0';
import cairo from 'cairo';
import type { ClearPage } from './clearPage.ts';
import { difference } from './drawing.ts';
import { pause } from './pause.ts';
import type { WindowState } from './protocol.ts';
import { allButCorner, lookUnderPointer } from './windowManager.ts';

/** Milliseconds until the input region follows a change of the picture. */
const reshaped = 200;
/** Milliseconds until a compositor has received a new region. Some apply it with the next drawing. */
const noted = 50;
/** Changes of up to so many pixels are ignored: the pet makes them when it breathes. */
const breath = 500;

/**
 * Sets which part of a transparent window takes the pointer, in a Wayland session. For a window that lets clicks through
 * and still wants to know of the pointer, that is whatever is drawn: only there does the system tell where it is.
 */
export class InputRegion {
  readonly #window: Gtk.Window;
  readonly #page: ClearPage;
  #mouse: WindowState['mouse'] = 'taken';
  #region = new cairo.Region();
  #timer: number | null = null;

  constructor(window: Gtk.Window, page: ClearPage) {
    this.#window = window;
    this.#page = page;
    // Not only with the next picture: until then, clicks would fall through where the window has grown.
    window.connect('size-allocate', () => {
      if (this.#mouse === 'taken') this.#renew();
    });
  }

  set(mouse: WindowState['mouse']): void {
    this.#mouse = mouse;
    this.#apply(this.#wanted);
  }

  /** Call it for each new picture of the page. */
  follow(): void {
    if (this.#mouse !== 'forwarded' || this.#timer !== null) return;
    this.#timer = GLib.timeout_add(GLib.PRIORITY_DEFAULT, reshaped, () => {
      this.#timer = null;
      this.#renew();
      return GLib.SOURCE_REMOVE;
    });
  }

  stop(): void {
    if (this.#timer !== null) GLib.source_remove(this.#timer);
  }

  #renew(): void {
    const wanted = this.#wanted;
    if (difference(wanted, this.#region) > breath) this.#apply(wanted);
  }

  get #wanted(): cairo.Region {
    if (this.#mouse === 'taken') return allButCorner(this.#window);
    return this.#mouse === 'forwarded' ? this.#page.drawn : new cairo.Region();
  }

  #apply(region: cairo.Region): void {
    this.#region = region;
    this.#window.input_shape_combine_region(region);
    void pause(noted).then(() => {
      this.#page.drawTrace();
      lookUnderPointer(this.#window);
    });
  }
}
