import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { PageMessages } from '../../src/shell/pageMessages.ts';
import { desktopContract } from './contract.ts';
import { obedientPages } from './obedientPages.ts';

vi.mock('electron', () => import('../fakes/electron.ts'));
const { app, desk, powerMonitor, screen } = await import('../fakes/electron.ts');
const { state } = await import('../fakes/electronWindow.ts');
const { createElectronDesktop } = await import('../../src/shell/electron/index.ts');
const { ElectronWindow } = await import('../../src/shell/electron/window.ts');

desktopContract(async () => {
  app.end = () => {};
  const desktop = await createElectronDesktop({
    appPath: join(import.meta.dirname, '../..'),
    pages: import.meta.dirname,
  });
  desktop.protocol.registerSchemesAsPrivileged([]);
  app.begin();
  let opened = desk.tray?.menu.items;
  return {
    desktop,
    ...obedientPages(desktop),
    async pointAt(place) {
      desk.pointer = place;
    },
    async resizeDisplay({ width, height }) {
      const { display } = desk;
      display.bounds = { x: 0, y: 0, width, height };
      display.workArea = { ...display.bounds };
      screen.emit('display-metrics-changed', {}, structuredClone(display), ['bounds', 'workArea']);
    },
    clickTray: async () => void desk.tray?.emit('click', {}),
    async openTray() {
      opened = desk.tray?.menu.items;
    },
    chooseInTray: async (label) => opened?.find((item) => item.label === label)?.click?.(),
    async clickNotification() {
      desk.notification?.emit('close', { reason: 'timedOut' });
      desk.notification?.emit('click', {});
    },
    dismissNotification: async () => void desk.notification?.emit('close', {}),
    power: async (event) => void powerMonitor.emit(event),
    pressShortcut: async (accelerator) => desk.shortcuts.get(accelerator)?.(),
    pressEscape: async () => desk.pressEscape(),
    end: async () => {},
  };
});

test('a window on a screen of 125 % keeps its size wherever it goes', () => {
  state.scaleFactor = 1.25;
  const window = new ElectronWindow(
    { role: 'pet', bridge: '', title: '', width: 321, height: 219 },
    new PageMessages(),
  );
  for (let step = 0; step < 50; step++) {
    const { x, y } = window.getBounds();
    window.setPosition(x - 7.3, y + 1);
  }
  const { width } = window.native.getBounds();
  expect([width - 321 < 3, window.getBounds()]).toMatchObject([true, { width: 321, height: 219 }]);
  window.destroy();
  state.scaleFactor = 1;
});

test('the pet stays above what is laid under it, also where all such windows share one level', () => {
  const windowOf = (role: string) =>
    new ElectronWindow({ role, bridge: '', title: '', width: 9, height: 9 }, new PageMessages());
  const pet = windowOf('pet');
  const under = windowOf('pet-drop');
  pet.setAlwaysOnTop(true, 'screen-saver');
  under.setAlwaysOnTop(true, 'floating');
  pet.showInactive();
  under.showInactive();
  expect(state.windows.map(({ id }) => id)).toEqual([under.id, pet.id]);
  for (const window of [pet, under]) window.destroy();
});
