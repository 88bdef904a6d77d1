import type WebKit2 from 'gi://WebKit2?version=4.1';

/** Dots an inch where text has its usual size. */
const usual = 96;

/**
 * Who has set the system to large text gets the whole page larger. One that fills
 * its window to the pixel, as the pet does, would be pushed out of it: it stays as it is.
 */
export function ignoreTextSize(view: WebKit2.WebView): void {
  const screen = view.get_screen();
  const follow = () => view.set_zoom_level(usual / screen.get_resolution());
  follow();
  const listener = screen.connect('notify::resolution', follow);
  view.connect('destroy', () => screen.disconnect(listener));
}
