/**
 * GTK applies only whole steps of the display's scale. The rest of 150 %, and large text, come as one number, the size
 * of text, which programs have to apply. Here the pages are zoomed by it, and places are converted for GTK and back.
 * Everything else in this program counts in the pixels of pages, as main does.
 */

import Gdk from 'gi://Gdk?version=3.0';
import type Gtk from 'gi://Gtk?version=3.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import { scaleVariables } from '../../shared/pageMessages.ts';
import type { Rectangle } from '../desktop.ts';

/** Dots per inch at which text has its normal size. */
const usual = 96;

const screen = (): Gdk.Screen => Gdk.Display.get_default()!.get_default_screen();

/** 1 is the normal size, also where the desktop reports none. */
function textSize(): number {
  const resolution = screen().get_resolution();
  return resolution > 0 ? resolution / usual : 1;
}

/**
 * Pixels of GTK per pixel of a page, in steps of 5 %: some desktops report the measured resolution of the display, and
 * a zoom of 0.1 % would only blur every picture. Never below 1, since small text is no reason for a small pet.
 */
export const density = (): number => Math.max(1, Math.round(textSize() * 20) / 20);

/** Calls `follow` now, and again after each change of the display's scale until the widget is gone. */
export function followScale(widget: Gtk.Widget, follow: () => void): void {
  follow();
  widget.connect('notify::scale-factor', follow);
  const listener = screen().connect('notify::resolution', follow);
  widget.connect('destroy', () => screen().disconnect(listener));
}

/**
 * Places are rounded down at half a pixel, since WebKit rounds up what it draws: so the picture of a page stands still
 * while its window grows around it. Sizes are rounded up, so that the last pixel of the page has room.
 */
export function toGtk({ x, y, width, height }: Rectangle): Rectangle {
  const factor = density();
  return {
    x: Math.ceil(x * factor - 0.5),
    y: Math.ceil(y * factor - 0.5),
    width: Math.ceil(width * factor),
    height: Math.ceil(height * factor),
  };
}

/** The inverse of `toGtk`: a window that is placed where it stands neither moves nor grows. */
export function fromGtk({ x, y, width, height }: Rectangle): Rectangle {
  const factor = density();
  return {
    x: Math.round(x / factor),
    y: Math.round(y / factor),
    width: Math.floor(width / factor),
    height: Math.floor(height / factor),
  };
}

/** Rounds edges instead of sizes: areas that touch each other still do. */
export function areaFromGtk({ x, y, width, height }: Rectangle): Rectangle {
  const [left, top, right, bottom] = [x, y, x + width, y + height].map((edge) => Math.round(edge / density()));
  return { x: left!, y: top!, width: right! - left!, height: bottom! - top! };
}

/** WebKit ignores smaller changes of the size of text. */
const leastChange = 0.02;

/** Zooms a page, and sets the variables by which `ownPixels.ts` converts places on the screen. */
export function zoomPage(view: WebKit2.WebView, content: WebKit2.UserContentManager): void {
  const { TOP_FRAME } = WebKit2.UserContentInjectedFrames;
  // WebKit applies the size of text by itself.
  let ownZoom = 1;
  followScale(view, () => {
    if (Math.abs(textSize() - ownZoom) > leastChange) ownZoom = textSize();
    view.set_zoom_level(density() / ownZoom);
    content.remove_all_style_sheets();
    const { zoom, pixelRatio } = scaleVariables;
    const style = `:root { ${zoom}: ${density()}; ${pixelRatio}: ${view.get_scale_factor() * density()} }`;
    content.add_style_sheet(WebKit2.UserStyleSheet.new(style, TOP_FRAME, WebKit2.UserStyleLevel.USER, null, null));
  });
}
