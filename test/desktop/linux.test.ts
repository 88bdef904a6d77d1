import { join } from 'node:path';
import { vi } from 'vitest';
import { startVirtualScreen } from '../../scripts/virtualScreen.mjs';
import { createLinuxDesktop } from '../../src/shell/linux/index.ts';
import { Hand } from '../harness/hand.ts';
import { startSession } from '../harness/session.ts';
import { until } from '../harness/until.ts';
import { desktopContract } from './contract.ts';
import { obedientPages } from './obedientPages.ts';

const keys: Record<string, string> = { 'CommandOrControl+Alt+L': 'ctrl+alt+l' };

desktopContract(async () => {
  const screen = await startVirtualScreen();
  // Sleep is announced on the system bus, on which a test may not send: the session bus takes its place.
  const environment = { ...screen.environment, DBUS_SYSTEM_BUS_ADDRESS: screen.environment.DBUS_SESSION_BUS_ADDRESS };
  Object.assign(process.env, environment);
  // Whoever runs the tests may sit in a Wayland session.
  delete process.env.WAYLAND_DISPLAY;
  const session = await startSession(environment);
  // The desktop exits the process when its screen is gone, which would end the test.
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  const desktop = createLinuxDesktop({ appPath: join(import.meta.dirname, '../..'), pages: import.meta.dirname });
  const hand = new Hand(screen.environment);

  return {
    desktop,
    ...obedientPages(desktop),
    pointAt: (place) => hand.move(place),
    resizeDisplay: (size) => screen.resize(size),
    clickTray: () => session('clickTray'),
    openTray: (label) => session('openTray', label),
    chooseInTray: (label) => session('chooseInTray', label),
    clickNotification: () => session('clickNotification'),
    dismissNotification: () => session('dismissNotification'),
    power: (event) =>
      event.endsWith('screen') ? session('lock', event === 'lock-screen') : session('sleep', event === 'suspend'),
    pressShortcut: (accelerator) => hand.key(keys[accelerator] ?? accelerator),
    async pressEscape(title) {
      await hand.takeUp(title);
      await hand.key('Escape');
    },
    async end() {
      exit.mockClear();
      await screen.close();
      await until('the desktop to notice that its screen is gone', () => exit.mock.calls.length > 0);
      process.exitCode = undefined;
    },
  };
});
