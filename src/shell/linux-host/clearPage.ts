import Gdk from 'gi://Gdk?version=3.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import cairo from 'cairo';
import system from 'system';
import { readSnapshot } from './pictures.ts';

/** Pictures that are replaced stay in memory until the next collection. So much of them may wait for it. */
const waste = { bytes: 16 * 1024 * 1024, pictures: 8 };

/**
 * Shows a page that is partly clear. WebKit paints each change over what was there
 * before, so that everything that moves would leave a trail. This takes a picture
 * of the page after each change and shows that instead.
 */
export class ClearPage {
  readonly #view: WebKit2.WebView;
  #picture: cairo.ImageSurface | undefined;
  /** What has changed since the last picture was begun. */
  #changed: cairo.Region | undefined;
  #busy = false;
  #hidden = false;
  #waste = 0;
  #waiting: (() => void)[] = [];

  constructor(view: WebKit2.WebView) {
    this.#view = view;
    const clear = new Gdk.RGBA();
    clear.parse('rgba(0,0,0,0)');
    view.set_background_color(clear);
    view.connect('draw', (_, context: cairo.Context) => {
      const [, place] = Gdk.cairo_get_clip_rectangle(context);
      this.#paint(context);
      this.#changed ??= new cairo.Region();
      this.#changed.unionRectangle({ x: place.x, y: place.y, width: place.width, height: place.height });
      this.#take();
      return true;
    });
  }

  /** The window is clear from now on, until `show`. */
  hide(): void {
    this.#hidden = true;
    this.#display(this.#everything);
  }

  /** Settles when all that the page has drawn by now can be seen. */
  show(): Promise<void> {
    return new Promise((resolve) => {
      this.#waiting.push(resolve);
      this.#changed = this.#everything;
      this.#take();
    });
  }

  get #everything(): cairo.Region {
    const region = new cairo.Region();
    const [width, height] = [this.#view.get_allocated_width(), this.#view.get_allocated_height()];
    region.unionRectangle({ x: 0, y: 0, width, height });
    return region;
  }

  #take(): void {
    const changed = this.#changed;
    if (this.#busy || !changed) return;
    this.#busy = true;
    this.#changed = undefined;
    const waiting = this.#waiting.splice(0);
    const { TRANSPARENT_BACKGROUND, INCLUDE_SELECTION_HIGHLIGHTING } = WebKit2.SnapshotOptions;
    const options = TRANSPARENT_BACKGROUND | INCLUDE_SELECTION_HIGHLIGHTING;
    this.#view.get_snapshot(WebKit2.SnapshotRegion.VISIBLE, options, null, (view, result) => {
      this.#busy = false;
      if (waiting.length) this.#hidden = false;
      const picture = readSnapshot(view, result);
      if (picture) {
        this.#replace(picture);
        this.#display(changed);
      }
      for (const done of waiting) done();
      this.#take();
    });
  }

  #replace(picture: cairo.ImageSurface): void {
    const scale = this.#view.get_scale_factor();
    picture.setDeviceScale(scale, scale);
    this.#picture = picture;
    const bytes = picture.getWidth() * picture.getHeight() * 4;
    this.#waste += bytes;
    if (this.#waste < Math.max(waste.bytes, waste.pictures * bytes)) return;
    this.#waste = 0;
    system.gc();
  }

  /** At once, without another round of drawing, which would look like a change of the page. */
  #display(changed: cairo.Region): void {
    const window = this.#view.get_toplevel().get_window();
    if (!window || !this.#view.get_mapped()) return;
    const frame = window.begin_draw_frame(changed);
    this.#paint(frame.get_cairo_context());
    window.end_draw_frame(frame);
  }

  #paint(context: cairo.Context): void {
    const picture = this.#hidden ? undefined : this.#picture;
    context.setOperator(picture ? cairo.Operator.SOURCE : cairo.Operator.CLEAR);
    if (picture) context.setSourceSurface(picture, 0, 0);
    context.paint();
    context.$dispose();
  }
}
