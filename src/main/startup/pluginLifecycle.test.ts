import { cpSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import type { ApplicationRuntimeAdapter } from '../applicationRuntime/adapter.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { remoteOptionalPluginIds } from '../plugins/base/builtinManifests.ts';
import { requireDistributionEntry } from '../plugins/base/distribution.ts';
import type { InstalledPluginSnapshot } from '../plugins/base/installedPlugin.ts';
import { PluginOperationTracker } from '../plugins/base/operationTracker.ts';
import { createBuiltinPluginRegistry } from '../plugins/base/registry.ts';
import { AgentBridge } from '../plugins/bridges/agents.ts';
import { CharacterResourcesBridge } from '../plugins/bridges/characterResources.ts';
import { FeatureBridge } from '../plugins/bridges/featureBridge.ts';
import { featureResourceFiles, featureResourcePath } from '../plugins/packages/resources.ts';
import { createPluginHost, type PluginHostServices } from '../plugins/platform.ts';
import type { Feature } from '../ports/handles.ts';
import { FeatureResources } from './featureResources.ts';
import { PluginLifecycle } from './pluginLifecycle.ts';

const root = join(import.meta.dirname, '../../..');
const companion = 'builtin.proactive-companion';
const restScreen = 'builtin.rest-screen';
const nativePets = 'native-pet.codex-surfaces';

const running = { enabled: true, hostState: 'active' };
const crashed = { enabled: true, hostState: 'failed' };
const off = { enabled: false, hostState: 'stopped' };

/** An application that downloads its plugins, with some of them installed. */
function home() {
  const userData = temporaryFolder();
  const app = { getAppPath: () => root, getPath: () => userData, isPackaged: false };
  const resources = new FeatureResources({ app, run: { testSwitches: {} }, areFetched: true });
  const tracker = new PluginOperationTracker();

  const seen: string[] = [];
  const feature = (name: string) =>
    new SwitchableFeature<{ peekPrompt?: () => null }>({
      start() {
        seen.push(
          `${name} starts${name === 'companion' ? ` from ${resources.contentRoot?.replace(userData, '') ?? 'nowhere'}` : ''}`,
        );
        return { peekPrompt: () => null };
      },
      stop: () => void seen.push(`${name} stops`),
    });
  const own = { companion: feature('companion'), rest: feature('rest') };
  const features = {
    proactiveCompanion: new FeatureBridge('proactiveCompanion', own.companion as Feature<'proactiveCompanion'>),
    restScreen: new FeatureBridge('restScreen', own.rest as Feature<'restScreen'>),
    nativePet: new FeatureBridge('nativePet', { answers: { localPackageDirectory: () => '/pets' }, setActive() {} }),
  };
  const codex = new AgentBridge('agent.codex', tracker);
  const wps: ApplicationRuntimeAdapter = {
    ...{ runtimeId: 'wps', expectedExtensionVersion: '0.1.0', invoke: async () => null },
    setResourcePath: (path) => void seen.push(`wps from ${path.replace(userData, '')}`),
  };

  let services: PluginHostServices | undefined;
  const startHost = () => {
    const environment = { clock: new ManualClock(), log: { logInfo() {}, logError() {} }, disk: new MortalDisk() };
    createPluginHost({
      registry: createBuiltinPluginRegistry('0.5.0', 'linux', {}, { remotePluginIds: remoteOptionalPluginIds }),
      userDataDirectory: userData,
      characters: new CharacterResourcesBridge(),
      ...{ features, tracker, ...environment },
      agents: { codex: { adapter: { pause: () => void seen.push('codex pauses') }, bridge: codex } },
      applications: {},
      onReady(ready) {
        services = ready;
      },
    });
    return services!;
  };

  const installed = new Map<string, InstalledPluginSnapshot>();
  const install = (pluginId: string, lay: (folder: string) => void = () => {}) => {
    const packageDirectory = join(userData, pluginId);
    lay(packageDirectory);
    const { targetManifest: manifest } = requireDistributionEntry(pluginId);
    const current = { pluginId, manifest, packageDirectory, installId: 'i1', version: manifest.version };
    installed.set(pluginId, { pluginId, current } as InstalledPluginSnapshot);
  };
  const lifecycle = new PluginLifecycle({
    resources,
    applications: { wps },
    readInstalledPlugin: async (pluginId) => installed.get(pluginId) ?? null,
    getServices: () => services,
    log: { logError: (event) => void seen.push(event) },
  });
  const tell = (pluginId: string, change: typeof off) => lifecycle.onPluginLifecycleChanged(pluginId, change);
  return { resources, tracker, seen, own, features, codex, startHost, installed, install, tell, userData };
}

function layContent(folder: string) {
  const content = join(folder, featureResourcePath(companion), 'content');
  cpSync(join(root, 'resources/content'), content, { recursive: true });
  const keys = { schemaVersion: 1, contentFamily: 'quotes', algorithm: 'Ed25519', keys: [] };
  writeFileSync(join(content, 'quotes/stable-signing-keys-v1.json'), JSON.stringify(keys));
}

function layImages(folder: string) {
  for (const file of featureResourceFiles(restScreen)) {
    cpSync(join(root, 'src/renderer/public', file), join(folder, featureResourcePath(restScreen), file));
  }
}

test('the companion speaks from its plugin, goes on under a new host, and falls silent when the plugin dies', async () => {
  const { seen, own, features, startHost, install, tell } = home();
  await own.companion.setReady();
  install(companion, layContent);
  const { broker } = startHost();
  await broker.scope(companion).writeHostConfiguration('proactive-companion.runtime', { active: true });
  await tell(companion, running);
  const content = `/${companion}/payload/feature-resources/${companion}/content`;
  const restart = ['companion starts from nowhere', 'companion stops', `companion starts from ${content}`];
  expect(seen.splice(0)).toEqual(restart);
  expect(features.proactiveCompanion.answers.peekPrompt).toBeDefined();

  startHost();
  await tell(companion, running);
  expect(seen).toEqual([]);
  expect(await features.proactiveCompanion.answers.peekPrompt!('p1')).toBeNull();

  await tell(companion, crashed);
  expect(seen).toEqual(['companion stops']);
  expect(features.proactiveCompanion.answers.peekPrompt).toBeUndefined();
});

test('pictures are shown while their plugin runs, and a damaged plugin leads nowhere', async () => {
  const { resources, seen, own, startHost, install, tell, userData } = home();
  await own.rest.setReady();
  const picture = featureResourceFiles(restScreen)[0]!;
  const status = async () =>
    (await resources.images.handle({ method: 'GET', url: `vantrel-plugin-asset://${restScreen}/${picture}` })).status;
  const { broker } = startHost();
  const start = () =>
    broker.scope(restScreen).invokeRestScreen({ target: 'rest-screen.runtime', operation: 'activate' });

  expect(await status()).toBe(404);
  install(restScreen, layImages);
  await start();
  await tell(restScreen, running);
  expect(await status()).toBe(200);
  await tell(restScreen, off);
  expect(await status()).toBe(404);

  await start();
  writeFileSync(join(userData, restScreen, featureResourcePath(restScreen), picture), 'GIF89a');
  await expect(tell(restScreen, running)).rejects.toThrow('角色素材不是有效 PNG');
  expect(await status()).toBe(404);
  expect(seen).toEqual(['rest starts', 'rest stops', 'rest starts', 'rest stops']);
});

test('an application gets its package also from a plugin that is off, and native pets move with theirs', async () => {
  const { resources, seen, features, startHost, install, installed, tell, userData } = home();
  startHost();
  const wps = 'application.wps';
  install(wps, (folder) =>
    cpSync(join(root, 'resources/wps-addin'), join(folder, 'payload/application-resources/wps'), { recursive: true }),
  );
  await tell(wps, off);
  installed.delete(wps);
  await tell(wps, off);
  const nowhere = 'wps from /plugin-distribution/application.wps-unavailable';
  const inPlugin = 'wps from /application.wps/payload/application-resources/wps/source';
  expect(seen).toEqual([nowhere, inPlugin, nowhere, nowhere]);

  const moves: string[] = [resources.nativePetRoot];
  resources.onNativePetsMoved((path) => moves.push(path));
  install(nativePets, (folder) =>
    cpSync(join(root, 'resources/native-pets'), join(folder, 'payload/native-pets'), { recursive: true }),
  );
  await tell(nativePets, running);
  expect(await features.nativePet.answers.localPackageDirectory!('mossbell')).toBe('/pets');
  installed.delete(nativePets);
  await tell(nativePets, off);
  expect(features.nativePet.answers.localPackageDirectory).toBeUndefined();
  const nowhereForPets = join(userData, 'plugin-distribution/native-pets-unavailable');
  const petsInPlugin = join(userData, nativePets, 'payload/native-pets');
  expect(moves).toEqual([nowhereForPets, nowhereForPets, petsInPlugin, nowhereForPets]);
});

test('the manager of the agents hears of one whose plugin is on, and a plugin that only stands for others is no trouble', async () => {
  const { seen, codex, tracker, startHost, install, tell } = home();
  install('agent.codex');
  await expect(tell('agent.codex', running)).rejects.toThrow('功能或 Agent 插件的资源校验与权限代理尚未就绪');
  startHost();
  const heard: boolean[] = [];
  codex.setPluginLifecycleConsumer((isActive) => heard.push(isActive));
  install('integration.agent-runtime');
  await tell('integration.agent-runtime', running);
  await tell('integration.native-pet', running);

  const release = tracker.tryBlock('agent.codex');
  await tell('agent.codex', running);
  expect(heard.splice(0)).toEqual([false]);
  release?.();
  await tell('agent.codex', crashed);
  expect([heard, seen]).toEqual([[true, false], ['codex pauses']]);
});
