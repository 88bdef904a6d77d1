import Gdk from 'gi://Gdk?version=3.0';
import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';
import { type BusObject, callMethod } from './bus.ts';
import { promised } from './promised.ts';

const fileManager: BusObject = {
  bus: 'session',
  name: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  face: 'org.freedesktop.FileManager1',
};

/** This variable keeps WebKit from using the graphics card. Programs that are opened from here must not inherit it. */
export const withoutCard = 'WEBKIT_DISABLE_DMABUF_RENDERER';

const backend = 'GDK_BACKEND';
/** The user's choice for all programs, which those that are opened from here get back. This one needs X11 in any case. */
const wantedBackend = GLib.getenv(backend);
GLib.unsetenv(backend);

/** An opened program may outlive the pet. If it then printed something to our closed pipe, it would be killed. */
const spawnFlags =
  GLib.SpawnFlags.SEARCH_PATH | GLib.SpawnFlags.STDOUT_TO_DEV_NULL | GLib.SpawnFlags.STDERR_TO_DEV_NULL;

/** Opens a link in the user's default program for it. Rejects when there is none. */
export async function openAddress(address: string): Promise<void> {
  const target = Gio.File.new_for_uri(address);
  const program = await promised(
    (done) => target.query_default_handler_async(GLib.PRIORITY_DEFAULT, null, done),
    (result) => target.query_default_handler_finish(result),
  );
  const context = Gdk.Display.get_default()!.get_app_launch_context();
  context.unsetenv(withoutCard);
  if (wantedBackend !== null) context.setenv(backend, wantedBackend);
  program.launch_uris_as_manager([address], context, spawnFlags, null, null);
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
