import type Gdk from 'gi://Gdk?version=3.0';
import cairo from 'cairo';
import type { Rectangle } from '../desktop.ts';

export function regionOf({ x, y, width, height }: Rectangle): cairo.Region {
  const region = new cairo.Region();
  region.unionRectangle({ x, y, width, height });
  return region;
}

/** Paints at once, without waiting for GTK's next frame. */
export function paintNow(window: Gdk.Window, part: cairo.Region, paint: (context: cairo.Context) => void): void {
  const frame = window.begin_draw_frame(part);
  paint(frame.get_cairo_context());
  window.end_draw_frame(frame);
}
