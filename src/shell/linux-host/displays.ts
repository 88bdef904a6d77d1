import Gdk from 'gi://Gdk?version=3.0';
import Gtk from 'gi://Gtk?version=3.0';
import type { Display, Point } from '../desktop.ts';
import { areaFromGtk, density, followScale } from './density.ts';
import type { Displays } from './protocol.ts';

const gdk = (): Gdk.Display => Gdk.Display.get_default()!;

/** Stays the same for a connector, also after a restart. */
function idOf(monitor: Gdk.Monitor, index: number): number {
  let id = 0;
  for (const letter of monitor.get_model() ?? String(index)) id = (id * 31 + letter.charCodeAt(0)) % 2_147_483_647;
  return id;
}

export function readDisplays(): Displays {
  const all: Display[] = [];
  let primary = 0;
  for (let index = 0; index < gdk().get_n_monitors(); index++) {
    const monitor = gdk().get_monitor(index);
    const id = idOf(monitor, index);
    if (monitor.is_primary()) primary = id;
    all.push({
      id,
      bounds: areaFromGtk(monitor.get_geometry()),
      workArea: areaFromGtk(monitor.get_workarea()),
      scaleFactor: monitor.get_scale_factor() * density(),
      // GTK does not know it. The bounds of a turned display are right all the same.
      rotation: 0,
    });
  }
  return { all, primary };
}

export function watchDisplays(changed: (displays: Displays) => void): void {
  let known = JSON.stringify(readDisplays());
  const look = (): void => {
    const displays = readDisplays();
    const now = JSON.stringify(displays);
    if (now !== known) changed(displays);
    known = now;
  };
  gdk().get_default_screen().connect('monitors-changed', look);
  // Panels that come and go change the work area. Only the root window hears of it, and needs a widget to tell us.
  const listener = new Gtk.Invisible();
  listener.realize();
  listener.connect('property-notify-event', look);
  followScale(listener, look);
  const root = Gdk.get_default_root_window();
  root.set_user_data(listener);
  root.set_events(root.get_events() | Gdk.EventMask.PROPERTY_CHANGE_MASK);
}

let pointer: Gdk.Device | undefined;

/** In GTK's pixels. */
export function readCursor(): Point & { buttons: number } {
  pointer ??= gdk().get_default_seat().get_pointer();
  const [, x, y, state] = Gdk.get_default_root_window().get_device_position(pointer);
  const { BUTTON1_MASK, BUTTON2_MASK, BUTTON3_MASK } = Gdk.ModifierType;
  const isPressed = (mask: number) => Number((state & mask) !== 0);
  return { x, y, buttons: isPressed(BUTTON1_MASK) + 2 * isPressed(BUTTON3_MASK) + 4 * isPressed(BUTTON2_MASK) };
}
