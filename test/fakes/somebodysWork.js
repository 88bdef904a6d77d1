// Another program that fills the whole screen and has the keyboard.
imports.gi.versions.Gtk = '3.0';
const { GLib, Gtk } = imports.gi;

Gtk.init(null);
const window = new Gtk.Window({ title: "Somebody's work" });
window.add(new Gtk.Entry());
window.fullscreen();
window.show_all();
GLib.MainLoop.new(null, false).run();
