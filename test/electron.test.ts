import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../src/main/base/temporaryFolder.fixture.ts';
import type { PublicConfig } from '../src/shared/config.ts';
import type { TopLevel } from '../src/shell/desktop.ts';
import { PageMessages } from '../src/shell/pageMessages.ts';
import { app } from './fakes/electron.ts';
import { type BrowserWindow, levels } from './fakes/electronWindow.ts';
import { Driver } from './harness/driver.ts';
import { until } from './harness/until.ts';

test.each(['darwin', 'win32'])('on %s the application opens its windows and goes home at Ctrl+C', async (platform) => {
  const home = temporaryFolder();
  const socket = join(home, 'driver');
  const application = spawn(process.execPath, ['test/fakes/asElectron.ts', '.'], {
    env: {
      PATH: process.env.PATH,
      HOME: home,
      ELECTRON_PLATFORM: platform,
      VANTREL_USER_DATA_DIR: join(home, 'data'),
      VANTREL_E2E_DRIVER: socket,
      VANTREL_E2E_BUNDLED_FIRST_PARTY_PLUGINS: '1',
    },
    stdio: ['ignore', 'inherit', 'pipe'],
  });
  const ended = once(application, 'close');
  onTestFinished(async () => {
    application.kill('SIGKILL');
    await ended;
  });
  let said = '';
  application.stderr.on('data', (text) => (said += text));

  const driver = await until('the application', () => Driver.connect(socket).catch(() => null), { patience: 20_000 });
  const shown = async () => {
    const windows = await driver.call('windows', {});
    return windows.filter(({ visible }) => visible).map(({ role, title }) => `${role}: ${title}`);
  };
  await until('the pet', async () => (await shown()).some((window) => window.startsWith('pet:')));
  for (const [label, window] of [
    ['Settings…', 'settings: Vantrel Pal · Settings'],
    ['Conversation Center…', 'chat: Vantrel Pal · Conversation Center'],
    ['Companion Rest Screen', 'rest-screen: Vantrel Pal · Companion Rest Screen'],
  ] as const) {
    await until(label, () => driver.call('chooseMenu', { menu: 'tray', label }));
    await until(window, async () => (await shown()).includes(window));
  }
  const ask = (expression: string) => driver.call('evaluate', { window: 'settings', expression });
  expect((await ask('api.getConfig()')) as PublicConfig).toMatchObject({ effectiveLanguage: 'en' });
  await expect(ask(`api.setPetName('x'.repeat(1000))`)).rejects.toThrow('IPC 参数不合法');
  // As a terminal sends it through the programs that have started the pet.
  for (let times = 0; times < 3; times++) application.kill('SIGINT');
  expect(await ended).toEqual([0, null]);
  expect(said).toBe('');
});

test('on macOS menus and the words that an input method proposes lie above the pet, and below a rest screen', async () => {
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: 'darwin' });
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }));
  vi.doMock('electron', () => import('./fakes/electron.ts'));
  const { ElectronWindow } = await import('../src/shell/electron/window.ts');
  app.begin();
  const levelOf = (level: TopLevel, simpleFullscreen = false) => {
    const options = { role: '', bridge: '', title: '', width: 9, height: 9, simpleFullscreen };
    const window = new ElectronWindow(options, new PageMessages());
    window.setAlwaysOnTop(true, level);
    return (window.native as unknown as BrowserWindow).level;
  };
  const pet = levelOf('screen-saver');
  expect(pet).toBeGreaterThan(levelOf('floating'));
  expect(pet).toBeLessThan(levels.proposedWords);
  expect(levelOf('screen-saver', true)).toBeGreaterThan(levels.menu);
});
