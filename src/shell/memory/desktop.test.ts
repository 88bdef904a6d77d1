/*
 * Runs the shared desktop contract against the in-memory desktop. Each run gets a new
 * `MemoryDesktop`, and the callbacks turn the contract's user and page actions into calls on its
 * objects.
 */
import { desktopContract } from '../../../test/desktop/contract.ts';
import type { DesktopWindow } from '../desktop.ts';
import { display, MemoryDesktop } from './index.ts';
import type { MemoryWindow } from './windows.ts';

const pageOf = (window: DesktopWindow) => (window as MemoryWindow).page;

desktopContract(async () => {
  const desktop = new MemoryDesktop();
  return {
    desktop,
    bridge: '/bridge.js',
    invoke: (window, channel, ...args) => pageOf(window).invoke(channel, ...args),
    tell: (window, channel, ...args) => pageOf(window).tell(channel, ...args),
    visit: (window, url) => void pageOf(window).navigate(url),
    // Drops the channel: a push stored as `['news', 1, 2]` is reported as `[1, 2]`.
    heard: (window) => pageOf(window).received.map(([, ...payload]) => payload),
    missingPage(window) {
      // The error stays set, so later loads on this page fail too.
      pageOf(window).loadError = new Error('There is no such page');
      return 'missing.html';
    },
    async pointAt(place) {
      desktop.screen.cursor = place;
    },
    async resizeDisplay({ width, height }) {
      const { id } = desktop.screen.getPrimaryDisplay();
      // Builds the display anew under its id, so the work area follows: a height of 600 leaves
      // 560.
      desktop.screen.change(display(id, { x: 0, y: 0, width, height }));
    },
    // Acts on the newest icon and does nothing when there is none.
    clickTray: async () => desktop.tray.icons.at(-1)?.emit('click'),
    openTray: async () => desktop.tray.icons.at(-1)?.open(),
    chooseInTray: async (label) => void desktop.tray.icons.at(-1)?.chooseMenu(label),
    clickNotification: async () => desktop.notifications.shown.at(-1)?.emit('click'),
    dismissNotification: async () => desktop.notifications.shown.at(-1)?.close(),
    power: async (event) => desktop.powerMonitor.emit(event),
    pressShortcut: async (accelerator) => void desktop.globalShortcut.press(accelerator),
    pressEscape: async () => {},
    end: async () => {},
  };
});
