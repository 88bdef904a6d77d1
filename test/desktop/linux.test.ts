import { join } from 'node:path';
import { vi } from 'vitest';
import { startVirtualScreen } from '../../scripts/virtualScreen.mjs';
import { createLinuxDesktop } from '../../src/shell/linux/index.ts';
import { Hand } from '../harness/hand.ts';
import { startSession } from '../harness/session.ts';
import { until } from '../harness/until.ts';
import { desktopContract } from './contract.ts';

const keys: Record<string, string> = { 'CommandOrControl+Alt+L': 'ctrl+alt+l' };

desktopContract(async () => {
  const screen = await startVirtualScreen();
  // The news of sleep come on the system's own bus, where a test has no say.
  const environment = { ...screen.environment, DBUS_SYSTEM_BUS_ADDRESS: screen.environment.DBUS_SESSION_BUS_ADDRESS };
  Object.assign(process.env, environment);
  const session = await startSession(environment);
  // The application may quit; the test goes on.
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  const desktop = createLinuxDesktop({ appPath: join(import.meta.dirname, '../..'), pages: import.meta.dirname });
  const hand = new Hand(screen.environment);

  const calls = new Map<unknown, PromiseWithResolvers<unknown>>();
  const heard = new Map<unknown, unknown[][]>();
  desktop.ipc.on('answer', (_, number, value, error) => {
    if (error === undefined) calls.get(number)?.resolve(value);
    else calls.get(number)?.reject(new Error(String(error)));
  });
  desktop.ipc.on('heard', ({ sender }, ...payload) => {
    heard.set(sender, [...(heard.get(sender) ?? []), payload]);
  });

  return {
    desktop,
    bridge: join(import.meta.dirname, 'trialBridge.js'),
    invoke(window, channel, ...args) {
      const number = calls.size;
      const call = Promise.withResolvers<unknown>();
      calls.set(number, call);
      window.page.send('invoke', number, channel, ...args);
      return call.promise;
    },
    tell: (window, channel, ...args) => window.page.send('tell', channel, ...args),
    visit: (window, url) => window.page.send('visit', url),
    missingPage: () => 'missing.html',
    heard: (window) => heard.get(window.page) ?? [],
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
