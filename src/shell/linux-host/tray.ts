import Dbusmenu from 'gi://Dbusmenu?version=0.4';
import GdkPixbuf from 'gi://GdkPixbuf?version=2.0';
import Gio from 'gi://Gio?version=2.0';
import GLib from 'gi://GLib?version=2.0';
import Gtk from 'gi://Gtk?version=3.0';
import { type BusObject, callMethod, sessionBus } from './bus.ts';
import type { MenuEntry, TrayState } from './protocol.ts';

const face = `
<node>
  <interface name="org.kde.StatusNotifierItem">
    <property name="Category" type="s" access="read"/>
    <property name="Id" type="s" access="read"/>
    <property name="Title" type="s" access="read"/>
    <property name="Status" type="s" access="read"/>
    <property name="IconName" type="s" access="read"/>
    <property name="IconPixmap" type="a(iiay)" access="read"/>
    <property name="ToolTip" type="(sa(iiay)ss)" access="read"/>
    <property name="ItemIsMenu" type="b" access="read"/>
    <property name="Menu" type="o" access="read"/>
    <method name="Activate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
    <method name="SecondaryActivate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
    <method name="ContextMenu"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
    <method name="Scroll"><arg type="i" direction="in"/><arg type="s" direction="in"/></method>
    <signal name="NewToolTip"/>
  </interface>
</node>`;

const itemPath = '/StatusNotifierItem';
const menuPath = '/MenuBar';

const panel: BusObject = {
  bus: 'session',
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  face: 'org.kde.StatusNotifierWatcher',
};

/** Whether a panel shows tray icons. */
export async function hasPanel(): Promise<boolean> {
  const [isThere] = await callMethod<[boolean]>(sessionBus, 'NameHasOwner', new GLib.Variant('(s)', [panel.name]));
  return isThere;
}

type Picture = [width: number, height: number, argb: Uint8Array];

function readPng(png: string): GdkPixbuf.Pixbuf {
  const stream = Gio.MemoryInputStream.new_from_bytes(new GLib.Bytes(GLib.base64_decode(png)));
  return GdkPixbuf.Pixbuf.new_from_stream(stream, null).add_alpha(false, 0, 0, 0);
}

/** Panels expect the alpha channel first. */
function pictureOf(pixbuf: GdkPixbuf.Pixbuf): Picture {
  const [width, height, stride] = [pixbuf.get_width(), pixbuf.get_height(), pixbuf.get_rowstride()];
  const rgba = pixbuf.get_pixels();
  const argb = new Uint8Array(width * height * 4);
  for (let pixel = 0; pixel < width * height; pixel++) {
    const from = Math.floor(pixel / width) * stride + (pixel % width) * 4;
    argb.set([rgba[from + 3]!, rgba[from]!, rgba[from + 1]!, rgba[from + 2]!], pixel * 4);
  }
  return [width, height, argb];
}

export interface TrayEvents {
  clicked(): void;
  /** `menu` is the number of the menu, `entry` the index in it. */
  chosen(menu: number, entry: number): void;
}

/** The tray icon. It is an object on the session bus, which the panel reads and calls. */
export class Tray {
  readonly #events: TrayEvents;
  readonly #menu = Dbusmenu.Server.new(menuPath);
  readonly #item = Gio.DBusExportedObject.wrapJSObject(face, this);
  readonly #watch: number;
  readonly #owned: number;
  #toolTip = '';
  #menuNumber = -1;
  #root = Dbusmenu.Menuitem.new();
  #items: Dbusmenu.Menuitem[] = [];

  readonly Category = 'ApplicationStatus';
  readonly Id = 'vantrel-pal';
  readonly Title = 'Vantrel Pal';
  readonly Status = 'Active';
  readonly IconName = '';
  readonly IconPixmap: Picture[];
  readonly ItemIsMenu = false;
  readonly Menu = menuPath;

  constructor(connection: Gio.DBusConnection, state: TrayState, events: TrayEvents) {
    this.#events = events;
    const icon = readPng(state.icon);
    this.IconPixmap = [pictureOf(icon)];
    // Also the icon of the application's windows.
    Gtk.Window.set_default_icon(icon);
    this.update(state);
    this.#item.export(connection, itemPath);
    const name = `org.kde.StatusNotifierItem-${new Gio.Credentials().get_unix_pid()}-1`;
    this.#owned = Gio.bus_own_name_on_connection(connection, name, Gio.BusNameOwnerFlags.NONE, null, null);
    // A panel that starts later, or again, learns of the icon when it appears.
    const appeared = () => {
      callMethod(panel, 'RegisterStatusNotifierItem', new GLib.Variant('(s)', [name])).catch(printerr);
    };
    const { NONE } = Gio.BusNameWatcherFlags;
    this.#watch = Gio.bus_watch_name_on_connection(connection, panel.name, NONE, appeared, null);
  }

  get ToolTip(): [string, Picture[], string, string] {
    return ['', [], this.#toolTip, ''];
  }

  Activate(): void {
    this.#events.clicked();
  }

  SecondaryActivate(): void {}

  ContextMenu(): void {}

  Scroll(): void {}

  update({ toolTip, menu, entries }: TrayState): void {
    if (menu !== this.#menuNumber) this.#replaceMenu(menu, entries);
    if (toolTip === this.#toolTip) return;
    this.#toolTip = toolTip;
    this.#item.emit_signal('NewToolTip', null);
  }

  destroy(): void {
    Gio.bus_unwatch_name(this.#watch);
    Gio.bus_unown_name(this.#owned);
    this.#item.unexport();
  }

  /** Keeps the old entries, but hidden: the user may have the old menu open and still choose one. */
  #replaceMenu(menu: number, entries: MenuEntry[]): void {
    const [oldRoot, old] = [this.#root, this.#items];
    this.#menuNumber = menu;
    this.#root = Dbusmenu.Menuitem.new();
    this.#items = entries.map((entry, index) => this.#menuItem(entry, menu, index));
    for (const item of this.#items) this.#root.child_append(item);
    for (const item of old) {
      oldRoot.child_delete(item);
      item.property_set_bool('visible', false);
      this.#root.child_append(item);
    }
    this.#menu.set_root(this.#root);
  }

  #menuItem(entry: MenuEntry, menu: number, index: number): Dbusmenu.Menuitem {
    const item = Dbusmenu.Menuitem.new();
    if (entry) {
      // A single underscore would mark a shortcut key.
      item.property_set('label', entry.label.replaceAll('_', '__'));
      item.property_set_bool('enabled', entry.enabled);
      item.connect('item-activated', () => this.#events.chosen(menu, index));
    } else item.property_set('type', 'separator');
    return item;
  }
}
