import type Gtk from 'gi://Gtk?version=3.0';
import type { Rectangle, WindowOptions } from '../desktop.ts';
import { readDisplays } from './displays.ts';
import { sameRectangle } from './geometry.ts';

/**
 * Puts a window that is made to cover a display above the panels there, which window managers do for full screen only.
 * Answers what still limits it: some let no window into full screen that the user cannot resize.
 * One that is clear in part stays as it is, since compositors may show it on black.
 */
export function coverDisplay(window: Gtk.Window, options: WindowOptions, bounds: Rectangle): WindowOptions {
  if (options.frame !== false || options.transparent) return options;
  const display = readDisplays().all.findIndex((each) => sameRectangle(each.bounds, bounds));
  if (display < 0) return options;
  window.fullscreen_on_monitor(window.get_screen(), display);
  return { ...options, resizable: true, movable: true, minimizable: true, maximizable: true };
}
