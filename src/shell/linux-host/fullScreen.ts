import type Gtk from 'gi://Gtk?version=3.0';
import type { Rectangle, WindowOptions } from '../desktop.ts';
import { readDisplays } from './displays.ts';
import { sameRectangle } from './geometry.ts';

/**
 * Makes a window full screen when it covers a whole display: window managers put no other above their panels.
 * Returns its options from then on, since some refuse full screen to a window that the user cannot resize.
 * Transparent windows stay as they are: compositors may show a black background behind them.
 */
export function coverDisplay(window: Gtk.Window, options: WindowOptions, bounds: Rectangle): WindowOptions {
  if (options.frame !== false || options.transparent) return options;
  const display = readDisplays().all.findIndex((each) => sameRectangle(each.bounds, bounds));
  if (display < 0) return options;
  window.fullscreen_on_monitor(window.get_screen(), display);
  return { ...options, resizable: true, movable: true, minimizable: true, maximizable: true };
}
