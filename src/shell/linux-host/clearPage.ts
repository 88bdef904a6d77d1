import Gdk from 'gi://Gdk?version=3.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import cairo from 'cairo';
import system from 'system';
import type { Point, Rectangle } from '../desktop.ts';
import { intersection, sameRectangle } from './geometry.ts';
import { pause } from './pause.ts';
import { readSnapshot } from './pictures.ts';

/** Pictures that are replaced stay in memory until the next collection. So much of them may wait for it. */
const waste = { bytes: 8 * 1024 * 1024, pictures: 8 };

function regionOf({ x, y, width, height }: Rectangle): cairo.Region {
  const region = new cairo.Region();
  region.unionRectangle({ x, y, width, height });
  return region;
}

/** A picture that stands in for a part of the page. */
export interface Cover {
  surface: cairo.Surface;
  place: Rectangle;
  /** Where it lies on a larger surface. Such a picture is clear in part, and the page is seen through it. */
  from?: Point;
}

/** A change of the page is usually drawn by then. */
const patience = 40;
/** As long as a busy page may need for it. */
const longPatience = 500;

/**
 * Shows a page that is partly clear. WebKit paints each change over what was there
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
  #hidden = false;
  /** It is to be seen with the next picture. */
  #appears = false;
  #cover: Cover | undefined;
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

  /** Where something is to be seen, of the page or over it. */
  get drawn(): cairo.Region {
    const { width, height } = this.#everything;
    const shape = new cairo.ImageSurface(cairo.Format.A8, width, height);
    this.#paint(new cairo.Context(shape));
    this.#countWaste(shape);
    return Gdk.cairo_region_create_from_surface(shape);
  }

  /** Draws a corner once more, which changes nothing there. */
  drawTrace(): void {
    this.#display(regionOf({ x: 0, y: 0, width: 1, height: 1 }));
  }

  /** The window is clear from now on, until `show`. */
  hide(): void {
    this.#hidden = true;
    this.#cover = undefined;
    this.#display(regionOf(this.#everything));
  }

  /** Settles when all that the page has drawn by now can be seen. */
  show(): Promise<void> {
    this.#appears = true;
    return this.#takeNow(this.#everything);
  }

  /** Shows this instead of what the page has drawn there. */
  cover(cover: Cover | undefined): void {
    const before = this.#cover;
    if (this.#hidden || before === cover) return;
    this.#cover = cover;
    if (cover) this.#display(regionOf(cover.place));
    if (before && !(cover && sameRectangle(cover.place, before.place))) this.#display(regionOf(before.place));
  }

  /** The cover goes when the page has changed under it. */
  async uncoverWithNext(): Promise<void> {
    const cover = this.#cover;
    await Promise.race([this.#nextPicture(), pause(longPatience)]);
    if (this.#cover === cover) this.cover(undefined);
  }

  /** A copy of what is seen there after the next change of the page, which may be none. */
  async copyNext(place: Rectangle): Promise<cairo.Surface> {
    const isDrawn = await Promise.race([this.#nextPicture().then(() => true), pause(patience)]);
    if (!isDrawn) await this.#takeNow(place);
    return this.#copy(this.#hidden ? undefined : this.#picture, place);
  }

  /** A copy of what the page has there, also where nobody can see it. */
  async copyUnseen(place: Rectangle): Promise<cairo.Surface> {
    const picture = await this.#snapshot(WebKit2.SnapshotRegion.FULL_DOCUMENT);
    const end = this.#view.get_scale_factor() * (place.y + place.height);
    if (picture && picture.getHeight() < end) throw new Error('The page ends before');
    const copy = this.#copy(picture, place);
    // Nothing refers any more to the picture of the whole page, which is as large as a dozen others.
    void pause(0).then(() => system.gc());
    return copy;
  }

  /** Lies where the screen is drawn: from there it is shown at a tenth of the cost. */
  #copy(picture: cairo.Surface | undefined, { x, y, width, height }: Rectangle): cairo.Surface {
    const window = this.#view.get_toplevel().get_window();
    if (!window || !picture) throw new Error('Nothing can be seen');
    const copy = window.create_similar_surface(cairo.Content.COLOR_ALPHA, width, height);
    const context = new cairo.Context(copy);
    context.setSourceSurface(picture, -x, -y);
    context.paint();
    context.$dispose();
    return copy;
  }

  get #everything(): Rectangle {
    return { x: 0, y: 0, width: this.#view.get_allocated_width(), height: this.#view.get_allocated_height() };
  }

  #nextPicture(): Promise<void> {
    return new Promise((resolve) => this.#waiting.push(resolve));
  }

  #takeNow(place: Rectangle): Promise<void> {
    const taken = this.#nextPicture();
    this.#change(place);
    return taken;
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
    void this.#snapshot(WebKit2.SnapshotRegion.VISIBLE).then((picture) => {
      this.#busy = false;
      if (appears) this.#hidden = false;
      if (picture) {
        this.#picture = picture;
        this.#display(changed);
        this.#changedPicture();
      }
      for (const done of waiting) done();
      this.#take();
    });
  }

  #snapshot(region: number): Promise<cairo.ImageSurface | undefined> {
    const { TRANSPARENT_BACKGROUND, INCLUDE_SELECTION_HIGHLIGHTING } = WebKit2.SnapshotOptions;
    const options = TRANSPARENT_BACKGROUND | INCLUDE_SELECTION_HIGHLIGHTING;
    return new Promise((resolve) =>
      this.#view.get_snapshot(region, options, null, (view, result) => {
        const picture = readSnapshot(view, result) ?? undefined;
        const scale = this.#view.get_scale_factor();
        picture?.setDeviceScale(scale, scale);
        if (picture) this.#countWaste(picture);
        resolve(picture);
      }),
    );
  }

  #countWaste(picture: cairo.ImageSurface): void {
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
    const cover = picture && this.#cover;
    context.setOperator(picture ? cairo.Operator.SOURCE : cairo.Operator.CLEAR);
    if (!cover || cover.from || !this.#isCovered(context, cover)) {
      if (picture) context.setSourceSurface(picture, 0, 0);
      context.paint();
    }
    if (cover) {
      const { x, y, width, height } = cover.place;
      const { from } = cover;
      if (from) context.setOperator(cairo.Operator.OVER);
      context.setSourceSurface(cover.surface, x - (from?.x ?? 0), y - (from?.y ?? 0));
      context.rectangle(x, y, width, height);
      context.fill();
    }
    context.$dispose();
  }

  /** The page's own picture would have to be sent to the screen first. */
  #isCovered(context: cairo.Context, { place }: Cover): boolean {
    const [, drawn] = Gdk.cairo_get_clip_rectangle(context);
    const covered = intersection(drawn, place);
    return covered !== null && sameRectangle(covered, drawn);
  }
}
