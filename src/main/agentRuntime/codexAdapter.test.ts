import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { type AgentTool, areAgentsReal, startCodex } from '../../../test/harness/agentTools.ts';
import { bundleHookProgram } from '../../../test/harness/hookProgram.ts';
import { OutsideTools } from '../base/outsideTools.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { CodexAdapter, type CodexAdapterGiven } from './codexAdapter.ts';
import { codexHookLauncherPath, codexHookLauncherScript } from './codexLauncher.ts';
import { findCodexPlugin, normalizeGithubSource } from './codexPlugin.ts';
import { AgentRuntimeEventSchema } from './events.ts';
import { integrations } from './integrations.ts';

let program: string;
let home: string;
let codex: AgentTool;
let environment: Record<string, string>;
let tools: OutsideTools;
beforeAll(async () => {
  program = await bundleHookProgram();
});
beforeEach(async () => {
  // With the characters that break careless quoting in a shell.
  home = join(temporaryFolder(), "it's $HOME");
  codex = await startCodex();
  for (const [name, content] of Object.entries(codex.home)) {
    mkdirSync(join(home, name, '..'), { recursive: true });
    writeFileSync(join(home, name), content);
  }
  mkdirSync(home, { recursive: true });
  environment = { PATH: process.env.PATH ?? '', HOME: home };
  tools = new OutsideTools({ environment });
});
afterEach(() => {
  tools.close();
});

const limits = { timeLimitMs: 60_000, outputLimitBytes: 1_048_576 };
const launcherPath = () => codexHookLauncherPath(home, 'linux');
const ownMarketplace = () => join(home, 'data/codex-marketplace');
const adapter = (changes: Partial<CodexAdapterGiven> = {}) =>
  new CodexAdapter({
    machine: { platform: 'linux', home, environment },
    tools,
    resolveCommand: () => codex.command,
    ownMarketplace: ownMarketplace(),
    launcherPath: launcherPath(),
    platform: 'linux',
    runner: { executable: process.execPath, switches: {} },
    readProgram: () => program,
    ...changes,
  });
const ask = async (...words: string[]) => JSON.parse(await tools.run(codex.command, [...words, '--json'], limits));

test('linked, Codex tells the pet what it does and nothing of what about; unlinked, it knows nothing of the pet', async () => {
  const ours = adapter();
  expect(await ours.install()).toEqual({ version: 'codex-cli 0.177.4', connected: false });
  await ours.selfTest();
  await tools.run(codex.command, codex.work('Where is the treasure?'), { ...limits, environment: { TERM: 'xterm' } });

  const outbox = join(home, '.vantrel-pal/agent-runtime-outbox');
  const texts = readdirSync(outbox).map((name) => readFileSync(join(outbox, name), 'utf8'));
  const events = texts.map((text) => AgentRuntimeEventSchema.parse(JSON.parse(text)));
  events.sort((a, b) => a.sequence - b.sequence);
  expect(events.map(({ type }) => type)).toEqual(['runtime.connected', 'turn.started', 'turn.ready', 'turn.ended']);
  expect(events[0]?.source).toMatchObject({ surface: 'codex_cli', surfaceConfidence: 'inferred' });
  const written = readdirSync(join(home, '.vantrel-pal'), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== 'vantrel-agent-hook')
    .map((entry) => `${entry.name} ${readFileSync(join(entry.parentPath, entry.name), 'utf8')}`);
  expect(written.join('\n')).not.toMatch(/treasure|Hello there|HOME/);

  await ours.install();
  await ours.uninstall();
  expect([await ask('plugin', 'list'), await ask('plugin', 'marketplace', 'list')]).toEqual([
    { installed: [], available: [] },
    { marketplaces: [] },
  ]);
  expect([ownMarketplace(), launcherPath()].filter(existsSync)).toEqual([]);
  await ours.uninstall();
});

test('a marketplace of the same name that leads elsewhere stays, and so does the launcher as it was', async () => {
  const other = join(home, 'other');
  const theirs = adapter({ ownMarketplace: other });
  await theirs.install();
  writeFileSync(launcherPath(), 'as it was');
  await expect(adapter().install()).rejects.toThrow('CODEX_MARKETPLACE_SOURCE_CONFLICT');
  expect(readFileSync(launcherPath(), 'utf8')).toBe('as it was');
  expect((await ask('plugin', 'marketplace', 'list')).marketplaces).toMatchObject([{ root: other }]);
  await expect(adapter().selfTest()).rejects.toThrow('CODEX_SELF_TEST_FAILED');
});

test('the folder of a linked Codex is written again before Codex is asked, since it lists nothing without it', async () => {
  await adapter().install();
  rmSync(ownMarketplace(), { recursive: true });
  await expect(adapter().selfTest()).rejects.toThrow('The tool: failed');
  await adapter().update();
  await adapter().selfTest();
  rmSync(ownMarketplace(), { recursive: true });
  await adapter().uninstall();
  expect((await ask('plugin', 'marketplace', 'list')).marketplaces).toEqual([]);
});

test('a pet that was moved is found again by the Codex that it was linked with', async () => {
  const moved = adapter();
  await moved.resume();
  expect(existsSync(launcherPath())).toBe(false);
  await adapter({ runner: { executable: join(home, 'old/pal'), switches: {} } }).install();
  await expect(moved.selfTest()).rejects.toThrow('CODEX_SELF_TEST_FAILED');
  await moved.resume();
  await moved.selfTest();
});

test.skipIf(areAgentsReal)('a Codex that cannot do it is left as it was', async () => {
  const calls = () => readFileSync(join(home, '.codex/calls.log'), 'utf8');
  const link = (odd: object) => {
    tools = new OutsideTools({ environment: { ...environment, FAKE_CODEX: JSON.stringify(odd) } });
    return adapter({ tools }).install();
  };
  await expect(link({ features: 'hooks  stable  false\nplugins  stable  true' })).rejects.toMatchObject({
    runtimeCode: 'UNSUPPORTED_VERSION',
  });
  expect([existsSync(launcherPath()), calls().includes('plugin')]).toEqual([false, false]);
  await expect(link({ version: '0.3.0' })).rejects.toThrow('CODEX_PLUGIN_INSTALL_NOT_VERIFIED');
  expect([existsSync(launcherPath()), existsSync(ownMarketplace())]).toEqual([false, false]);
  expect((await ask('plugin', 'marketplace', 'list')).marketplaces).toEqual([]);
});

test('the plugin list of Codex is read for what it says', async () => {
  const find = (list: unknown) => findCodexPlugin(async () => JSON.stringify(list));
  const look = (entry: object) => find({ installed: [5, { name: 'other' }, { name: 'vantrel-pal', ...entry }] });
  const ours = { marketplaceName: 'vantrel-pal', installed: true, enabled: true, version: '0.4.0' };
  const { capabilityDigest } = integrations.codex;
  expect(await look(ours)).toMatchObject({ integration: 'installed', installedVersion: '0.4.0', capabilityDigest });
  expect(await look({ ...ours, version: '0.3.0' })).toMatchObject({ integration: 'installed', capabilityDigest: null });
  expect(await look({ ...ours, enabled: false })).toMatchObject({ integration: 'disabled', installedVersion: '0.4.0' });
  expect((await look({ ...ours, marketplaceName: 'of somebody' })).integration).toBe('not_configured');
  expect((await find({})).integration).toBe('not_configured');
  await expect(findCodexPlugin(async () => 'Error')).rejects.toThrow();
});

test('a repository is known under all its addresses', () => {
  const addresses = [
    'Vantrel/Pal',
    'git@github.com:vantrel/pal.git',
    'https://github.com/vantrel/pal/',
    'ssh://git@github.com/vantrel/pal.git',
  ];
  expect(new Set(addresses.map(normalizeGithubSource))).toEqual(new Set(['vantrel/pal']));
  expect(normalizeGithubSource('https://example.org/vantrel/pal')).not.toBe('vantrel/pal');
});

test('the launcher runs what it is given, and without the pet it does nothing at all', async () => {
  const run = (executable: string) => {
    const path = join(home, 'launcher');
    const switches = { RUN_AS_SCRIPT: '1' };
    writeFileSync(path, codexHookLauncherScript({ executable, switches }, 'linux'), { mode: 0o700 });
    return tools.run(path, ['-c', 'echo "$RUN_AS_SCRIPT $1" "$NODE_OPTIONS"', 'x', "it's"], {
      ...limits,
      environment: { NODE_OPTIONS: '--inspect' },
    });
  };
  expect(await run('/bin/sh')).toBe("1 it's \n");
  expect(await run(join(home, 'gone'))).toBe('');
  const script = codexHookLauncherScript({ executable: 'C:\\100%\\Pal.exe', switches: {} }, 'win32');
  expect(script.split('\r\n')).toContain('"C:\\100%%\\Pal.exe" %*');
});
