import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { defaultRestScreenPreferences } from '../../shared/values.ts';
import { display, MemoryDesktop } from '../../shell/memory/index.ts';
import { FramedWindows } from './framedWindows.ts';
import { OpenWindows } from './openWindows.ts';
import { RestScreenWindows } from './restScreenWindows.ts';

const turn = () => new Promise((done) => setTimeout(done));
const options = { title: 'Pet', width: 320, height: 220 };
const log = { logInfo: () => {}, logError: () => {} };

let desktop: MemoryDesktop;
let windows: OpenWindows;
beforeEach(() => {
  desktop = new MemoryDesktop({
    displays: [
      display(1, { x: 0, y: 0, width: 1920, height: 1080 }),
      display(2, { x: 1920, y: 0, width: 1280, height: 720 }),
    ],
  });
  windows = new OpenWindows({ desktop, log, bridgeFolder: '/bridges' });
});

test('a message counts only from the page of an open window', async () => {
  const pet = windows.open('pet', options);
  const ask = (fromMainFrame = true) => windows.senderOf({ sender: pet.page, fromMainFrame })?.role;
  expect([ask(), ask(false)]).toEqual(['pet', undefined]);
  pet.close();
  await turn();
  expect(ask()).toBeUndefined();
});

test('what a page complains about is written down once, whatever window it is in', () => {
  const errors: unknown[] = [];
  const logError = (...entry: unknown[]) => errors.push(entry);
  windows = new OpenWindows({ desktop, log: { ...log, logError }, bridgeFolder: '/bridges' });
  for (const role of ['pet', 'settings'] as const) {
    windows.open(role, options);
    const { page } = desktop.windows.find(role);
    for (let frame = 0; frame < 3; frame++) page.print('Uncaught TypeError', 'error');
    page.print('loaded', 'info');
  }
  expect(errors).toEqual([
    ['window.pageError', 'Uncaught TypeError', { role: 'pet' }],
    ['window.pageError', 'Uncaught TypeError', { role: 'settings' }],
  ]);
});

test('a push reaches the windows that the table names', () => {
  const heard = (['pet', 'chat', 'settings'] as const).map((role) => {
    windows.open(role, options);
    return desktop.windows.find(role).page.received;
  });
  const character = { characterId: 'brindel', petName: 'Momo' } as const;
  windows.push('pet:characterChanged', character);
  expect(heard).toEqual([[['pet:characterChanged', character]], [['pet:characterChanged', character]], []]);
});

test.each([
  ['the packaged pages', undefined, ['drop.html?x=1', './settings.html'], ['https://a.example/', 'file:///etc/passwd']],
  [
    'the development server',
    'http://localhost:5173/app/',
    ['http://localhost:5173/other'],
    ['http://localhost:5174/', 'file:///etc/passwd'],
  ],
])('a page stays within %s', async (_, developmentServer, allowed, refused) => {
  windows = new OpenWindows({ desktop, log, bridgeFolder: '/bridges', developmentServer });
  const window = windows.open('pet', options);
  await windows.loadRendererPage(window, { lang: 'zh' });
  const { page } = desktop.windows.find('pet');
  const home = page.getURL();
  expect(home).toMatch(/index\.html\?lang=zh$/);
  const travel = (to: string) => page.navigate(new URL(to, home).href);
  expect(refused.filter(travel)).toEqual([]);
  expect(allowed.filter(travel)).toEqual(allowed);
});

test('on a small screen the settings are as large as there is room', () => {
  const workArea = { x: 0, y: 30, width: 880, height: 570 };
  desktop = new MemoryDesktop({ displays: [{ ...display(1, { x: 0, y: 0, width: 880, height: 600 }), workArea }] });
  windows = new OpenWindows({ desktop, log, bridgeFolder: '/bridges' });
  new FramedWindows({ windows, getLanguage: () => 'zh', log }).openSettingsWindow();
  const { y, ...size } = desktop.windows.find('settings').getBounds();
  expect(size).toEqual({ x: 0, width: 880, height: 530 });
  expect(y).toBeGreaterThanOrEqual(workArea.y);
});

test('the settings open once and go where they are asked to, also while they still load', async () => {
  const framed = new FramedWindows({ windows, getLanguage: () => 'zh', log });
  framed.openSettingsWindow();
  framed.openSettingsWindow('pet');
  const { page } = desktop.windows.find('settings');
  expect(page.received).toEqual([]);
  await turn();
  framed.openSettingsWindow('pet');
  framed.openSettingsWindow();
  expect(page.received).toEqual([
    ['settings:navigate', 'pet'],
    ['settings:navigate', 'pet'],
  ]);
  expect(desktop.windows.open).toHaveLength(1);
  expect(desktop.windows.find('settings').isFocused()).toBe(true);

  page.emit('render-process-gone', 'crashed');
  framed.openSettingsWindow('pet');
  await turn();
  expect(desktop.windows.open).toHaveLength(1);
  expect(desktop.windows.find('settings').page.received).toEqual([['settings:navigate', 'pet']]);
});

test('the rest screen covers every display, and only a window lost by accident is reported', async () => {
  const clock = new ManualClock(1000);
  const rest = new RestScreenWindows({ screen: desktop.screen, windows, clock });
  let losses = 0;
  const request = {
    hostDisplayId: 2,
    language: 'en',
    preferences: { ...defaultRestScreenPreferences },
    hasShortcut: true,
    onLost: () => {
      losses++;
    },
  } as const;
  await rest.createRestScreenWindows(request);
  const [first, host] = desktop.windows.open;
  expect([first?.getBounds(), host?.getBounds()]).toEqual(desktop.screen.getAllDisplays().map(({ bounds }) => bounds));
  expect([first?.isVisible(), host?.isFocused()]).toEqual([true, true]);
  expect(Object.fromEntries(new URL(first?.page.getURL() ?? '').searchParams)).toEqual({
    displayId: '1',
    host: '0',
    lang: 'en',
    sessionStartedAt: '1000',
    restScreenMode: 'rotate',
    restScreenFixedSceneId: 'playground-walk',
    restScreenEnabledSceneIds: 'playground-walk,desktop-football',
  });
  await rest.createRestScreenWindows({
    ...request,
    preferences: { mode: 'fixed', fixedSceneId: 'playground-walk', enabledSceneIds: ['desktop-football'] },
  });
  await turn();
  expect([desktop.windows.open.length, losses]).toEqual([2, 0]);
  expect(desktop.windows.open[0]?.page.getURL()).toContain('restScreenEnabledSceneIds=playground-walk');
  desktop.windows.open[0]?.close();
  await turn();
  expect(losses).toBe(1);
  await rest.destroyRestScreenWindows();
  await turn();
  expect([desktop.windows.open.length, losses]).toEqual([0, 1]);
});

test('a rest screen that cannot be complete is not there at all', async () => {
  const rest = new RestScreenWindows({ screen: desktop.screen, windows, clock: new ManualClock() });
  const { create } = desktop.windows;
  desktop.windows.create = (given) => {
    const window = create.call(desktop.windows, given);
    if (given.x) window.page.loadError = new Error('broken');
    return window;
  };
  const request = {
    hostDisplayId: 9,
    language: 'zh',
    preferences: { ...defaultRestScreenPreferences },
    hasShortcut: true,
  } as const;
  await expect(rest.createRestScreenWindows({ ...request, onLost: () => {} })).rejects.toThrow('broken');
  await turn();
  expect(desktop.windows.open).toEqual([]);
  desktop.screen.getAllDisplays = () => [];
  await expect(rest.createRestScreenWindows({ ...request, onLost: () => {} })).rejects.toThrow(
    '没有可用于陪伴休息屏的显示器',
  );
});
