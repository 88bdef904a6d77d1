import { execFile, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readdir, readFile, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { startVirtualScreen } from '../scripts/virtualScreen.mjs';
import { temporaryFolder } from '../src/main/base/temporaryFolder.fixture.ts';
import { bridgeMethods } from '../src/shared/channels/table.ts';
import type { PublicConfig } from '../src/shared/config.ts';
import { Hand } from './harness/hand.ts';
import { programsOf } from './harness/programsOf.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

test('what the user chooses is there at once everywhere, and again at the next start', async () => {
  const pet = await startPet();
  const settings = await pet.openSettings();
  expect((await settings.report()).title).toBe('Vantrel Pal · Settings');
  const page = await pet.window('pet');
  await page.evaluate('void api.onPetNameChanged((name) => { document.title = name })');
  await settings.evaluate(`api.setPetName(' Momo ')`);
  await until('the new name in the pet page', () => page.evaluate(`document.title === 'Momo'`));
  await settings.evaluate(`api.setLanguagePreference('zh')`);
  expect((await settings.report()).title).toBe('梵特尔 · 设置');
  expect((await pet.shown()).trayMenu).toContainEqual(expect.objectContaining({ label: '显示 / 隐藏宠物' }));
  expect(await pet.quit()).toBe(0);

  await pet.start();
  const config = await (await pet.window('pet')).evaluate<PublicConfig>('api.getConfig()');
  expect(config).toMatchObject({ petName: 'Momo', effectiveLanguage: 'zh' });
});

test('a second launch brings the hidden pet forward and ends; after an update it takes its place', async () => {
  const loginItem = (command: string) => `[Desktop Entry]\nName=Mine\nExec=${command}\n`;
  const pet = await startPet({ home: { '.config/autostart/vantrel-pal.desktop': loginItem('/gone/node /gone/pet') } });
  const page = await pet.window('pet');
  await pet.chooseInTray('Show / Hide Pet');
  await until('the pet to hide', async () => !(await page.report()).visible);
  const program = join(import.meta.dirname, '../out/main/index.js');
  const launch = () => {
    const child = spawn('node', [program], { env: pet.screen.environment });
    onTestFinished(() => void child.kill('SIGKILL'));
    return child;
  };
  const second = launch();
  expect(await text(second.stdout)).toBe('· The pet is already here.\n');
  expect(second.exitCode ?? (await once(second, 'exit'))[0]).toBe(0);
  await until('the pet to come forward', async () => (await page.report()).visible);
  const entry = await readFile(join(pet.screen.home, '.config/autostart/vantrel-pal.desktop'), 'utf8');
  expect(entry).toBe(loginItem(`"${process.execPath}" "${program}"`));

  process.kill(pet.pid, 'SIGSTOP');
  const third = launch();
  let complaints = '';
  third.stderr.on('data', (text) => (complaints += text));
  await until('a complaint', () => complaints.includes('does not answer'));
  third.kill('SIGINT');
  expect(await once(third, 'exit')).toEqual([0, null]);
  process.kill(pet.pid, 'SIGCONT');

  await utimes(program, new Date(), new Date());
  const updated = launch();
  expect(await pet.ended()).toBe(0);
  await until('the new pet', () => pet.hand.countWindows('vantrel-pal').then(Boolean));
  expect(updated.exitCode).toBeNull();
});

test.each([
  // Ctrl+C in a terminal goes to the whole process group.
  ['Ctrl+C sends', (npm: number) => process.kill(-npm, 'SIGINT')],
  ['the end of npm sends', (npm: number) => process.kill(npm, 'SIGKILL')],
])('"npm start" shows the pet, and %s it home with all that belongs to it', async (_, stop) => {
  const screen = await startVirtualScreen();
  onTestFinished(() => screen.close());
  const folder = join(import.meta.dirname, '..');
  const npm = spawn('npm', ['start'], { cwd: folder, env: screen.environment, stdio: 'ignore', detached: true });
  const hand = new Hand(screen.environment);
  await until('the pet', () => hand.countWindows('vantrel-pal').then(Boolean));
  stop(npm.pid!);
  await until('everything to end', () => !programsOf({ screen }, /^(npm|node|MainThread|gjs|WebKit)/).length);
});

test('a pet whose terminal was closed goes on, however much there is to print', async () => {
  const folder = temporaryFolder();
  const words = join(folder, 'words');
  spawnSync('mkfifo', [words]);
  // The desktop host prints what the test writes there.
  const host = `#!/bin/sh\nsetpriv --pdeathsig KILL cat '${words}' >&2 &\nPATH=\${PATH#*:} exec gjs "$@"\n`;
  await writeFile(join(folder, 'gjs'), host, { mode: 0o755 });
  const pet = await startPet({ environment: { PATH: `${folder}:${process.env.PATH}` } });
  pet.closeTerminal();
  // More than a pipe holds.
  await promisify(execFile)('dd', ['if=/dev/zero', `of=${words}`, 'bs=1000', 'count=1000'], { timeout: 10_000 });
  const logs = join(pet.screen.userData, 'logs');
  const [log = ''] = await readdir(logs);
  expect((await readFile(join(logs, log), 'utf8')).includes('uncaughtException')).toBe(false);
  expect(await pet.quit()).toBe(0);
});

test('a page reaches nothing but the calls of its own window, and a signal opens no debugger', async () => {
  const pet = await startPet();
  await pet.chooseInTray('Settings…');
  await pet.chooseInTray('Conversation Center…');
  for (const role of ['pet', 'settings', 'chat'] as const) {
    const reached = await (await pet.window(role)).evaluate('[typeof vantrelHost, ...Object.keys(api)]');
    expect(reached).toEqual(['undefined', ...bridgeMethods(role).map(({ name }) => name)]);
  }
  const page = await pet.window('pet');
  await expect(page.evaluate('api.moveWindow(1e9, 0), api.setPetWindowExpanded("wide")')).rejects.toThrow(
    'IPC 参数不合法',
  );
  process.kill(pet.pid, 'SIGUSR1');
  await page.evaluate('api.getConfig()');
  expect(await pet.quit()).toBe(0);
  expect(pet.said).not.toContain('Debugger');
});

test('without a sandbox the pages run all the same, and the log says so', async () => {
  const folder = temporaryFolder();
  await writeFile(join(folder, 'bwrap'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  const pet = await startPet({ environment: { PATH: `${folder}:${process.env.PATH}` } });
  const logs = join(pet.screen.userData, 'logs');
  const [log = ''] = await readdir(logs);
  await until('the log to say so', async () => (await readFile(join(logs, log), 'utf8')).includes('withoutSandbox'));
});

test.each([
  ['a screen', {}, 'Start it from a desktop, or with "DISPLAY= npm start"'],
  ['its desktop host', { PATH: '' }, 'sudo apt-get install gjs'],
])('without %s the pet says in a sentence what to do, and ends', async (_, environment, advice) => {
  const home = temporaryFolder();
  const program = join(import.meta.dirname, '../out/main/index.js');
  const env = { PATH: process.env.PATH, HOME: home, VANTREL_USER_DATA_DIR: home, ...environment };
  const { stdout, stderr, status } = spawnSync(process.execPath, [program], { env, encoding: 'utf8' });
  expect([status, stdout, stderr.trim().split('\n').length <= 2]).toEqual([1, '', true]);
  expect(stderr).toContain(advice);
});
