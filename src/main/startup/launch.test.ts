import { EventEmitter } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { appTexts } from '../../shared/i18n/app.ts';
import { MemoryDesktop } from '../../shell/memory/index.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { launch } from './launch.ts';

const texts = appTexts.en;
const appPath = join(import.meta.dirname, '../../..');

let home: string;
beforeEach(() => {
  home = temporaryFolder();
});

const turn = () => new Promise((done) => setTimeout(done));

function start(circumstances: ConstructorParameters<typeof MemoryDesktop>[0] = {}) {
  const desktop = new MemoryDesktop({ home, appPath, ...circumstances });
  const process = new EventEmitter();
  const started = launch(desktop, {}, process);
  onTestFinished(async () => {
    await started;
    desktop.app.quit();
    await expect.poll(() => desktop.app.ended).toBe(0);
  });
  return { desktop, process, started };
}

const logged = (wanted: string) => {
  const folder = join(home, '.config/vantrel-pal/logs');
  const lines = readdirSync(folder).flatMap((name) => readFileSync(join(folder, name), 'utf8').trim().split('\n'));
  return lines.map((line) => JSON.parse(line)).filter(({ level }) => level === wanted);
};

test('the pet comes with its tray, answers, comes forward at a second launch and leaves in order', async () => {
  const { desktop, started } = start();
  await started;
  const pet = desktop.windows.find('pet');
  expect([pet.isVisible(), pet.isFocused()]).toEqual([true, false]);
  expect(await pet.page.invoke('config:get')).toMatchObject({ petTossEnabled: true, effectiveLanguage: 'en' });
  expect(await pet.page.invoke('conversation:isAvailable')).toBe(true);
  expect(await pet.page.invoke('applicationRuntime:getOverview')).toMatchObject({ schemaVersion: 1 });

  const [tray] = desktop.tray.icons;
  expect(tray?.chooseMenu(texts.trayVersion('0.5.0'))).toBe(false);
  expect(tray?.chooseMenu(texts.trayToggle)).toBe(true);
  expect(pet.isVisible()).toBe(false);
  desktop.app.emit('second-instance');
  expect(pet.isFocused()).toBe(true);
  pet.close();
  await turn();
  desktop.app.emit('second-instance');
  await turn();
  expect(desktop.windows.find('pet').isVisible()).toBe(true);

  tray?.chooseMenu(texts.trayQuit);
  desktop.app.quit();
  expect(desktop.app.ended).toBeUndefined();
  await expect.poll(() => desktop.app.ended).toBe(0);
  expect(desktop.tray.icons).toEqual([]);
});

test('the tray waits for a feature that is still starting, and shows the card of one that is off', async () => {
  const { desktop, started } = start();
  const create = desktop.tray.create.bind(desktop.tray);
  vi.spyOn(desktop.tray, 'create').mockImplementation((icon) => {
    const tray = create(icon);
    queueMicrotask(() => tray.chooseMenu(texts.trayConversation));
    return tray;
  });
  const isOpen = (role: string) => desktop.windows.open.some((window) => window.role === role);
  await started;
  await expect.poll(() => isOpen('chat')).toBe(true);
  expect(isOpen('settings')).toBe(false);

  const [tray] = desktop.tray.icons;
  tray?.chooseMenu(texts.traySettings);
  const { page } = desktop.windows.find('settings');
  const pluginId = 'builtin.rest-screen';
  expect(await page.invoke('plugins:setEnabled', pluginId, false)).toMatchObject({ ok: true });
  tray?.chooseMenu(texts.trayRestScreen);
  await expect.poll(() => page.received).toContainEqual(['settings:navigate', { pluginId }]);
  expect(logged('error')).toEqual([]);
});

test('the right click menu follows the conversation and the language', async () => {
  const { desktop, started } = start({ languages: ['zh-Hans-CN'] });
  await started;
  const pet = desktop.windows.find('pet');
  pet.page.tell('pet:contextMenu');
  expect(pet.chooseMenu(appTexts.zh.petMenuSettings)).toBe(true);
  const settings = desktop.windows.find('settings');
  expect(settings.getTitle()).toBe('梵特尔 · 设置');
  await settings.page.invoke('language:set', 'en');
  expect([settings.getTitle(), desktop.tray.icons[0]?.toolTip]).toEqual([texts.settingsWindowTitle, 'Vantrel Pal']);
  pet.page.tell('pet:contextMenu');
  expect(pet.chooseMenu(texts.petMenuConversation)).toBe(true);
  expect(desktop.windows.find('chat').getTitle()).toBe(texts.conversationWindowTitle);
});

test.each(['sometimes', 'never'] as const)('where the keys %s work, without a tray, the menu helps', async (works) => {
  const { desktop, started } = start();
  desktop.globalShortcut.works = works;
  desktop.tray.hasPlace = false;
  await started;
  const pet = desktop.windows.find('pet');
  const choose = (label: string) => {
    pet.page.tell('pet:contextMenu');
    return pet.chooseMenu(label);
  };
  for (const times of [1, 2]) {
    choose(texts.petMenuHide);
    await expect.poll(() => pet.isVisible()).toBe(false);
    expect(desktop.dialog.shown.map(({ message }) => message)).toEqual([texts.petComesBack]);
    desktop.app.emit('second-instance');
    expect(pet.isVisible(), `${times}`).toBe(true);
  }
  await expect.poll(() => choose(texts.trayRestScreen)).toBe(true);
  await expect.poll(() => desktop.windows.open.map(({ role }) => role)).toContain('rest-screen');
  const { searchParams } = new URL(desktop.windows.find('rest-screen').page.getURL());
  expect(searchParams.get('shortcut')).toBe(works === 'never' ? '0' : null);
});

test('what fails at the start costs neither the pet nor what comes after it', async () => {
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { desktop, process, started } = start({ appPath: home });
  await started;
  expect(desktop.tray.icons).toEqual([]);
  expect(desktop.windows.find('pet').isVisible()).toBe(true);
  expect(await desktop.windows.find('pet').page.invoke('conversation:isAvailable')).toBe(true);
  process.emit('uncaughtException', new Error('unforeseen'));
  expect(logged('error')).toMatchObject([
    { event: 'main.unhandledRejection', details: { step: 'showTray' } },
    { event: 'proactiveContent.disabledInvalidFallback' },
    { event: 'tapReplies.disabledInvalidFallback' },
    { event: 'routineReminders.disabledInvalidFallback' },
    { event: 'main.uncaughtException', details: { error: { message: 'unforeseen' } } },
  ]);
  complaints.mockRestore();
});

test('the folder of an earlier version is closed to others, and a missing sandbox is noted', async () => {
  const userData = join(home, '.config/vantrel-pal');
  mkdirSync(userData, { recursive: true, mode: 0o755 });
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {});
  await start({ hasSandbox: false }).started;
  expect(statSync(userData).mode & 0o777).toBe(0o700);
  expect(logged('info')).toContainEqual(expect.objectContaining({ event: 'app.withoutSandbox' }));
  complaints.mockRestore();
});

test('a second instance and a quit during the start leave nothing behind', async () => {
  const second = start({ lockTaken: true });
  await second.started;
  expect([second.desktop.app.ended, second.desktop.windows.open]).toEqual([0, []]);
  const hasty = start();
  hasty.desktop.app.quit();
  await hasty.started;
  expect(hasty.desktop.windows.open).toEqual([]);
  await expect.poll(() => hasty.desktop.app.ended).toBe(0);
});
