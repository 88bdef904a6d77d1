import Gdk from 'gi://Gdk?version=3.0';
import type Gtk from 'gi://Gtk?version=3.0';
import type { Size, WindowOptions } from '../desktop.ts';

/** Tells the window manager what the user may do with the window. The program may always do it. */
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

export function limitSize(window: Gtk.Window, options: WindowOptions, { width, height }: Size): void {
  const hints = new Gdk.Geometry();
  hints.min_width = options.resizable === false ? width : (options.minWidth ?? 1);
  hints.min_height = options.resizable === false ? height : (options.minHeight ?? 1);
  hints.max_width = width;
  hints.max_height = height;
  const { MIN_SIZE, MAX_SIZE } = Gdk.WindowHints;
  const limits = options.resizable === false ? MIN_SIZE | MAX_SIZE : MIN_SIZE;
  window.set_geometry_hints(null, hints, limits);
  // GTK itself tells the window manager only later.
  window.get_window()?.set_geometry_hints(hints, limits);
}
