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

/** `size` is in GTK's pixels. It may be below the user's minimum: on a small screen the program makes such windows. */
export function limitSize(window: Gtk.Window, options: WindowOptions, { width, height }: Size): void {
  const { resizable = true, minWidth = 1, minHeight = 1 } = options;
  const least = toGtk({ x: 0, y: 0, width: minWidth, height: minHeight });
  const hints = new Gdk.Geometry();
  hints.min_width = resizable ? Math.min(least.width, width) : width;
  hints.min_height = resizable ? Math.min(least.height, height) : height;
  hints.max_width = width;
  hints.max_height = height;
  const { MIN_SIZE, MAX_SIZE } = Gdk.WindowHints;
  const limits = resizable ? MIN_SIZE : MIN_SIZE | MAX_SIZE;
  window.set_geometry_hints(null, hints, limits);
  // GTK would tell the window manager only later.
  window.get_window()?.set_geometry_hints(hints, limits);
}
