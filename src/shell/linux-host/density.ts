/**
 * GTK does whole steps of the display's scale by itself. A scale of 150 %, and large text, it tells as one number and
 * leaves to its programs. Here the pages are zoomed by that, and places converted on their way to GTK and back.
 * Everything else in this program counts in the pixels of pages, as main does.
 */

import Gdk from 'gi://Gdk?version=3.0';
import type Gtk from 'gi://Gtk?version=3.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import { scaleVariables } from '../../shared/pageMessages.ts';
import type { Rectangle } from '../desktop.ts';

/** Dots an inch at which both pixels are the same. */
const usual = 96;

const screen = (): Gdk.Screen => Gdk.Display.get_default()!.get_default_screen();

/** Not every desktop tells it. */
function textSize(): number {
  const resolution = screen().get_resolution();
  return resolution > 0 ? resolution / usual : 1;
}

/**
 * Pixels of GTK in one of a page. Some desktops measure the display, and a
 * pixel more in a thousand would only blur every picture. Small text is no reason for a small pet.
 */
export const density = (): number => Math.max(1, Math.round(textSize() * 20) / 20);

/** Calls now, and again after each change of the display's scale until the widget is gone. */
export function followScale(widget: Gtk.Widget, follow: () => void): void {
  follow();
  widget.connect('notify::scale-factor', follow);
  const listener = screen().connect('notify::resolution', follow);
  widget.connect('destroy', () => screen().disconnect(listener));
}

/**
 * Half a pixel goes to the left, as WebKit draws half of one to the right: what a page shows stands still when its
 * window grows around it. And a window has room for the last pixel of its page.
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

/** The opposite, so that a window which is put where it stands neither moves nor grows. */
export function fromGtk({ x, y, width, height }: Rectangle): Rectangle {
  const factor = density();
  return {
    x: Math.round(x / factor),
    y: Math.round(y / factor),
    width: Math.floor(width / factor),
    height: Math.floor(height / factor),
  };
}

/** Areas that touch each other still do. */
export function areaFromGtk({ x, y, width, height }: Rectangle): Rectangle {
  const [left, top, right, bottom] = [x, y, x + width, y + height].map((edge) => Math.round(edge / density()));
  return { x: left!, y: top!, width: right! - left!, height: bottom! - top! };
}

/** WebKit takes no note of a smaller change of the size of text. */
const leastChange = 0.02;

/** Zooms a page, and lets it know: it needs that for what lies outside of itself. */
export function zoomPage(view: WebKit2.WebView, content: WebKit2.UserContentManager): void {
  const { TOP_FRAME } = WebKit2.UserContentInjectedFrames;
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
