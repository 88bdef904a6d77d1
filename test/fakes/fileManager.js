// A window from which files can be dragged to another program:
// gjs fileManager.js <x> <y> <path or address>...
// It prints "ready", and for each drag "taken" or "no target".
imports.gi.versions.Gtk = '3.0';
const { Gdk, Gio, GLib, Gtk } = imports.gi;

const [x, y, ...paths] = ARGV;
Gtk.init(null);
const window = new Gtk.Window({ type: Gtk.WindowType.POPUP });
const files = new Gtk.EventBox();
files.drag_source_set(Gdk.ModifierType.BUTTON1_MASK, null, Gdk.DragAction.MOVE | Gdk.DragAction.COPY);
files.drag_source_add_uri_targets();
// Like current file managers, it offers the names as text too.
files.drag_source_add_text_targets();
files.connect('drag-data-get', (_box, _context, data) => {
  const addresses = paths.map((path) => Gio.File.new_for_commandline_arg(path).get_uri());
  if (!data.set_uris(addresses)) data.set_text(addresses.join('\n'), -1);
});
let outcome = 'taken';
files.connect('drag-begin', () => {
  outcome = 'taken';
});
files.connect('drag-failed', (_box, _context, result) => {
  outcome = result === Gtk.DragResult.NO_TARGET ? 'no target' : `failed: ${result}`;
  return true;
});
files.connect('drag-end', () => print(outcome));
window.add(files);
window.resize(60, 60);
window.move(Number(x), Number(y));
window.show_all();
print('ready');
GLib.MainLoop.new(null, false).run();
