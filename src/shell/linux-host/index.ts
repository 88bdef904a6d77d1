/** The desktop host: shows the windows, menus and dialogs that main asks for, and knows no feature. */

import Gdk from 'gi://Gdk?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import Gtk from 'gi://Gtk?version=3.0';
import system from 'system';
import { connect } from './bus.ts';
import { fromGtk } from './density.ts';
import { showMessageBox, showOpenFolderDialog, showSaveDialog } from './dialogs.ts';
import { readCursor, readDisplays, watchDisplays } from './displays.ts';
import { openAddress, openFile, showInFolder } from './launcher.ts';
import { popUpMenu } from './menu.ts';
import { awaitNotificationServer, Notifications } from './notifications.ts';
import { pictureOfPage, pictureOfScreen } from './pictures.ts';
import { Pipe } from './pipe.ts';
import { watchPower } from './power.ts';
import type { HostCalls, MainCalls } from './protocol.ts';
import { canUseSandbox } from './sandbox.ts';
import { readKey } from './secrets.ts';
import { bindShortcut, unbindShortcut } from './shortcuts.ts';
import { hasPanel, Tray } from './tray.ts';
import { Web } from './web.ts';
import { HostWindows } from './windows.ts';
import { Wire } from './wire.ts';

const [programFolder = '', pages = ''] = system.programArgs;

// Only X11 lets a program place its windows. Programs that are opened from here keep the user's own choice.
Gdk.set_allowed_backends('x11');
// The names under which desktops list the windows.
GLib.set_prgname('vantrel-pal');
GLib.set_application_name('Vantrel Pal');
/** Main tells the user what this exit code means. */
const noDisplay = 3;
if (!Gtk.init_check(null)[0]) system.exit(noDisplay);

const pipe = new Pipe();
const main: Wire<MainCalls, HostCalls> = new Wire(
  {
    cursor() {
      const { x, y } = fromGtk({ ...readCursor(), width: 0, height: 0 });
      return { x, y };
    },
    addScheme: (scheme, privileges) => web.addScheme(scheme, privileges, (request) => main.ask('serve', request)),

    createWindow: (id, options, state) => windows.create(id, options, state),
    changeWindow: (id, turn, change) => windows.get(id)?.change(turn, change),
    focusWindow: (id) => windows.get(id)?.focus(),
    closeWindow: (id) => windows.get(id)?.close(),
    destroyWindow: (id) => windows.destroy(id),

    loadPage: (id, url) => windows.get(id)?.page.load(url),
    reloadPage: (id) => windows.get(id)?.page.reload(),
    tellPage: (id, message) => windows.get(id)?.tellPage(message),
    evaluate: async (id, expression) => windows.get(id)?.page.evaluate(expression) ?? {},
    async takePicture(id) {
      const page = id === null ? undefined : windows.get(id)?.page;
      return page ? pictureOfPage(page.view) : pictureOfScreen();
    },

    showMessageBox: (id, options) => showMessageBox(windows.widget(id), options),
    showSaveDialog: (id, options) => showSaveDialog(windows.widget(id), options),
    showOpenFolderDialog: (id, options) => showOpenFolderDialog(windows.widget(id), options),
    popUpMenu: async (id, entries) => {
      const window = windows.get(id);
      window?.releaseButtons();
      return window ? popUpMenu(window.widget, window.lastInput, entries) : null;
    },
    hasPanel,
    async setTray(state) {
      const connection = await session;
      if (state && tray) tray.update(state);
      else if (state && connection) {
        tray = new Tray(connection, state, {
          clicked: () => main.tell('trayClicked'),
          chosen: (menu, entry) => main.tell('trayChosen', menu, entry),
        });
      } else {
        tray?.destroy();
        tray = null;
      }
    },

    writeClipboard: (text) => Gtk.Clipboard.get_default(Gdk.Display.get_default()!).set_text(text, -1),
    openAddress,
    openFile,
    showInFolder,
    notify: (notification, options) => notifications.show(notification, options),
    closeNotification: (notification) => void notifications.close(notification),
    bindShortcut: (accelerator) => bindShortcut(accelerator, () => main.tell('shortcutPressed', accelerator)),
    unbindShortcut,
    readKey,
  },
  (line) => pipe.write(line),
);

const session = connect('session').catch(() => null);
let tray: Tray | null = null;
const notifications = new Notifications({
  clicked: (notification) => main.tell('notificationClicked', notification),
  closed: (notification) => main.tell('notificationClosed', notification),
  failed: (notification, message) => main.tell('notificationFailed', notification, message),
});

const hasSandbox = canUseSandbox();
main.tell('ready', readDisplays(), hasSandbox);
const web = new Web({ programFolder, pages, hasSandbox });
const windows = new HostWindows(web, main);
pipe.read(
  (line) => main.receive(line),
  () => system.exit(0),
);

watchDisplays((displays) => main.tell('displaysChanged', displays));
watchPower((event) => main.tell('power', event));
awaitNotificationServer(() => main.tell('supportsNotifications')).catch(() => {});
Gtk.main();
