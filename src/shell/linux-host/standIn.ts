import Gdk from 'gi://Gdk?version=3.0';
import Gtk from 'gi://Gtk?version=3.0';
import cairo from 'cairo';
import type { Rectangle } from '../desktop.ts';
import { makeTransparent } from './transparent.ts';

/** A picture of a part of a window, shown where that part is. The mouse does not notice it. */
export class StandIn {
  readonly #popup = new Gtk.Window({ type: Gtk.WindowType.POPUP });
  #x: number;
  #y: number;

  constructor(window: Gtk.Window, origin: { x: number; y: number }, part: Rectangle) {
    this.#x = part.x;
    this.#y = part.y;
    const { width, height } = part;
    const picture = Gdk.pixbuf_get_from_window(
      window.get_window()!,
      part.x - origin.x,
      part.y - origin.y,
      width,
      height,
    );
    const pixel = 1 / window.get_scale_factor();
    makeTransparent(this.#popup);
    this.#popup.connect('draw', (_, context: cairo.Context) => {
      context.scale(pixel, pixel);
      context.setOperator(cairo.Operator.SOURCE);
      Gdk.cairo_set_source_pixbuf(context, picture, 0, 0);
      context.paint();
      context.$dispose();
      return true;
    });
    this.#popup.move(part.x, part.y);
    this.#popup.resize(width, height);
    this.#popup.show();
    this.#popup.input_shape_combine_region(new cairo.Region());
  }

  moveBy(x: number, y: number): void {
    this.#x += x;
    this.#y += y;
    this.#popup.move(this.#x, this.#y);
  }

  destroy(): void {
    this.#popup.destroy();
  }
}
