// Takes the place of the window that asks for the password of a keyring, and never gives an answer.
const { Gio, GLib } = imports.gi;

const prompter = Gio.DBusExportedObject.wrapJSObject(
  `<node><interface name="org.gnome.keyring.internal.Prompter">
     <method name="BeginPrompting"><arg type="o" direction="in"/></method>
   </interface></node>`,
  { BeginPrompting: () => print('asked') },
);
prompter.export(Gio.DBus.session, '/org/gnome/keyring/Prompter');
Gio.DBus.session.own_name('org.gnome.keyring.SystemPrompter', Gio.BusNameOwnerFlags.NONE, () => print('ready'), null);
GLib.MainLoop.new(null, false).run();
