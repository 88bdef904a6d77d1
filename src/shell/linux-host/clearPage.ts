import Gdk from 'gi://Gdk?version=3.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import cairo from 'cairo';
import system from 'system';
import type { Rectangle } from '../desktop.ts';
import { paintNow, regionOf } from './drawing.ts';
import { takeSnapshot } from './pictures.ts';

/** Replaced pictures stay in memory until a garbage collection. Once both of these are exceeded, it is started. */
const waste = { bytes: 8 * 1024 * 1024, pictures: 8 };

/**
 * Shows a page with transparent parts. WebKit paints each change over what was there
 * before, so that everything that moves would leave a trail. This takes a picture
 * of the page after each change and shows that instead.
 */
export class ClearPage {
  readonly #view: WebKit2.WebView;
  readonly #changedPicture: () => void;
  #picture: cairo.ImageSurface | undefined;
  /** What has changed since the last picture was begun. */
  #changed: cairo.Region | undefined;
  #busy = false;
  /** Drawn in place of the page while that is hidden. */
  #instead: ((context: cairo.Context) => void) | undefined;
  /** The next picture ends what `hide` has begun. */
  #appears = false;
  /** Paints the page on white, for a window that cannot be half transparent. */
  isOnWhite = false;
  #waste = 0;
  #waiting: (() => void)[] = [];

  constructor(view: WebKit2.WebView, changedPicture: () => void) {
    this.#view = view;
    this.#changedPicture = changedPicture;
    const clear = new Gdk.RGBA();
    clear.parse('rgba(0,0,0,0)');
    view.set_background_color(clear);
    view.connect('draw', (_, context: cairo.Context) => {
      const [, place] = Gdk.cairo_get_clip_rectangle(context);
      this.#drawUnseen();
      this.#paint(context);
      this.#change(place);
      return true;
    });
  }

  /** Since version 2.54 WebKit renders nothing more until its own drawing of the last change has run. */
  #drawUnseen(): void {
    const context = new cairo.Context(new cairo.ImageSurface(cairo.Format.A8, 1, 1));
    this.#view.vfunc_draw(context);
    context.$dispose();
  }

  /** Call it when the page has changed outside of the window's shape, where GTK draws nothing. */
  renew(): void {
    this.#drawUnseen();
    this.#change(this.#everything);
  }

  /** The region where the page is not transparent. */
  get drawn(): cairo.Region {
    const { width, height } = this.#everything;
    const shape = new cairo.ImageSurface(cairo.Format.A8, width, height);
    this.#paint(new cairo.Context(shape), false);
    this.#countWaste(shape);
    return Gdk.cairo_region_create_from_surface(shape);
  }

  /** Draws a corner again, which changes nothing there: Mutter applies a new input region only with the next drawing. */
  drawTrace(): void {
    this.#display(regionOf({ x: 0, y: 0, width: 1, height: 1 }));
  }

  /** The window shows what `instead` draws, or nothing, until `show`. */
  hide(instead: (context: cairo.Context) => void = () => {}): void {
    this.#instead = instead;
    this.#display(regionOf(this.#everything));
  }

  /** Settles when all that the page has drawn by now can be seen. */
  show(): Promise<void> {
    this.#appears = true;
    const shown = new Promise<void>((resolve) => this.#waiting.push(resolve));
    this.#change(this.#everything);
    return shown;
  }

  get #everything(): Rectangle {
    return { x: 0, y: 0, width: this.#view.get_allocated_width(), height: this.#view.get_allocated_height() };
  }

  #change({ x, y, width, height }: Rectangle): void {
    this.#changed ??= new cairo.Region();
    this.#changed.unionRectangle({ x, y, width, height });
    this.#take();
  }

  #take(): void {
    const changed = this.#changed;
    if (this.#busy || !changed) return;
    this.#busy = true;
    this.#changed = undefined;
    const waiting = this.#waiting.splice(0);
    const appears = this.#appears;
    this.#appears = false;
    void takeSnapshot(this.#view, WebKit2.SnapshotOptions.INCLUDE_SELECTION_HIGHLIGHTING).then((picture) => {
      this.#busy = false;
      if (appears) this.#instead = undefined;
      if (picture) {
        const scale = this.#view.get_scale_factor();
        picture.setDeviceScale(scale, scale);
        this.#countWaste(picture);
        this.#picture = picture;
        this.#display(changed);
        this.#changedPicture();
      }
      for (const done of waiting) done();
      this.#take();
    });
  }

  #countWaste(picture: cairo.ImageSurface): void {
    const bytes = picture.getWidth() * picture.getHeight() * 4;
    this.#waste += bytes;
    if (this.#waste < Math.max(waste.bytes, waste.pictures * bytes)) return;
    this.#waste = 0;
    system.gc();
  }

  /** Paints without GTK's `draw` signal, which would look like a change of the page. */
  #display(changed: cairo.Region): void {
    const window = this.#view.get_toplevel().get_window();
    if (window && this.#view.get_mapped()) paintNow(window, changed, (context) => this.#paint(context));
  }

  #paint(context: cairo.Context, isOnWhite = this.isOnWhite): void {
    const picture = this.#instead ? undefined : this.#picture;
    context.setOperator(picture ? cairo.Operator.SOURCE : cairo.Operator.CLEAR);
    if (picture) context.setSourceSurface(picture, 0, 0);
    context.paint();
    this.#instead?.(context);
    if (isOnWhite) {
      context.setOperator(cairo.Operator.DEST_OVER);
      context.setSourceRGBA(1, 1, 1, 1);
      context.paint();
    }
    context.$dispose();
  }
}
