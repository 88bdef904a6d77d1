import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { systemClock } from '../../shared/clock.ts';
import { OutsideTools } from '../base/outsideTools.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { commandCandidates, type Machine, resolveRuntimeCommand, runtimeCommandEnvironment } from './commandLookup.ts';
import { probeDshWebPort, waitForDshWeb } from './dshWeb.ts';
import { AgentRuntimeLauncher, type LauncherGiven } from './launcher.ts';
import { terminalLauncherScript } from './terminal.ts';

let home: string;
beforeEach(() => {
  home = join(temporaryFolder(), "it's home");
});

function program(name: string, script: string, folder = 'bin'): string {
  const path = join(home, folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o700);
  return path;
}

function launcher(changes: Partial<LauncherGiven> = {}): AgentRuntimeLauncher {
  const environment = { PATH: `${join(home, 'bin')}:/usr/bin:/bin`, HOME: home, VANTREL_SECRET: 'x' };
  const machine: Machine = { platform: 'linux', home, environment };
  return new AgentRuntimeLauncher({
    userDataDirectory: join(home, 'data'),
    machine,
    tools: new OutsideTools({ environment }),
    resolveCommand: (name) => resolveRuntimeCommand(name, machine),
    openInBrowser: () => {},
    clock: systemClock,
    ...changes,
  });
}

test('Codex opens in a terminal, at home, and is told where it runs', async () => {
  const said = join(home, 'said');
  program('codex', `pwd > "$HOME/out"; env | grep VANTREL >> "$HOME/out"; mv "$HOME/out" "$HOME/said"`);
  await expect(launcher({ machine: { platform: 'linux', home, environment: {} } }).open('codex_cli')).rejects.toThrow(
    'OPEN_FAILED',
  );
  program('x-terminal-emulator', '[ "$1" = -e ] && exec "$2"');
  await launcher().open('codex_cli');
  await vi.waitFor(() => expect(existsSync(said)).toBe(true), 20_000);
  expect(readFileSync(said, 'utf8')).toBe(`${home}\nVANTREL_CODEX_SURFACE=codex_cli\n`);
  await expect(launcher().open('workbuddy_desktop')).rejects.toThrow('OPEN_FAILED');
  rmSync(join(home, 'bin/codex'));
  await expect(launcher().open('codex_cli')).rejects.toMatchObject({ code: 'ENOENT' });
});

test('DeepSeek Harness is started with its own Node, only when its port is free, and its page is opened once', async () => {
  const nvm = '.nvm/versions/node/v22.12.0/bin';
  program('dsh', 'exec node "$1"', nvm);
  program('node', 'echo "$1" > "$HOME/said"', nvm);
  program('x-terminal-emulator', 'exec "$2"');
  const opened: string[] = [];
  const openInBrowser = (url: string) => opened.push(url);
  await expect(launcher({ probeDshWeb: async () => 'occupied' }).open('dsh_web')).rejects.toThrow('PORT_IN_USE');
  const answers = ['available', 'available', 'dsh'] as const;
  let asked = 0;
  const ours = launcher({ openInBrowser, probeDshWeb: async () => answers[asked++] ?? 'dsh' });
  await ours.open('dsh_web');
  // DeepSeek Harness has opened its page by itself: a second one would be too many.
  expect(opened).toEqual([]);
  await ours.open('dsh_web');
  expect(opened).toEqual(['http://127.0.0.1:3080']);
  await vi.waitFor(() => expect(readFileSync(join(home, 'said'), 'utf8')).toBe('web\n'), 20_000);
  const after = (_: number, run: () => void) => {
    run();
    return () => {};
  };
  await expect(waitForDshWeb(async () => 'available', { after })).rejects.toThrow('START_FAILED');
});

test('only DeepSeek Harness is taken for it', async () => {
  let server: Server | undefined;
  const answerOf = async (body: string | undefined) => {
    server = createServer((_, response) => {
      if (body !== undefined) response.end(body);
    }).listen(0, '127.0.0.1');
    await new Promise((resolve) => server?.once('listening', resolve));
    const { port } = server.address() as AddressInfo;
    const answer = await probeDshWebPort(port);
    server.closeAllConnections();
    await new Promise((resolve) => server?.close(resolve));
    return [answer, await probeDshWebPort(port)];
  };
  expect(await answerOf('<title>DeepSeek Harness</title>')).toEqual(['dsh', 'available']);
  expect(await answerOf(`${'x'.repeat(70_000)}window.__DSH_BOOT__`)).toEqual(['occupied', 'available']);
  expect(await answerOf(undefined)).toEqual(['occupied', 'available']);
});

test('commands are looked for where people have them', () => {
  for (const version of ['v20.11.0', 'v22.9.0', 'v22.12.0']) {
    mkdirSync(join(home, '.nvm/versions/node', version), { recursive: true });
  }
  const nvm = (version: string) => join(home, '.nvm/versions/node', version, 'bin');
  const linux: Machine = { platform: 'linux', home, environment: { PATH: '/a::/usr/local/bin:/a', PNPM_HOME: '/p' } };
  const inNvm = ['v22.12.0', 'v22.9.0', 'v20.11.0'].map(nvm);
  const others = ['/a', '/usr/local/bin', join(home, '.local/bin'), join(home, '.volta/bin'), '/opt/homebrew/bin'];
  expect(commandCandidates('dsh', linux)).toEqual([...inNvm, ...others].map((folder) => join(folder, 'dsh')));
  expect(commandCandidates('codex', linux)).toEqual([...others, ...inNvm].map((folder) => join(folder, 'codex')));
  expect(commandCandidates('codex', { ...linux, platform: 'darwin' })[0]).toBe(
    '/Applications/ChatGPT.app/Contents/Resources/codex',
  );
  const windows: Machine = {
    platform: 'win32',
    home: 'C:\\me',
    environment: { Path: 'C:\\bin;', APPDATA: 'C:\\roaming' },
  };
  expect(commandCandidates('codex', windows)).toEqual([
    'C:\\me\\AppData\\Local\\Programs\\ChatGPT\\resources\\codex.exe',
    'C:\\bin\\codex.cmd',
    'C:\\roaming\\npm\\codex.cmd',
  ]);
  expect(runtimeCommandEnvironment('/opt/x/bin/dsh', linux).PATH).toMatch(/^\/opt\/x\/bin:\/p:.*:\/a$/);
});

test('on Windows the script keeps signs and letters of every folder', () => {
  const given = {
    platform: 'win32',
    target: 'codex_cli',
    folder: 'C:\\100% 绒绒',
    command: 'C:\\x\\codex.cmd',
  } as const;
  expect(terminalLauncherScript(given).split('\r\n')).toEqual([
    '@echo off',
    'chcp 65001 >nul',
    'cd /d "C:\\100%% 绒绒"',
    'set "VANTREL_CODEX_SURFACE=codex_cli"',
    'call "C:\\x\\codex.cmd"',
    'pause >nul',
    '',
  ]);
});
