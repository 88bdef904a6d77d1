import Gtk from 'gi://Gtk?version=3.0';
import type WebKit2 from 'gi://WebKit2?version=4.1';
import { pause } from './pause.ts';

/** Milliseconds until WebKit has heard of a new setting. */
const travel = 100;

/**
 * Lets a page notice at once that the user wants less motion, or more. WebKit
 * learns of the setting, but looks at its media queries only when the page
 * itself changes: so the page grows by less than anybody can see, and back.
 */
export function followAnimationSetting(view: WebKit2.WebView): void {
  const settings = Gtk.Settings.get_default();
  const listener = settings.connect('notify::gtk-enable-animations', async () => {
    await pause(travel);
    const own = view.get_zoom_level();
    for (const zoom of [own * 1.00001, own]) view.set_zoom_level(zoom);
  });
  view.connect('destroy', () => settings.disconnect(listener));
}
