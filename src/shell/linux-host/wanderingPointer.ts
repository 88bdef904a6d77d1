import type Gdk from 'gi://Gdk?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import type WebKit2 from 'gi://WebKit2?version=4.1';

/** Between two moves that the page hears of. Each costs as much as a small drawing. */
const pauseMs = 80;
/** The bits of all mouse buttons in the state of an event. */
const buttons = 0x1f00;

/** Drops most moves of a pointer without a pressed button. The page always hears of the last one. */
export function slowWanderingPointer(view: WebKit2.WebView): void {
  let toldAt = 0;
  let latest: Gdk.Event | undefined;
  view.connect('motion-notify-event', (_, event: Gdk.Event) => {
    const now = GLib.get_monotonic_time() / 1000;
    const [, state] = event.get_state();
    const wait = toldAt + pauseMs - now;
    if (wait <= 0 || state & buttons) {
      toldAt = now;
      latest = undefined;
      return false;
    }
    if (!latest) {
      GLib.timeout_add(GLib.PRIORITY_DEFAULT, wait, () => {
        toldAt = 0;
        if (latest) view.event(latest);
        return GLib.SOURCE_REMOVE;
      });
    }
    latest = event.copy();
    return true;
  });
  // A move that is still held back must not come after these: it would look like a new one.
  for (const later of ['button-press-event', 'leave-notify-event', 'destroy'])
    view.connect(later, () => {
      latest = undefined;
      return false;
    });
}
