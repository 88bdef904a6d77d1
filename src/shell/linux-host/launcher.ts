import Gdk from 'gi://Gdk?version=3.0';
import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';
import { type BusObject, callMethod } from './bus.ts';

const fileManager: BusObject = {
  bus: 'session',
  name: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  face: 'org.freedesktop.FileManager1',
};

/** A switch for this program's own WebKit, which programs that are opened from here must not inherit. */
export const withoutCard = 'WEBKIT_DISABLE_DMABUF_RENDERER';

const backend = 'GDK_BACKEND';
/** What the user wants for all programs. This one needs X11, and would find no screen with another choice. */
const wantedBackend = GLib.getenv(backend);
GLib.unsetenv(backend);

/** Hands a link to the program that the user has chosen for it. Fails when there is none. */
export function openAddress(address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const context = Gdk.Display.get_default()!.get_app_launch_context();
    context.unsetenv(withoutCard);
    if (wantedBackend !== null) context.setenv(backend, wantedBackend);
    Gio.AppInfo.launch_default_for_uri_async(address, context, null, (_, result) => {
      try {
        Gio.AppInfo.launch_default_for_uri_finish(result);
        resolve();
      } catch (error) {
        reject(error);
      }
    });
  });
}

export const openFile = (path: string): Promise<void> => openAddress(GLib.filename_to_uri(path, null));

/** Shows a file selected in its folder, or the folder alone where the file manager cannot do that. */
export async function showInFolder(path: string): Promise<void> {
  try {
    const items = [[GLib.filename_to_uri(path, null)], ''];
    await callMethod(fileManager, 'ShowItems', new GLib.Variant('(ass)', items));
  } catch {
    await openFile(GLib.path_get_dirname(path));
  }
}
