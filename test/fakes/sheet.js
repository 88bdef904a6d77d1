// Another program's large window under the pet: gjs sheet.js [<file>]
// It prints "ready", and "pressed" for each click that it gets. The file can be dragged out of it from everywhere; then
// it prints "taken" or "refused".
imports.gi.versions.Gdk = '3.0';
imports.gi.versions.Gtk = '3.0';
const { Gdk, Gio, GLib, Gtk } = imports.gi;

Gtk.init(null);
const window = new Gtk.Window({ title: 'Sheet' });
const sheet = new Gtk.EventBox();
sheet.connect('button-press-event', () => {
  print('pressed');
  return false;
});
const [path] = ARGV;
if (path) {
  sheet.drag_source_set(Gdk.ModifierType.BUTTON1_MASK, null, Gdk.DragAction.MOVE | Gdk.DragAction.COPY);
  sheet.drag_source_add_uri_targets();
  // The usual one is a grey square, which looks like a hole in the pet.
  sheet.drag_source_set_icon_name('text-x-generic');
  sheet.connect('drag-data-get', (_sheet, _drag, data) => void data.set_uris([Gio.File.new_for_path(path).get_uri()]));
  let outcome = '';
  sheet.connect('drag-begin', () => {
    outcome = 'taken';
  });
  sheet.connect('drag-failed', () => {
    outcome = 'refused';
    return true;
  });
  sheet.connect('drag-end', () => print(outcome));
}
window.add(sheet);
window.connect('map-event', () => {
  // Before the window is mapped, GNOME sometimes ignores this.
  window.maximize();
  print('ready');
});
window.show_all();
GLib.MainLoop.new(null, false).run();
