import Gdk from 'gi://Gdk?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import type Gtk from 'gi://Gtk?version=3.0';
import type { Rectangle, Size, WindowOptions } from '../desktop.ts';
import { followScale, fromGtk, toGtk } from './density.ts';
import { sameRectangle, sameSize } from './geometry.ts';
import { limitSize } from './windowLimits.ts';

/** Milliseconds without a move after which a window rests, and its place is read. */
const settled = 100;
/** Milliseconds that a busy window manager may need to place a window. */
const obeyed = 1000;
/** Milliseconds after which a window manager has usually resized a window. */
const rescaled = 200;

interface PlacementGiven {
  window: Gtk.Window;
  options: WindowOptions;
  bounds: Rectangle;
  /** Whether the window is about to get yet another place or size. */
  isChanging(): boolean;
  /** The user or the window manager has moved the window. */
  moved(bounds: Rectangle): void;
}

/** Gives a window its place and size, whatever GTK and the window manager make of it, and tells when somebody else does. */
export class Placement {
  readonly #window: Gtk.Window;
  readonly #given: PlacementGiven;
  #bounds: Rectangle;
  #placedAt = 0;
  /** The last size in GTK's pixels. It is not set again with each of sixty moves a second. */
  #size: Size | undefined;
  #settling: number | null = null;
  #rescaling: number | null = null;
  #movedAt = 0;

  constructor(given: PlacementGiven) {
    const { window, bounds } = given;
    this.#window = window;
    this.#given = given;
    this.#bounds = bounds;
    for (const change of ['map-event', 'configure-event'])
      window.connect(change, () => {
        this.#settle();
        return false;
      });
    followScale(window, () => this.to(this.#bounds));
    window.connect('notify::scale-factor', () => this.#rescale());
  }

  to(bounds: Rectangle): void {
    this.#bounds = bounds;
    this.#placedAt = Date.now();
    const place = toGtk(bounds);
    const hasSize = this.#size && sameSize(this.#size, place);
    if (!hasSize) {
      // Some window managers take a window as large as the display for full screen. Only strict limits make it small again.
      const isFull = ((this.#window.get_window()?.get_state() ?? 0) & Gdk.WindowState.FULLSCREEN) !== 0;
      limitSize(this.#window, this.#given.options, place, isFull ? undefined : this.#size);
      // Place and size in one step: between two, some window managers would push the window back onto the screen.
      this.#stand(place);
    }
    this.#window.move(place.x, place.y);
    if (!hasSize) this.#window.resize(place.width, place.height);
    this.#size = { width: place.width, height: place.height };
  }

  /** Call it before a hidden window is shown: GTK forgets its place, and would show it where it stood before. */
  appear(bounds: Rectangle): void {
    this.to(bounds);
    this.#stand(toGtk(bounds));
  }

  stop(): void {
    for (const timer of [this.#settling, this.#rescaling]) if (timer !== null) GLib.source_remove(timer);
  }

  /** Places the X window itself, also when GTK believes that it is there already. In GTK's pixels. */
  #stand({ x, y, width, height }: Rectangle): void {
    this.#window.get_window()?.move_resize(x, y, width, height);
  }

  /**
   * After a change of the scale GTK asks for the new size by itself. But some window managers still apply the old limits
   * then, and believe from there on that the window has its new size. So this lifts the limits and asks for a slightly
   * different size, and a moment later for the right one.
   */
  #rescale(): void {
    const own = this.#window.get_window();
    if (!own || this.#rescaling !== null) return;
    const { width, height } = toGtk(this.#bounds);
    this.#placedAt = Date.now();
    own.set_geometry_hints(new Gdk.Geometry(), 0);
    own.resize(width + 1, height + 1);
    this.#rescaling = GLib.timeout_add(GLib.PRIORITY_DEFAULT, rescaled, () => {
      this.#rescaling = null;
      this.#size = undefined;
      this.to(this.#bounds);
      return GLib.SOURCE_REMOVE;
    });
  }

  /** Called for each of two hundred moves a second, so that one timer has to do for all. */
  #settle(): void {
    this.#movedAt = Date.now();
    if (this.#settling !== null) return;
    this.#settling = GLib.timeout_add(GLib.PRIORITY_DEFAULT, settled, () => {
      if (Date.now() - this.#movedAt < settled) return GLib.SOURCE_CONTINUE;
      this.#settling = null;
      // GTK does not know where a hidden window is.
      if (this.#window.get_visible() && !this.#given.isChanging()) this.#look();
      return GLib.SOURCE_REMOVE;
    });
  }

  #look(): void {
    const [x, y] = this.#window.get_position();
    const [width, height] = this.#window.get_size();
    const place = { x, y, width, height };
    const wanted = toGtk(this.#bounds);
    if (sameRectangle(place, wanted)) {
      if (this.#isMisplaced()) this.#stand(place);
    } else if (Date.now() - this.#placedAt < obeyed) {
      // GTK may hear of the old size while the new one is on its way, and then asks for the old one again.
      if (!sameSize(place, wanted)) this.#window.resize(wanted.width, wanted.height);
      this.#settle();
    } else {
      this.#bounds = fromGtk(place);
      this.#size = place;
      this.#given.moved(this.#bounds);
    }
  }

  /**
   * A window manager may move its frame without telling the window. GTK then believes the window to be in the corner of
   * the screen, and misses what is dropped on it.
   */
  #isMisplaced(): boolean {
    const own = this.#window.get_window()!;
    const [x, y] = own.get_position();
    const [, left, top] = own.get_origin();
    return x !== left || y !== top;
  }
}
