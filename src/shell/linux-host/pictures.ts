import Gdk from 'gi://Gdk?version=3.0';
import type GdkPixbuf from 'gi://GdkPixbuf?version=2.0';
import GLib from 'gi://GLib?version=2.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import type cairo from 'cairo';

function encode(picture: GdkPixbuf.Pixbuf | null): string {
  if (!picture) throw new Error('There is nothing to see');
  return GLib.base64_encode(picture.save_to_bufferv('png', [], [])[1]);
}

/** The whole screen as a PNG picture in Base64. */
export function pictureOfScreen(): string {
  const root = Gdk.get_default_root_window();
  return encode(Gdk.pixbuf_get_from_window(root, 0, 0, root.get_width(), root.get_height()));
}

/** What a page shows, with its transparency. Null when the page has gone. */
export function takeSnapshot(view: WebKit2.WebView, options = 0): Promise<cairo.ImageSurface | null> {
  const { VISIBLE } = WebKit2.SnapshotRegion;
  const { TRANSPARENT_BACKGROUND } = WebKit2.SnapshotOptions;
  return new Promise((resolve) =>
    view.get_snapshot(VISIBLE, TRANSPARENT_BACKGROUND | options, null, (_, result) =>
      // After an error, `get_snapshot_finish` would crash this program.
      resolve(result.had_error() ? null : view.get_snapshot_finish(result)),
    ),
  );
}

/** What a page shows as a PNG picture in Base64. */
export async function pictureOfPage(view: WebKit2.WebView): Promise<string> {
  const surface = await takeSnapshot(view);
  if (!surface) throw new Error('The page has gone');
  return encode(Gdk.pixbuf_get_from_surface(surface, 0, 0, surface.getWidth(), surface.getHeight()));
}
