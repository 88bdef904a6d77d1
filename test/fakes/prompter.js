// Takes the place of the system's password dialog for a keyring, and never answers.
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
