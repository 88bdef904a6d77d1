import Gdk from 'gi://Gdk?version=3.0';
import Gtk from 'gi://Gtk?version=3.0';
import { readCursor } from './displays.ts';
import { pause } from './pause.ts';
import type { MenuEntry } from './protocol.ts';

/**
 * Opens a menu at the pointer. Resolves to the index of the chosen entry, or to null.
 * `input` is the click that asked for it: otherwise GTK takes its release for a choice and closes the menu.
 */
export function popUpMenu(window: Gtk.Window, input: Gdk.Event | null, entries: MenuEntry[]): Promise<number | null> {
  return new Promise((resolve) => {
    const menu = new Gtk.Menu();
    for (const [index, entry] of entries.entries()) {
      const item = entry
        ? new Gtk.MenuItem({ label: entry.label, sensitive: entry.enabled })
        : new Gtk.SeparatorMenuItem();
      item.connect('activate', () => resolve(index));
      menu.append(item);
    }
    // GTK closes the menu before it tells which entry was chosen.
    menu.connect('deactivate', async () => {
      await pause(0);
      resolve(null);
      menu.destroy();
    });
    menu.attach_to_widget(window, null);
    menu.show_all();
    const own = window.get_window()!;
    const [, left, top] = own.get_origin();
    const cursor = readCursor();
    const place = new Gdk.Rectangle({ x: cursor.x - left, y: cursor.y - top, width: 1, height: 1 });
    menu.popup_at_rect(own, place, Gdk.Gravity.SOUTH_EAST, Gdk.Gravity.NORTH_WEST, input);
  });
}
