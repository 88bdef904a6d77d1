import type Gdk from 'gi://Gdk?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import type WebKit2 from 'gi://WebKit2?version=4.1';

/** Between two words to the page about it. Each costs as much as a small drawing. */
const pauseMs = 80;
const buttons = 0x1f00;

/** A page hears less often of a pointer that only wanders over it. Where it comes to rest is always told. */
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
  // Told after them, it would seem to be a new move.
  for (const later of ['button-press-event', 'leave-notify-event', 'destroy'])
    view.connect(later, () => {
      latest = undefined;
      return false;
    });
}
