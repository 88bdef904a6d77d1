import Gdk from 'gi://Gdk?version=3.0';
import type Gtk from 'gi://Gtk?version=3.0';
import type { Size, WindowOptions } from '../desktop.ts';
import { toGtk } from './density.ts';

/** Tells the window manager what the user may do with the window. The program itself always may. */
export function limitUser(window: Gdk.Window, options: WindowOptions): void {
  const { resizable = true, movable = true, minimizable = true, maximizable = true } = options;
  const { RESIZE, MOVE, MINIMIZE, MAXIMIZE, CLOSE } = Gdk.WMFunction;
  const allowed = [
    [resizable, RESIZE],
    [movable, MOVE],
    [minimizable, MINIMIZE],
    [maximizable, MAXIMIZE],
  ] as const;
  window.set_functions(allowed.reduce((all, [may, one]) => (may ? all | one : all), CLOSE));
}

/**
 * Sizes are in GTK's pixels. `size` may be below the user's minimum: on a small screen the program makes such windows.
 * The limits allow the size `before`, too. With others, some window managers resize the window where it stands and push
 * it back onto the screen, before they come to the request that moves it.
 */
export function limitSize(window: Gtk.Window, options: WindowOptions, size: Size, before = size): void {
  const { resizable = true, minWidth = 1, minHeight = 1 } = options;
  const least = toGtk({ x: 0, y: 0, width: minWidth, height: minHeight });
  const hints = new Gdk.Geometry();
  hints.min_width = Math.min(size.width, resizable ? least.width : before.width);
  hints.min_height = Math.min(size.height, resizable ? least.height : before.height);
  hints.max_width = Math.max(size.width, before.width);
  hints.max_height = Math.max(size.height, before.height);
  const { MIN_SIZE, MAX_SIZE } = Gdk.WindowHints;
  const limits = resizable ? MIN_SIZE : MIN_SIZE | MAX_SIZE;
  window.set_geometry_hints(null, hints, limits);
  // GTK would tell the window manager only later.
  window.get_window()?.set_geometry_hints(hints, limits);
}
