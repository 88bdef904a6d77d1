import GLib from 'gi://GLib?version=2.0';
import Gtk from 'gi://Gtk?version=3.0';
import { pause } from './pause.ts';
import { makeTransparent } from './transparent.ts';

/** In a Wayland session X programs know where the pointer is only while it is on a window of theirs that takes it. */
export const isPointerKnown = !GLib.getenv('WAYLAND_DISPLAY');

/** Milliseconds after which every compositor has noticed a new window. */
const noticed = 50;

/**
 * Call it when the input region of a window has changed. In GNOME and in Wayland sessions the compositor decides who
 * gets a click, and looks what lies under a resting pointer only when a window appears or disappears. So an invisible
 * one does both.
 */
export function lookUnderPointer(window: Gtk.Window): void {
  const isDecided = !isPointerKnown || /GNOME|Mutter/.test(window.get_screen().get_window_manager_name());
  if (!isDecided || !window.get_mapped()) return;
  const [x, y] = window.get_position();
  const passer = new Gtk.Window({ type: Gtk.WindowType.POPUP });
  makeTransparent(passer);
  passer.move(x, y);
  passer.resize(1, 1);
  passer.show();
  void pause(noticed).then(() => passer.destroy());
}
