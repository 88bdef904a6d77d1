import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../src/main/base/temporaryFolder.fixture.ts';
import type { PublicConfig } from '../src/shared/config.ts';
import { Driver } from './harness/driver.ts';
import { until } from './harness/until.ts';

test('the application starts on Electron when its main script has been read, opens its windows and quits', async () => {
  const home = temporaryFolder();
  const socket = join(home, 'driver');
  const application = spawn(process.execPath, ['test/fakes/asElectron.ts', '.'], {
    env: {
      PATH: process.env.PATH,
      HOME: home,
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
  for (const label of ['Settings…', 'Conversation Center…']) {
    await until(label, () => driver.call('chooseMenu', { menu: 'tray', label }));
  }
  await until('its windows', async () => (await shown()).length >= 3);
  expect(await shown()).toEqual(
    expect.arrayContaining(['settings: Vantrel Pal · Settings', 'chat: Vantrel Pal · Conversation Center']),
  );
  const ask = (expression: string) => driver.call('evaluate', { window: 'settings', expression });
  expect((await ask('api.getConfig()')) as PublicConfig).toMatchObject({ effectiveLanguage: 'en' });
  await expect(ask(`api.setPetName('x'.repeat(1000))`)).rejects.toThrow('IPC 参数不合法');
  // As a terminal sends it through the programs that have started the pet.
  for (let times = 0; times < 3; times++) application.kill('SIGINT');
  expect(await ended).toEqual([0, null]);
  expect(said).toBe('');
});
