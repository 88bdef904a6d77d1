import GLib from 'gi://GLib?version=2.0';
import Gtk from 'gi://Gtk?version=3.0';
import { pause } from './pause.ts';
import { makeTransparent } from './transparent.ts';

/** A Wayland session tells X programs of the pointer only while it is on something of theirs that takes it. */
export const isPointerKnown = !GLib.getenv('WAYLAND_DISPLAY');

/** A window that stays so long is noticed by every compositor. */
const noticed = 50;

/**
 * To be called when a window takes the pointer at other places than before. In GNOME and in Wayland sessions the
 * compositor decides who gets a click, and finds out what lies under a resting pointer only when a window comes or goes:
 * one that nobody can see does both.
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
