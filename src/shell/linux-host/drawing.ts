import type Gdk from 'gi://Gdk?version=3.0';
import cairo from 'cairo';
import type { Rectangle } from '../desktop.ts';

export function regionOf({ x, y, width, height }: Rectangle): cairo.Region {
  const region = new cairo.Region();
  region.unionRectangle({ x, y, width, height });
  return region;
}

/** The number of pixels that belong to only one of the regions. */
export function difference(one: cairo.Region, other: cairo.Region): number {
  const either = new cairo.Region();
  either.union(one);
  either.xor(other);
  let pixels = 0;
  for (let index = 0; index < either.numRectangles(); index++) {
    const { width, height } = either.getRectangle(index);
    pixels += width * height;
  }
  return pixels;
}

/** Paints at once, without waiting for GTK's next frame. */
export function paintNow(window: Gdk.Window, part: cairo.Region, paint: (context: cairo.Context) => void): void {
  const frame = window.begin_draw_frame(part);
  paint(frame.get_cairo_context());
  window.end_draw_frame(frame);
}
