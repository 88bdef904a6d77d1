/**
 * What each window manager needs done in its own way. Whatever harms none of them is done for all, where it belongs. Ask
 * anew each time: a manager may start after the pet, and be replaced at any time.
 */

import Gdk from 'gi://Gdk?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import Gtk from 'gi://Gtk?version=3.0';
import type cairo from 'cairo';
import { regionOf } from './drawing.ts';
import { pause } from './pause.ts';
import { makeTransparent } from './transparent.ts';

const isManagedBy = (name: RegExp, window: Gtk.Window): boolean =>
  name.test(window.get_screen().get_window_manager_name());

/** In a Wayland session X programs know where the pointer is only while it is on a window of theirs that takes it. */
export const isPointerKnown = !GLib.getenv('WAYLAND_DISPLAY');

/** Larger than any window. */
const everywhere = regionOf({ x: 0, y: 0, width: 10_000, height: 10_000 });

/** The input region of a window that takes all clicks. */
export function allClicks(window: Gtk.Window): cairo.Region | null {
  // The frame that Xfwm4 puts around a window copies the region, and would let clicks through where both grow later.
  return isManagedBy(/Xfwm4/, window) && !window.decorated ? everywhere : null;
}

/**
 * The same in a Wayland session. Once a window has taken all clicks, Mutter ignores its later regions, so one pixel is
 * left out. It also cuts the region to the window, and keeps that when the window grows: a new size needs a new region.
 */
export function allButCorner(window: Gtk.Window): cairo.Region {
  const [width, height] = window.get_size();
  const region = regionOf({ x: 1, y: 0, width, height });
  region.unionRectangle({ x: 0, y: 1, width, height });
  return region;
}

/** Milliseconds after which every compositor has noticed a new window. */
const noticed = 50;

/**
 * Call it when the input region of a window has changed. In GNOME and in Wayland sessions the compositor decides who
 * gets a click, and looks what lies under a resting pointer only when a window appears or disappears. So an invisible
 * one does both.
 */
export function lookUnderPointer(window: Gtk.Window): void {
  const isDecided = !isPointerKnown || isManagedBy(/GNOME|Mutter/, window);
  if (!isDecided || !window.get_mapped()) return;
  const [x, y] = window.get_position();
  const passer = new Gtk.Window({ type: Gtk.WindowType.POPUP });
  makeTransparent(passer);
  passer.move(x, y);
  passer.resize(1, 1);
  passer.show();
  void pause(noticed).then(() => passer.destroy());
}

/** Keeps a window above another one that the window manager has on the same level. */
export function keepAbove(window: Gtk.Window, lower: Gtk.Window): void {
  const own = window.get_window();
  const other = lower.get_window();
  if (!own || !other) return;
  // Xfwm4 gives the keyboard to a window that asks to lie above all others. KWin heeds no other request.
  if (isManagedBy(/Xfwm4/, window)) own.restack(other, true);
  else own.raise();
  // Last, or IceWM leaves it below.
  own.set_transient_for(other);
}

/**
 * Call it for a window that only a click may give the keyboard, before it is shown. When another one closes, Marco gives
 * the keyboard to the topmost window, or to one of the same program and group, but never to a panel. So this window
 * becomes a panel in a group of its own. A panel has to take the keyboard by itself when it is clicked.
 */
export function waitForClick(window: Gtk.Window, page: Gtk.Widget, focus: () => void): void {
  if (!isManagedBy(/Marco/, window)) return;
  const own = window.get_window()!;
  own.set_type_hint(Gdk.WindowTypeHint.DOCK);
  own.set_group(own);
  page.connect('button-press-event', () => {
    if (window.accept_focus) focus();
    return false;
  });
}
