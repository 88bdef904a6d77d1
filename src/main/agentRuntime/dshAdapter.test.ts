import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { areAgentsReal, findDsh } from '../../../test/harness/agentTools.ts';
import { systemClock } from '../../shared/clock.ts';
import { OutsideTools } from '../base/outsideTools.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { DshAdapter, type DshAdapterGiven } from './dshAdapter.ts';
import { ensureDshBridgeToken } from './dshBundle.ts';
import { integrations } from './integrations.ts';

let home: string;
let command: string;
let environment: Record<string, string>;
let running: { end(): void }[];
beforeEach(() => {
  home = join(temporaryFolder(), "it's $HOME");
  mkdirSync(home);
  const dsh = findDsh();
  command = dsh.command;
  environment = { PATH: dsh.path, HOME: home };
  running = [];
});
afterEach(() => {
  for (const one of running) one.end();
});

const bundle = () => join(home, 'data/dsh-plugin');
const tokenPath = () => join(home, '.vantrel-pal/token');
const programs = { observer: '"/vantrel-pal/agent-runtime"', overlay: '"Vantrel Pal vantrelPalSprite"' };

function adapter(changes: Partial<DshAdapterGiven> = {}, odd: object = {}): DshAdapter {
  const tools = new OutsideTools({ environment: { ...environment, FAKE_DSH: JSON.stringify(odd) } });
  const ours = new DshAdapter({
    machine: { platform: 'linux', home, environment },
    tools,
    clock: systemClock,
    resolveCommand: () => command,
    bundleDirectory: bundle(),
    petResourceRoot: () => join(import.meta.dirname, '../../../resources/native-pets'),
    readPrograms: () => programs,
    tokenPath: tokenPath(),
    // No observer answers at this port.
    port: 1,
    onBridgeLost: () => {},
    onPetAction: () => {},
    onBridgeProof: () => {},
    ...changes,
  });
  running.push({ end: () => void ours.shutdown().then(tools.close) });
  return ours;
}
const profile = () => JSON.parse(readFileSync(join(home, '.dsh/profiles/web/package.json'), 'utf8'));
const linked = () => Object.keys(profile().dependencies ?? {});
const chosenPet = () => JSON.parse(readFileSync(join(bundle(), 'pet-config.json'), 'utf8')).selectedPetId;
const content = () => {
  const files = readdirSync(bundle(), { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.map((file) => [file.name, readFileSync(join(file.parentPath, file.name), 'base64')]).sort();
};

test('linked, it keeps the chosen pet; unlinked, DeepSeek Harness knows nothing of us', async () => {
  const ours = adapter();
  expect(await ours.install()).toEqual({ version: '0.1.0-rc.8', connected: false });
  expect([chosenPet(), linked()]).toEqual(['mossbell', ['@vantrel/dsh-vantrel-pal']]);
  const { pluginVersion, capabilityDigest } = integrations.dsh;
  const found = { integration: 'installed', installedVersion: pluginVersion, capabilityDigest };
  expect(await ours.probePlugin()).toMatchObject({ ...found, isElsewhere: false });
  expect(await adapter({ bundleDirectory: home }).probePlugin()).toMatchObject({ ...found, isElsewhere: true });
  const token = readFileSync(tokenPath(), 'utf8');
  expect(token).toMatch(/^[0-9a-f]{64}$/);
  await expect(ours.installPet('brindel')).rejects.toThrow('DSH_WEB_PET_INVALID');
  await ours.installPet('brindelkit');
  await ours.update();
  await ours.selfTest();
  expect([chosenPet(), readFileSync(tokenPath(), 'utf8')]).toEqual(['brindelkit', token]);
  expect(JSON.stringify(content())).not.toContain(token);
  rmSync(join(bundle(), 'assets/mossbell.webp'));
  await expect(ours.selfTest()).rejects.toThrow();
  await ours.uninstall();
  expect(linked()).toEqual([]);
  expect(await ours.probePlugin()).toMatchObject({ integration: 'not_configured' });
  await ours.uninstall();
});

test.skipIf(areAgentsReal)('what fails leaves the earlier plugin byte for byte, or none at all', async () => {
  const noPnpm = { fails: { add: 'dsh: PNPM not found on PATH' } };
  const unavailable = { runtimeCode: 'DEPENDENCY_UNAVAILABLE', message: 'DSH_PLUGIN_DEPENDENCY_UNAVAILABLE' };
  await expect(adapter({}, noPnpm).install()).rejects.toMatchObject(unavailable);
  expect(existsSync(bundle())).toBe(false);
  const blind = adapter({}, { fails: { list: 'dsh: PNPM not found on PATH' } });
  expect(await blind.probePlugin()).toMatchObject({ integration: 'broken', errorCode: 'DEPENDENCY_UNAVAILABLE' });

  await adapter().install();
  const before = content();
  await expect(adapter({}, noPnpm).installPet('brindelkit')).rejects.toMatchObject(unavailable);
  expect(content()).toEqual(before);
  // A missing picture of ours must not be reported as a missing tool.
  await expect(adapter({ petResourceRoot: () => home }).install()).rejects.toMatchObject({
    runtimeCode: 'START_FAILED',
    message: 'ENOENT',
  });
  expect([content(), readdirSync(join(home, 'data'))]).toEqual([before, ['dsh-plugin']]);
});

test.skipIf(areAgentsReal)('a folder to which DeepSeek Harness may still link stays', async () => {
  // The call fails after the folder was registered.
  await adapter().install();
  rmSync(bundle(), { recursive: true });
  await expect(adapter().probePlugin()).rejects.toThrow('ENOENT');
  const broken = { fails: { add: 'odd', remove: 'odd', list: 'odd' } };
  await expect(adapter({}, broken).install()).rejects.toThrow('The tool: failed');
  expect([linked().length, existsSync(join(bundle(), 'index.js'))]).toEqual([1, true]);
  // After a kill between two steps of an exchange, the next start restores the old folder.
  const aside = `${bundle()}.bak-00000000-0000-4000-8000-000000000000`;
  renameSync(bundle(), aside);
  adapter();
  expect([existsSync(join(bundle(), 'index.js')), existsSync(aside)]).toEqual([true, false]);
  await expect(adapter({}, broken).uninstall()).rejects.toThrow('The tool: failed');
});

test.skipIf(areAgentsReal)(
  'what earlier versions have left is cleared away, and a real folder of that name is not',
  async () => {
    const legacy = '@vantrel/dsh-agent-runtime-observer';
    const modules = join(home, '.dsh/profiles/web/node_modules');
    mkdirSync(join(modules, '@vantrel'), { recursive: true });
    const manifest = { dependencies: { [legacy]: home }, unsaved: { [legacy]: true } };
    writeFileSync(join(modules, '../package.json'), JSON.stringify(manifest));
    symlinkSync(home, join(modules, legacy));
    expect(await adapter().probePlugin()).toMatchObject({ installedVersion: '0.0.0-legacy' });
    await adapter().install();
    expect([linked(), existsSync(join(modules, legacy))]).toEqual([['@vantrel/dsh-vantrel-pal'], false]);
    cpSync(bundle(), join(modules, legacy), { recursive: true });
    await adapter().update();
    expect(existsSync(join(modules, legacy))).toBe(true);
  },
);

test('a token that was cut short is made anew, and a whole one is kept', () => {
  const path = join(home, 'token');
  writeFileSync(path, 'half');
  ensureDshBridgeToken(path);
  const made = readFileSync(path, 'utf8');
  ensureDshBridgeToken(path);
  expect([made.length, readFileSync(path, 'utf8')]).toEqual([64, made]);
});
