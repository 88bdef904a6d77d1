/** The desktop under the application: shows what main asks for and knows no feature. */
import Gtk from 'gi://Gtk?version=3.0';
import system from 'system';
import { readCursor, readDisplays } from './displays.ts';

import { Pipe } from './pipe.ts';
import type { HostCalls, MainCalls } from './protocol.ts';
import { Web } from './web.ts';
import { HostWindow } from './window.ts';
import { Wire } from './wire.ts';

const [programFolder = '', pages = ''] = system.programArgs;

if (!Gtk.init_check(null)[0]) system.exit(3);

const windows = new Map<number, HostWindow>();
const pipe = new Pipe();
const web = new Web({ programFolder, pages });

/**
 * A window manager has one always-on-top level. It keeps a window above the one
 * that it belongs to, once it knows both: so the upper level belongs to the lower.
 */
function orderLevels(): void {
  const all = [...windows.values()];
  const lower = all.find(({ level }) => level === 'floating');
  for (const window of all) if (lower && window.level === 'screen-saver') window.stayAbove(lower);
}

const calls: HostCalls = {
  addScheme: (scheme, privileges) => web.addScheme(scheme, privileges, (request) => main.ask('serve', request)),
  cursor: readCursor,
  createWindow(id, options, state) {
    const page = web.createPage(options.bridge, {
      said: (message) => main.tell('pageSaid', id, message),
      loaded: (url, error) => {
        main.tell('pageLoaded', id, url, error);
        main.tell('windowReady', id);
      },
      gone: (reason) => main.tell('pageGone', id, reason),
      drawn: (size) => windows.get(id)?.drawn(size),
      mayNavigate: (url) => main.ask('mayNavigate', id, url),
    });
    const window = new HostWindow(options, state, page, {
      moved: (turn, bounds) => main.tell('windowMoved', id, turn, bounds),
      mapped: orderLevels,
      focused: (focused) => main.tell('windowFocused', id, focused),
      closed: () => {
        windows.delete(id);
        main.tell('windowClosed', id);
      },
    });
    windows.set(id, window);
  },
  changeWindow: (id, turn, change) => windows.get(id)?.change(turn, change),
  focusWindow: (id) => windows.get(id)?.focus(),
  closeWindow: (id) => windows.get(id)?.close(),
  destroyWindow(id) {
    windows.get(id)?.destroy();
    windows.delete(id);
  },
  loadPage: (id, url) => windows.get(id)?.page.load(url),
  reloadPage: (id) => windows.get(id)?.page.reload(),
  tellPage: (id, message) => windows.get(id)?.tellPage(message),
};

const main = new Wire<MainCalls, HostCalls>(calls, (line) => pipe.write(line));
pipe.read(
  (line) => main.receive(line),
  () => system.exit(0),
);
main.tell('ready', readDisplays());
Gtk.main();
