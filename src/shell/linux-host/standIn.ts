import Gdk from 'gi://Gdk?version=3.0';
import Gtk from 'gi://Gtk?version=3.0';
import cairo from 'cairo';
import type { Point, Rectangle } from '../desktop.ts';
import { toGtk } from './density.ts';
import { paintNow, regionOf } from './drawing.ts';
import { pause } from './pause.ts';
import { makeTransparent } from './transparent.ts';

/** Milliseconds until a compositor usually shows a change, and between two looks at the screen after that. */
const usual = 25;
const moment = 8;
/** The most looks at the screen for each wait. Where it cannot be read, nothing tells when to stop: a few have to do. */
const moments = { unwatched: 4, watched: 60, leaving: 25 };
/** Whether changes can be seen by reading the screen. Not every compositor allows it; the first picture shows it. */
let isWatchable: boolean | undefined;
/** Opacity that nobody can see. */
const trace = 0.03;

/** The colour of a pixel on the screen. Undefined beyond its edge. */
function colourAt({ x, y }: Point): number[] | undefined {
  const pixel = Gdk.pixbuf_get_from_window(Gdk.get_default_root_window(), x, y, 1, 1);
  return pixel ? [...pixel.get_pixels()].slice(0, 3) : undefined;
}

/** Waits until the pixel has another colour than before, for so many looks at most. */
async function changes(place: Point, before: number[] | undefined, patience: number): Promise<boolean> {
  for (let left = patience; left > 0; left--) {
    if (colourAt(place)?.some((part, index) => part !== before?.[index])) return true;
    await pause(moment);
  }
  return false;
}

/** A picture of a part of a window, in a click-through popup over that part. */
export class StandIn {
  readonly #popup = new Gtk.Window({ type: Gtk.WindowType.POPUP });
  readonly #corner: Point;
  readonly #before: number[] | undefined;
  readonly #picture: cairo.Surface;
  #part: Rectangle;

  /** `bounds` are those of the window. */
  constructor(window: Gtk.Window, bounds: Rectangle, part: Rectangle) {
    this.#part = part;
    const { x, y, width, height } = toGtk(part);
    const origin = toGtk(bounds);
    this.#corner = { x, y };
    this.#before = colourAt(this.#corner);
    const pixels = Gdk.pixbuf_get_from_window(window.get_window()!, x - origin.x, y - origin.y, width, height);
    this.#picture = pixels
      ? Gdk.cairo_surface_create_from_pixbuf(pixels, window.get_scale_factor(), null)
      : new cairo.ImageSurface(cairo.Format.A8, 1, 1);
    const isDark = (this.#before?.[1] ?? 0) < 128;
    const paint = (context: cairo.Context) => {
      context.setOperator(cairo.Operator.SOURCE);
      context.setSourceSurface(this.#picture, 0, 0);
      context.paint();
      // Changes the colour of the corner by a trace: when the screen shows that, the picture is there.
      context.setOperator(cairo.Operator.OVER);
      context.setSourceRGBA(Number(isDark), Number(isDark), Number(isDark), trace);
      context.rectangle(0, 0, 1, 1);
      context.fill();
      context.$dispose();
    };
    makeTransparent(this.#popup);
    this.#popup.connect('draw', (_, context: cairo.Context) => {
      paint(context);
      return true;
    });
    this.#popup.move(x, y);
    this.#popup.resize(width, height);
    this.#popup.input_shape_combine_region(new cairo.Region());
    this.#popup.show();
    // Not with the next frame: until then the popup would show whatever the screen had there last.
    paintNow(this.#popup.get_window()!, regionOf({ x: 0, y: 0, width, height }), paint);
  }

  /** Settles when the picture is on the screen. */
  async whenSeen(): Promise<void> {
    await pause(usual);
    const hasTime = this.#before && isWatchable !== false;
    const isSeen = await changes(this.#corner, this.#before, hasTime ? moments.watched : moments.unwatched);
    if (isSeen) isWatchable = true;
    else if (hasTime) isWatchable ??= false;
  }

  /** Draws its picture into a clear window with these bounds, at the same place of the screen. */
  drawInto(bounds: Rectangle, context: cairo.Context): void {
    const [corner, origin] = [toGtk(this.#part), toGtk(bounds)];
    context.setOperator(cairo.Operator.OVER);
    context.setSourceSurface(this.#picture, corner.x - origin.x, corner.y - origin.y);
    context.paint();
  }

  moveBy(x: number, y: number): void {
    this.#part = { ...this.#part, x: this.#part.x + x, y: this.#part.y + y };
    const corner = toGtk(this.#part);
    this.#popup.move(corner.x, corner.y);
  }

  /** Settles when the picture has left the screen. Before that, the next one would take this change for its own trace. */
  async leave(): Promise<void> {
    const corner = toGtk(this.#part);
    const last = colourAt(corner);
    this.destroy();
    if (isWatchable) await changes(corner, last, moments.leaving);
  }

  destroy(): void {
    this.#popup.destroy();
  }
}
