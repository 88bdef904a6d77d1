import fc from 'fast-check';
import { expect, test, vi } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { defaultRestScreenPreferences, type ShortcutWorks } from '../../shared/values.ts';
import type { WindowOptions } from '../../shell/desktop.ts';
import { display, MemoryDesktop } from '../../shell/memory/index.ts';
import { OpenWindows } from '../windows/openWindows.ts';
import { RestScreenWindows } from '../windows/restScreenWindows.ts';
import { RestScreenAdapter } from './restScreenAdapter.ts';

const keys = 'CommandOrControl+Alt+L';
/** Resolves when everything that was started has happened. */
const settled = () => new Promise<void>((done) => setImmediate(done));

async function startRestScreen({ displays = 1, keysWork = 'always' as ShortcutWorks } = {}) {
  const desktop = new MemoryDesktop({
    displays: Array.from({ length: displays }, (_, i) =>
      display(i + 1, { x: i * 1920, y: 0, width: 1920, height: 1080 }),
    ),
  });
  desktop.globalShortcut.works = keysWork;
  const clock = new ManualClock();
  const errors: string[] = [];
  const log = { logInfo() {}, logError: (event: string, error: unknown) => void errors.push(`${event}: ${error}`) };
  const pet = {
    isVisible: true,
    captureAndHidePet() {
      const wasVisible = pet.isVisible;
      pet.isVisible = false;
      return wasVisible;
    },
    restorePet(wasVisible: boolean) {
      pet.isVisible ||= wasVisible;
    },
    hidePetWindow() {
      pet.isVisible = false;
    },
  };
  const windows = new RestScreenWindows({
    screen: desktop.screen,
    windows: new OpenWindows({ desktop, log, bridgeFolder: '/' }),
    clock,
  });
  const feature = new RestScreenAdapter({
    ...{ desktop, pet, windows, clock, log },
    getLanguage: () => 'zh',
    getPreferences: () => structuredClone(defaultRestScreenPreferences),
    storeRestScreenPreferences() {},
  });
  await feature.setActive(true);
  await feature.setReady();
  /** Presses the shortcut, long enough after the last time. */
  const pressKeys = async () => {
    clock.advance(600);
    desktop.globalShortcut.press(keys);
    await settled();
  };
  const shown = () => desktop.windows.open.filter((window) => window.isVisible()).length;
  return { desktop, clock, errors, pet, windows, feature, pressKeys, shown };
}

test('the keys bring the rest screen over every display, once each time, and take it away again', async () => {
  const { desktop, clock, pet, feature, pressKeys, shown } = await startRestScreen({ displays: 2 });
  desktop.screen.cursor = { x: 2000, y: 10 };
  await pressKeys();
  expect([shown(), pet.isVisible, feature.answers?.isUp?.()]).toEqual([2, false, true]);
  expect(desktop.windows.open.map((window) => window.isFocused())).toEqual([false, true]);
  clock.advance(599);
  desktop.globalShortcut.press(keys);
  await settled();
  expect(shown()).toBe(2);
  await pressKeys();
  expect([shown(), pet.isVisible, feature.answers?.isUp?.()]).toEqual([0, true, false]);
});

test('keys that belong to another program leave the menus and the button', async () => {
  const { errors, feature, shown } = await startRestScreen({ keysWork: 'never' });
  expect(errors).toEqual(['restScreen.shortcutRegistrationFailed: Error: 快捷键已被占用']);
  expect(feature.answers?.shortcutWorks?.()).toBe('never');
  expect(await feature.answers?.toggle?.()).toBe('active');
  expect(shown()).toBe(1);
  expect(await feature.answers?.exit?.()).toBe('inactive');
});

test('keys that come only at times are no error, and end the rest screen, which has the keyboard', async () => {
  const { errors, feature, pressKeys, shown } = await startRestScreen({ keysWork: 'sometimes' });
  expect([errors, feature.answers?.shortcutWorks?.()]).toEqual([[], 'sometimes']);
  await feature.answers?.toggle?.();
  await pressKeys();
  expect(shown()).toBe(0);
});

test('a locked screen shows nothing, and the rest screen is there again when it opens', async () => {
  const { desktop, pet, feature, pressKeys, shown } = await startRestScreen();
  pet.isVisible = false;
  await pressKeys();
  desktop.powerMonitor.emit('lock-screen');
  await settled();
  expect(shown()).toBe(0);
  desktop.powerMonitor.emit('unlock-screen');
  await settled();
  expect(shown()).toBe(1);
  await feature.setActive(false);
  expect([desktop.windows.open, pet.isVisible]).toEqual([[], false]);
  expect(desktop.globalShortcut.press(keys)).toBe(false);
});

test.each([
  'createRestScreenWindows',
  'showRestScreenWindows',
  'hideRestScreenWindows',
  'destroyRestScreenWindows',
] as const)('when %s fails, the pet comes back and the log knows why', async (step) => {
  const { desktop, errors, pet, windows, feature, pressKeys } = await startRestScreen();
  vi.spyOn(windows, step as 'showRestScreenWindows').mockImplementationOnce(() => {
    throw new Error('broken');
  });
  await pressKeys();
  desktop.powerMonitor.emit('lock-screen');
  await feature.answers?.exit?.();
  expect([pet.isVisible, feature.answers?.isUp?.()]).toEqual([true, false]);
  expect(errors).toEqual(['restScreen.failedOpen: Error: broken']);
  await pressKeys();
  expect(feature.answers?.isUp?.()).toBe(true);
});

test('whatever happens in whatever order, no window stays behind and the pet comes back', async () => {
  const events = ['keys', 'lock', 'unlock', 'crash', 'close', 'hang', 'resize', 'unplug', 'plug', 'off', 'on'] as const;
  const happening = fc.record({
    event: fc.constantFrom(...events),
    /** Turns of the event loop before the next event. */
    turns: fc.constantFrom(0, 1, 2, 3, 5, 8, 100),
    loadFails: fc.boolean(),
  });
  await fc.assert(
    fc.asyncProperty(
      fc.integer({ min: 1, max: 4 }),
      fc.boolean(),
      fc.array(happening, { maxLength: 12 }),
      async (displays, petIsThere, story) => {
        const { desktop, clock, pet, feature } = await startRestScreen({ displays });
        pet.isVisible = petIsThere;
        let loadFails = false;
        const { create } = desktop.windows;
        desktop.windows.create = (options: WindowOptions) => {
          const window = create.call(desktop.windows, options);
          if (loadFails) window.page.loadError = new Error('cannot be loaded');
          return window;
        };
        const { screen, windows, powerMonitor, globalShortcut } = desktop;
        const [first] = screen.getAllDisplays();
        const happen: Record<(typeof events)[number], () => unknown> = {
          keys() {
            clock.advance(600);
            globalShortcut.press(keys);
          },
          lock: () => powerMonitor.emit('lock-screen'),
          unlock: () => powerMonitor.emit('unlock-screen'),
          crash: () => windows.open[0]?.page.emit('render-process-gone', 'crashed'),
          close: () => windows.open.at(-1)?.close(),
          hang: () => windows.open[0]?.emit('unresponsive'),
          resize: () => screen.change({ ...first!, bounds: { x: 0, y: 0, width: 640, height: 480 } }),
          unplug: () => screen.detach(screen.getAllDisplays().at(-1)?.id ?? 0),
          plug: () => screen.attach([first!, display(9, { x: 1920, y: 0, width: 800, height: 600 })]),
          off: () => void feature.setActive(false),
          on: () => void feature.setActive(true),
        };
        for (const { event, turns, loadFails: fails } of story) {
          loadFails = fails;
          happen[event]();
          for (let turn = 0; turn < turns; turn++) await undefined;
          if (turns === 100) await settled();
          const covered = windows.open.map(({ page }) => new URL(page.getURL() || 'memory:?').searchParams);
          expect(new Set(covered.map((query) => query.get('sessionStartedAt'))).size).toBeLessThan(
            2 + Number(turns < 100),
          );
        }
        await settled();
        const isUp = feature.answers?.isUp?.() ?? false;
        expect(windows.open).toHaveLength(isUp ? screen.getAllDisplays().length : 0);
        expect(pet.isVisible).toBe(petIsThere && !isUp);
        await feature.setActive(false);
        await settled();
        expect([windows.open.length, pet.isVisible]).toEqual([0, petIsThere]);
      },
    ),
    { numRuns: 500 },
  );
});
