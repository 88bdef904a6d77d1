// Stands in for a panel, a notification server, and the signals of sleep and lock. Takes one command per line, as JSON:
// gjs session.js
imports.gi.versions.Gio = '2.0';
const { Gio, GLib } = imports.gi;

const connection = Gio.bus_get_sync(Gio.BusType.SESSION, null);
const loop = new GLib.MainLoop(null, false);

// Keeps the objects from being collected, which would take them off the bus.
const offered = [];
const offer = (name, path, face, object) => {
  const exported = Gio.DBusExportedObject.wrapJSObject(
    `<node><interface name="${name}">${face}</interface></node>`,
    object,
  );
  exported.export(connection, path);
  offered.push(exported);
  Gio.bus_own_name_on_connection(connection, name, Gio.BusNameOwnerFlags.NONE, null, null);
  return exported;
};
const tell = (path, face, signal, details) => connection.emit_signal(null, path, face, signal, details);
const call = (name, path, face, method, args) => {
  if (!name) throw new Error('There is no icon');
  return connection.call_sync(name, path, face, method, args, null, Gio.DBusCallFlags.NONE, -1, null).recursiveUnpack();
};

let lastId = 0;
const shown = [];
const newest = () => {
  if (!shown.length) throw new Error('There is no notification');
  return shown.at(-1);
};
const notifications = offer(
  'org.freedesktop.Notifications',
  '/org/freedesktop/Notifications',
  `<method name="GetCapabilities"><arg type="as" direction="out"/></method>
   <method name="Notify">
     <arg type="s" direction="in"/><arg type="u" direction="in"/><arg type="s" direction="in"/><arg type="s" direction="in"/>
     <arg type="s" direction="in"/><arg type="as" direction="in"/><arg type="a{sv}" direction="in"/><arg type="i" direction="in"/>
     <arg type="u" direction="out"/>
   </method>
   <method name="CloseNotification"><arg type="u" direction="in"/></method>
   <signal name="ActionInvoked"><arg type="u"/><arg type="s"/></signal>
   <signal name="NotificationClosed"><arg type="u"/><arg type="u"/></signal>`,
  {
    GetCapabilities: () => ['body', 'actions'],
    // Returns the id late: a quick user clicks before the program knows it.
    NotifyAsync([, replaced], call) {
      const id = replaced || ++lastId;
      shown.push(id);
      GLib.timeout_add(GLib.PRIORITY_DEFAULT, 100, () => {
        call.return_value(new GLib.Variant('(u)', [id]));
        return GLib.SOURCE_REMOVE;
      });
    },
    CloseNotification: (id) => close(id, 3),
  },
);

function close(id, reason) {
  shown.splice(shown.indexOf(id), 1);
  notifications.emit_signal('NotificationClosed', new GLib.Variant('(uu)', [id, reason]));
}

const menuFace = 'com.canonical.dbusmenu';
let item = '';
let openMenu = [];
offer(
  'org.kde.StatusNotifierWatcher',
  '/StatusNotifierWatcher',
  `<method name="RegisterStatusNotifierItem"><arg type="s" direction="in"/></method>`,
  {
    RegisterStatusNotifierItem(name) {
      item = name;
    },
  },
);

function entryOf(label) {
  const entry = openMenu.find(
    ([, properties]) => properties.visible !== false && properties.label?.replaceAll('__', '_') === label,
  );
  if (!entry) throw new Error(`The menu has no ${label}`);
  return entry;
}

const obey = {
  clickNotification: () => notifications.emit_signal('ActionInvoked', new GLib.Variant('(us)', [newest(), 'default'])),
  dismissNotification: () => close(newest(), 2),
  clickTray: () =>
    call(item, '/StatusNotifierItem', 'org.kde.StatusNotifierItem', 'Activate', new GLib.Variant('(ii)', [0, 0])),
  openTray(label) {
    [, [, , openMenu]] = call(item, '/MenuBar', menuFace, 'GetLayout', new GLib.Variant('(iias)', [0, -1, []]));
    entryOf(label);
  },
  /** Looks in the menu as it was when `openTray` read it. */
  chooseInTray(label) {
    const [id] = entryOf(label);
    const event = new GLib.Variant('(isvu)', [id, 'clicked', new GLib.Variant('i', 0), 0]);
    call(item, '/MenuBar', menuFace, 'Event', event);
  },
  sleep: (begins) =>
    tell(
      '/org/freedesktop/login1',
      'org.freedesktop.login1.Manager',
      'PrepareForSleep',
      new GLib.Variant('(b)', [begins]),
    ),
  lock: (active) =>
    tell(
      '/org/freedesktop/ScreenSaver',
      'org.freedesktop.ScreenSaver',
      'ActiveChanged',
      new GLib.Variant('(b)', [active]),
    ),
};
Gio.bus_own_name_on_connection(connection, 'org.freedesktop.login1', Gio.BusNameOwnerFlags.NONE, null, null);

const input = Gio.DataInputStream.new(Gio.UnixInputStream.new(0, false));
const read = () =>
  input.read_line_async(GLib.PRIORITY_DEFAULT, null, (_, result) => {
    const [line] = input.read_line_finish_utf8(result);
    if (line === null) return loop.quit();
    const [order, value] = JSON.parse(line);
    try {
      obey[order](value);
      print('done');
    } catch (error) {
      print(error.message);
    }
    read();
  });
read();
print('ready');
loop.run();
