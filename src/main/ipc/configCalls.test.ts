import { expect, test } from 'vitest';
import type { ProviderTestResult } from '../../shared/config.ts';
import { AppError } from '../../shared/errors.ts';
import { defaultInteractionPackRegistry } from '../../shared/interactionPacks.ts';
import type { Desktop, DesktopWindow } from '../../shell/desktop.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { initConfigStore } from '../config/configStore.ts';
import { providerPresets } from '../modelProviders/presets.ts';
import { type AnsweringFeatures, createFeatureHandles } from '../ports/handles.ts';
import { configCalls } from './configCalls.ts';

const settings = { role: 'settings', window: {} as DesktopWindow } as const;
const id = 'deepseek';
const home = providerPresets[0]!.baseURL;

function setUp() {
  const store = { isLocked: false };
  const config = initConfigStore({
    userDataDirectory: temporaryFolder(),
    hasPriorLaunch: false,
    presets: providerPresets,
    safeStorage: {
      isEncryptionAvailable: () => !store.isLocked,
      isAsyncEncryptionAvailable: async () => !store.isLocked,
      encryptString: (text) => Buffer.from(text).reverse(),
      decryptString: (sealed) => Buffer.from(sealed).reverse().toString(),
    },
    system: { getPreferredSystemLanguages: () => ['en'], getLocale: () => 'en' },
  });
  const tried: string[][] = [];
  const heard: unknown[][] = [];
  const meanwhile = { happens: () => {} };
  const answering: AnsweringFeatures = {};
  const calls = configCalls({
    desktop: { shell: { openPath: async (path: string) => (path === '/logs' ? '' : 'no such folder') } } as Desktop,
    config,
    providers: {
      providerPresets,
      assertThinkingModelSupported({ model }) {
        if (model === 'ponderer') throw new AppError('THINKING_MODEL_UNSUPPORTED', { model });
      },
      async testProviderConnection({ baseURL, model, apiKey }): Promise<ProviderTestResult> {
        tried.push([baseURL, model, apiKey]);
        meanwhile.happens();
        return { ok: true };
      },
    },
    features: createFeatureHandles(answering),
    push: (...message) => heard.push(message),
    getLogDirectory: () => '/lost',
    onLanguageChanged: (language) => heard.push([language]),
  });
  return { store, config, calls, tried, heard, answering, meanwhile };
}

test('a stored key is tried only where it belongs', async () => {
  const { store, config, calls, tried } = setUp();
  const attempt = calls['provider:testAndActivate'];
  const elsewhere = 'https://elsewhere.example/v1';
  expect(await attempt(settings, { id: 'nobody' })).toEqual({ ok: false, error: { code: 'PROVIDER_NOT_FOUND' } });
  expect(await attempt(settings, { id })).toEqual({ ok: false, error: { code: 'MISSING_API_KEY' } });
  config.setProviderKey(id, 'stored');
  store.isLocked = true;
  expect(await attempt(settings, { id })).toEqual({ ok: false, error: { code: 'API_KEY_LOCKED' } });
  store.isLocked = false;
  expect(await attempt(settings, { id, baseURL: elsewhere, model: 'other' })).toEqual({ ok: true });
  expect(config.getActiveProvider()).toMatchObject({ baseURL: home, model: 'other', apiKey: 'stored' });
  expect(await attempt(settings, { id, baseURL: elsewhere, apiKey: 'new' })).toEqual({ ok: true });
  expect(config.getActiveProvider()).toMatchObject({ baseURL: elsewhere, model: 'other', apiKey: 'new' });
  expect(tried).toEqual([
    [home, 'other', 'stored'],
    [elsewhere, 'other', 'new'],
  ]);
});

test('a test whose provider changed meanwhile does not pass for a success', async () => {
  const { config, calls, meanwhile } = setUp();
  config.setProviderKey(id, 'stored');
  meanwhile.happens = () => config.setProviderKey(id, '');
  const attempt = () => calls['provider:testAndActivate'](settings, { id });
  expect(await attempt()).toEqual({ ok: false, error: { code: 'MISSING_API_KEY' } });
  config.setProviderKey(id, 'stored');
  meanwhile.happens = () => config.updateConfig((draft) => void draft.providers.shift());
  expect(await attempt()).toEqual({ ok: false, error: { code: 'PROVIDER_NOT_FOUND' } });
  expect(config.getActiveProvider()).toBeNull();
});

test('a model that cannot stop thinking is refused with its reason', async () => {
  const { calls } = setUp();
  const provider = { id, label: 'D', format: 'openai', baseURL: home, model: 'ponderer', enabled: true } as const;
  expect(await calls['provider:upsert'](settings, provider)).toEqual({
    ok: false,
    error: { code: 'THINKING_MODEL_UNSUPPORTED', params: { model: 'ponderer' } },
  });
  expect(await calls['provider:upsert'](settings, { ...provider, model: 'plain' })).toEqual({ ok: true });
});

test('the settings say what the games say, and that lifting is off while they do not run', async () => {
  const { calls, answering } = setUp();
  const read = () => calls['config:get'](settings);
  const stopped = { registrySnapshot: () => defaultInteractionPackRegistry };
  answering.interactionPacks = { answers: { ...stopped, isEnabled: () => true } };
  expect(await read()).toMatchObject({ petTossEnabled: true, interactionPacks: defaultInteractionPackRegistry });
  answering.interactionPacks = { answers: stopped };
  const told = await read();
  expect(told.petTossEnabled).toBe(false);
  expect(told).not.toHaveProperty('interactionPacks');
});

test('a new language reaches tray, titles and pages; a log folder that does not open is an error', async () => {
  const { calls, heard } = setUp();
  const change = { preference: 'zh', effective: 'zh' };
  expect(await calls['language:set'](settings, 'zh')).toEqual(change);
  expect(heard).toEqual([['zh'], ['pet:languageChanged', change], ['app:languageChanged', change]]);
  await expect(calls['diagnostics:openLogs'](settings)).rejects.toThrow('no such folder');
});
