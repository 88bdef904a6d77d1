import { chmodSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { OutsideTools } from '../../base/outsideTools.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { pluginProbe } from '../adapter.ts';
import { AgentRuntimeStateStore } from '../state.ts';
import { defaultDiscoveryProbes } from './probes.ts';
import { isCodexAppProcess, isCodexCliProcess, isQwenWorkProcess, listProcessCommands } from './processes.ts';
import { AgentRuntimeDiscoveryScanner } from './scanner.ts';

let folder: string;
let tools: OutsideTools;
beforeEach(() => {
  folder = temporaryFolder();
  tools = new OutsideTools({ environment: process.env });
});
afterEach(() => {
  tools.close();
});

const limits = { timeLimitMs: 60_000, outputLimitBytes: 1000 };

test('a program that we run ourselves is not one that the user runs', async () => {
  const codex = join(folder, 'codex');
  writeFileSync(codex, '#!/bin/sh\necho ready > "$1"\nsleep 60\n');
  chmodSync(codex, 0o700);
  const theirs = new OutsideTools({ environment: process.env });
  const runs = async () => (await listProcessCommands(tools, 'linux')).some((line) => line.includes(codex));
  const isReady = (name: string) => vi.waitFor(() => readFileSync(join(folder, name)), 20_000);
  const own = tools.run(codex, [join(folder, 'own')], limits).catch(() => {});
  await isReady('own');
  expect(await runs()).toBe(false);
  const other = theirs.run(codex, [join(folder, 'other')], limits).catch(() => {});
  await isReady('other');
  expect(await runs()).toBe(true);
  tools.close();
  theirs.close();
  await Promise.all([own, other]);
});

test('programs are known by their lines', () => {
  const codex = ['codex', '/usr/local/bin/codex --yolo', 'node /x/codex exec', 'C:\\bin\\codex.exe'];
  const others = ['codex app-server', 'codexer', '/x/codex-helper', 'vim codex.md'];
  expect([...codex, ...others].filter(isCodexCliProcess)).toEqual(codex);
  const apps = ['/Applications/ChatGPT.app/Contents/MacOS/ChatGPT', 'ChatGPT.exe', 'C:\\x\\ChatGPT.exe --y'];
  expect([...apps, ...codex, 'MyChatGPT.exe'].filter(isCodexAppProcess)).toEqual(apps);
  expect(['QwenWorkCN.exe', '/x/QwenWorkCN.app/Contents/y', 'QwenWorkCN.exes'].map(isQwenWorkProcess)).toEqual([
    true,
    true,
    false,
  ]);
});

test('Windows lists its programs in quotes', async () => {
  const run = async () =>
    '"System Idle Process","0","Services","0","8 K"\r\n"codex.exe","7","Console","1","9,000 K"\r\n';
  expect(await listProcessCommands({ run, groups: new Set([0]) }, 'win32')).toEqual(['codex.exe']);
});

test('tools are asked again only for a reason; the rest is looked at each time', async () => {
  const command = join(folder, 'codex');
  writeFileSync(command, 'x');
  const asked: string[] = [];
  const run = vi.fn(async (program: string, words: readonly string[]) => {
    if (program === command) asked.push(words.join(' '));
    return program === command ? 'codex 1' : '7 codex exec\n';
  });
  const clock = new ManualClock(Date.now());
  const probes = defaultDiscoveryProbes({
    machine: { platform: 'linux', home: folder, environment: {} },
    tools: { run, groups: new Set() },
    resolveCommand: (name) => {
      if (name === 'codex') return command;
      throw Object.assign(new Error(), { code: 'ENOENT' });
    },
    clock,
    probePlugin: async (runtime) => {
      if (runtime !== 'workbuddy') asked.push(runtime);
      return pluginProbe('not_configured');
    },
    standIns: { dshWeb: async () => 'available' },
  });
  const scanner = new AgentRuntimeDiscoveryScanner(probes);
  const context = new AgentRuntimeStateStore('', { clock, report: () => {} }).overview();
  const scan = async () => {
    asked.length = 0;
    const { targets } = await scanner.scan(context);
    expect(targets.map(({ availability, instance }) => `${availability} ${instance}`)).toEqual([
      'not_found stopped',
      'detected online',
      'not_found stopped',
      'not_found stopped',
      'not_found stopped',
    ]);
    return asked.length;
  };
  expect([await scan(), await scan()]).toEqual([2, 0]);
  utimesSync(command, 5, 5);
  expect([await scan(), await scan()]).toEqual([2, 0]);
  clock.advance(10 * 60_000);
  expect([await scan(), await scan()]).toEqual([2, 0]);
  probes.askToolsAnew();
  expect([await scan(), await scan()]).toEqual([2, 0]);
  probes.askToolsAnew('dsh');
  expect(await scan()).toBe(0);
  probes.askToolsAnew('codex');
  expect(await scan()).toBe(2);
});
