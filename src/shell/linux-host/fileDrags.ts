import Gdk from 'gi://Gdk?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import type Gtk from 'gi://Gtk?version=3.0';
import type WebKit2 from 'gi://WebKit2?version=4.1';

type Motion = [drag: Gdk.DragContext, x: number, y: number, time: number];

/** Empty for a name that is not UTF-8, which main then refuses. */
function pathOf(address: string): string {
  try {
    return GLib.filename_from_uri(address)[0];
  } catch {
    return '';
  }
}

/** Lets the page take files that are dragged onto it, also when the user drops them quickly. */
export function followFileDrags(view: WebKit2.WebView, tell: (paths: string[]) => void): void {
  let latest: Motion | undefined;
  view.connect('drag-motion', (_, ...motion: Motion) => {
    latest = motion;
    // The program that drags sends nothing more until it has an answer, and WebKit does not repeat its last one.
    const [drag, , , time] = motion;
    Gdk.drag_status(drag, drag.get_selected_action(), time);
    return false;
  });
  view.connect('drag-leave', () => {
    latest = undefined;
  });
  // The paths are known only here, before the page hears of the drag.
  view.connect('drag-data-received', (_, _drag: unknown, _x: number, _y: number, data: Gtk.SelectionData) => {
    const addresses = data.get_uris() ?? [];
    const files = addresses.filter((address) => address.startsWith('file:'));
    tell(files.map(pathOf));
  });
  // WebKit takes the drag to be in the corner until the next move, which never comes if the pointer rests by now.
  view.connect_after('drag-data-received', () => {
    if (latest) view.emit('drag-motion', ...latest);
  });
}
