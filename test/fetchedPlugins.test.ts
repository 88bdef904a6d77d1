import { existsSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { keysIn, settingsWith } from '../scripts/packing/keys.ts';
import { Site } from '../scripts/packing/site.ts';
import { pluginServer } from '../src/main/base/releaseSettings.ts';
import { temporaryFolder } from '../src/main/base/temporaryFolder.fixture.ts';
import type { AgentRuntimeOverview } from '../src/shared/agentRuntime.ts';
import type { PluginCenterOverview } from '../src/shared/plugins.ts';
import type { FakePluginSite } from './fakes/pluginSite.ts';
import { startFakeProvider } from './fakes/provider.ts';
import { startCodex, work } from './harness/agentTools.ts';
import type { AppWindow } from './harness/appWindow.ts';
import { prepareDsh } from './harness/dshWeb.ts';
import { offerFiles } from './harness/fileDrop.ts';
import { buildWithKeys } from './harness/keyedBuild.ts';
import { reachFor, say } from './harness/livingPet.ts';
import { turn } from './harness/pluginCenter.ts';
import { Pet, type PetOptions, startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

// Hoisted, since the mock below needs its address before any import.
const server = await vi.hoisted(async (): Promise<FakePluginSite> => {
  const { startPluginSite } = await import('./fakes/pluginSite.ts');
  return startPluginSite();
});
vi.mock('../src/main/base/releaseSettings.ts', () => ({
  contentServer: { host: '', keys: [] },
  pluginServer: { host: server.host, catalogSigningKeys: {}, packageSigningKeys: {} },
}));

const folder = temporaryFolder({ until: afterAll });
let site: Site;
let program: string;
beforeAll(async () => {
  server.folder = join(folder, 'site');
  const keys = keysIn(join(folder, 'keys'), new Date());
  Object.assign(pluginServer, settingsWith(keys));
  site = new Site(server.folder, keys);
  await site.pack(new Map(), Date.now());
  program = await buildWithKeys(pluginServer);
}, 120_000);
afterAll(() => server.close());

const archive = 'Desktop Archive';

/** One process for each running plugin, found by its working directory. Its `bwrap` has the same and is left out. */
const processesOf = ({ screen }: Pet): string[] =>
  readdirSync('/proc').filter((entry) => {
    try {
      const [folder, program] = ['cwd', 'exe'].map((link) => readlinkSync(`/proc/${entry}/${link}`));
      return folder?.startsWith(join(screen.userData, 'plugin-distribution')) && !program?.endsWith('/bwrap');
    } catch {
      return false;
    }
  });

const logOf = ({ screen }: Pet): string => {
  const folder = join(screen.userData, 'logs');
  return readdirSync(folder)
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join('');
};

const trusting = { NODE_EXTRA_CA_CERTS: server.certificate };

async function startSmall(options: PetOptions = {}) {
  const pet = await startPet({ ...options, program, environment: { ...options.environment, ...trusting } });
  const openCenter = async (tab = 'Built-in Features') => {
    const settings = await pet.openSettings('Plugin Center', tab);
    /** Presses a button on a plugin's card and waits for the result. */
    const press = async (action: string, name: string, done: string) => {
      await settings.click(`${action}: ${name}`);
      await settings.see(`${name} ${done}`);
    };
    const fetchAndEnable = async (name: string) => {
      await press('Install plugin', name, 'installed; enable it explicitly');
      await press('Enable', name, 'enabled');
    };
    return { settings, press, fetchAndEnable };
  };
  return { pet, openCenter };
}

test('a user fetches a plugin, has it put a file away, updates it, takes that back and removes it', async () => {
  const { pet, openCenter } = await startSmall();
  const { settings, press } = await openCenter();
  await settings.click('Refresh official catalog');
  await press('Install plugin', archive, 'installed; enable it explicitly');
  expect(processesOf(pet)).toHaveLength(0);
  await press('Enable', archive, 'enabled');
  expect(processesOf(pet)).toHaveLength(1);
  const desktop = join(pet.screen.home, 'Desktop');
  writeFileSync(join(desktop, 'plan'), 'b');
  const drop = await offerFiles(pet, [join(desktop, 'plan')]);
  expect(await drop()).toBe('taken');
  await until('the file to be put away', () => !existsSync(join(desktop, 'plan')));
  await (await pet.window('pet')).click({ css: '.bubble-close' });

  await site.pack(new Map([['builtin.desktop-archive', '99.0.0']]), Date.now());
  await settings.click('Refresh official catalog');
  await settings.see('Official plugin catalog refreshed');
  await press('Disable', archive, 'disabled');
  await press('Update plugin', archive, 'updated; enable it explicitly');
  await press('Enable', archive, 'enabled');
  await press('Disable', archive, 'disabled');
  await press('Roll back previous version', archive, 'rolled back; enable it explicitly');
  await settings.click('Uninstall this plugin');
  await settings.click('Uninstall plugin');
  await settings.see(`${archive} uninstalled`);
  expect(processesOf(pet)).toHaveLength(0);
  expect(await pet.quit()).toBe(0);
});

test('what is fetched comes into the windows that are open, and goes with its process', async () => {
  const provider = await startFakeProvider();
  onTestFinished(() => provider.close());
  const { pet, openCenter } = await startSmall({ environment: { VANTREL_E2E_LOCAL_PROVIDER_URL: provider.url } });
  const page = await pet.window('pet');
  const { settings, fetchAndEnable } = await openCenter();
  await settings.click('Preferences');
  await settings.see('Install and enable it in the plugin center to find its settings here.');
  const isLedTo = (label: string) =>
    until(`the way to lead to "${label}"`, async () => {
      const read = `[...document.querySelectorAll(':focus button')].map((button) => button.ariaLabel ?? button.textContent)`;
      return (await settings.evaluate<string[]>(read)).includes(label);
    });
  await settings.click('Open Plugin Center');
  await isLedTo('Refresh official catalog');
  await settings.click('Refresh official catalog');
  await isLedTo(`Install plugin: ${archive}`);

  await fetchAndEnable('Proactive Companion');
  await settings.see('Daily Check-ins');
  await page.click({ css: '.pet-drag' });
  await page.see({ css: '.bubble' });
  await page.click({ css: '.bubble-close' });
  await fetchAndEnable('Interaction Packs');
  await reachFor(pet, page);
  await pet.hand.press();
  const shaken = `[...document.querySelectorAll('.pet-art[src*="interaction-packs"]')]`;
  await until('the pictures of a shaken pet', async () => {
    const widths = await page.evaluate<number[]>(`${shaken}.map(({ naturalWidth }) => naturalWidth)`);
    return widths.length > 0 && !widths.includes(0);
  });
  await pet.hand.release();
  await fetchAndEnable('Conversation Center');
  await say(pet, page, 'Hello?');
  await page.see('Hello!');

  const others = processesOf(pet);
  await fetchAndEnable('Companion Rest Screen');
  await pet.chooseInTray('Companion Rest Screen');
  const rest = await pet.window('rest-screen');
  const picture = 'vantrel-plugin-asset://builtin.rest-screen/assets/characters/mossbell/rest-screen/side-v01.png';
  const load = `new Promise((tell) => {
    const image = new Image();
    image.onload = image.onerror = () => tell(image.naturalWidth);
    image.src = '${picture}';
  })`;
  expect(await rest.evaluate(load)).toBeGreaterThan(0);
  for (const own of processesOf(pet)) if (!others.includes(own)) process.kill(Number(own), 'SIGKILL');
  await until('the rest screen to go', async () => !(await pet.shows('rest-screen')));
  await settings.see('It stopped unexpectedly; press “Restart” to try again.');
  await settings.miss('Companion Rest Screen enabled');
  await settings.click('Restart: Companion Rest Screen');
  await settings.see('Companion Rest Screen enabled');
  expect(await pet.quit()).toBe(0);

  // A damaged file disables only its own plugin, whose card offers to install it again.
  const versions = join(pet.screen.userData, 'plugin-distribution/install/plugins/builtin.rest-screen/versions');
  writeFileSync(join(versions, readdirSync(versions)[0]!, 'package/payload/main.mjs'), 'damaged');
  await pet.start();
  await pet.chooseInTray('Conversation Center…');
  await pet.window('chat');
  await pet.chooseInTray('Companion Rest Screen');
  const center = await pet.window('settings');
  await center.see('Its files are damaged; press “Install again” to replace them.');
  await center.click('Install again: Companion Rest Screen');
  await center.click('Enable: Companion Rest Screen');
  await center.see('Companion Rest Screen enabled');
  expect(logOf(pet)).not.toMatch(/unhandledRejection|disabledInvalidFallback/);
});

test('agents are linked with no more plugins than they need, and heard again after theirs was off', async () => {
  const codex = await startCodex();
  const dsh = await prepareDsh();
  const environment = { ...dsh.environment, VANTREL_E2E_CODEX_COMMAND: codex.command };
  const { pet, openCenter } = await startSmall({ home: codex.home, environment });
  const page = await pet.window('pet');
  const { settings, press, fetchAndEnable } = await openCenter('Agent Linking');
  await settings.click('Refresh official catalog');
  await settings.see('Enable this first: Agent Linking');
  await fetchAndEnable('Agent Linking');
  await settings.miss('Enable this first: Agent Linking');
  await fetchAndEnable('Codex Agent');
  await settings.click('Install integration');
  await settings.see('Pause observing');
  // Until this is gone, the plugin cannot be disabled.
  await settings.miss('Working…');
  await press('Disable', 'Codex Agent', 'disabled');
  await settings.miss('Pause observing');
  await press('Enable', 'Codex Agent', 'enabled');
  const { runtimes } = await settings.evaluate<AgentRuntimeOverview>('api.getAgentRuntimeOverview()');
  expect(runtimes.codex.errorCode).toBeNull();
  await work(pet, codex, 'Where is the treasure?');
  await page.see('This round is done. Come take a look.');

  await fetchAndEnable('DeepSeek Harness Agent');
  await settings.click('Install integration');
  await settings.miss('Working…');
  await settings.miss('Install integration');
});

test('whoever comes from a build without keys gets back what was in use and nothing else, whatever the network does', async () => {
  const old = await startPet({ environment: trusting });
  const before = await old.openSettings('Plugin Center', 'Built-in Features');
  for (const name of ['Interaction Packs', 'WeChat Experiment']) await turn(before, 'off', name);
  const read = (settings: AppWindow) => settings.evaluate<PluginCenterOverview>('api.getPluginCenterOverview()');
  const usedIn = ({ items }: PluginCenterOverview) =>
    items.filter(({ lifecycleState }) => lifecycleState === 'active').map(({ id }) => id);
  const used = usedIn(await read(before));
  expect(await old.quit()).toBe(0);
  expect(processesOf(old)).toHaveLength(0);

  let served = 0;
  server.misbehave = (response, content) => {
    served++;
    // Enough for the catalog, its signature and one plugin. The next one hangs.
    if (served <= 3) response.end(content);
  };
  const pet = new Pet(old.screen, trusting, program);
  onTestFinished(() => pet.end());
  await pet.start();
  await until('a download to hang', () => served > 3);
  expect(await pet.quit()).toBe(0);
  expect(logOf(pet)).not.toContain('shutdownTimedOut');
  server.misbehave = undefined;
  await pet.start();
  const settings = await pet.openSettings();
  await until('all that was in use', async () => usedIn(await read(settings)).length === used.length, {
    patience: 150_000,
  });
  const { items } = await read(settings);
  expect(items.filter(({ installation }) => installation?.installedVersion).map(({ id }) => id)).toEqual(used);
});
