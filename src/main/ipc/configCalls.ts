import type { Push } from '../../shared/channels/calls.ts';
import type { configChannels, ProviderTestRequest } from '../../shared/channels/config.ts';
import type { ProviderPreset, ProviderTestResult, PublicConfig } from '../../shared/config.ts';
import { AppError } from '../../shared/errors.ts';
import { appTexts } from '../../shared/i18n/app.ts';
import type { Language } from '../../shared/values.ts';
import type { Desktop } from '../../shell/desktop.ts';
import type { ProviderAccess } from '../base/providerRequest.ts';
import type { ConfigStore } from '../config/configStore.ts';
import type { FeatureHandles } from '../ports/table.ts';
import { confirmDialog } from '../windows/confirmDialog.ts';
import type { HandlersOf } from './registerIpcHandlers.ts';

interface ModelProviders {
  providerPresets: readonly ProviderPreset[];
  assertThinkingModelSupported(choice: { providerId: string; baseURL: string; model: string }): void;
  testProviderConnection(input: ProviderAccess & { providerId: string; model: string }): Promise<ProviderTestResult>;
}

export function configCalls(given: {
  desktop: Pick<Desktop, 'app' | 'shell' | 'clipboard' | 'dialog'>;
  config: ConfigStore;
  providers: ModelProviders;
  features: FeatureHandles;
  push: Push;
  getLogDirectory: () => string;
  /** Tray and window titles speak the new language too. */
  onLanguageChanged: (language: Language) => void;
}): HandlersOf<typeof configChannels> {
  const { desktop, config, providers, features, push } = given;

  return {
    'config:get': () => describeConfig(config, features),
    'config:presets': () => providers.providerPresets,

    'provider:upsert'(_, request) {
      try {
        providers.assertThinkingModelSupported({ ...request, providerId: request.id });
        config.storeProviderUpsert(request);
        return { ok: true };
      } catch (error) {
        if (error instanceof AppError) return { ok: false, error: error.payload };
        throw error;
      }
    },
    async 'provider:setKey'(_, providerId, apiKey) {
      if (apiKey) await config.openKeyStorage();
      config.setProviderKey(providerId, apiKey);
    },
    'provider:testAndActivate': (_, request) => testAndActivate(config, providers, request),

    async 'persona:resetLegacy'({ window }) {
      if (config.getPublicConfig().personaMode !== 'legacy-custom') return false;
      const texts = appTexts[config.resolveEffectiveLanguage()];
      const confirmed = await confirmDialog(desktop.dialog, window, {
        title: texts.resetLegacyPersonaTitle,
        message: texts.resetLegacyPersonaMessage,
        confirmLabel: texts.resetLegacyPersonaConfirm,
        cancelLabel: texts.actionCancel,
      });
      if (confirmed) config.resetManagedPersona();
      return confirmed;
    },

    'language:set'(_, preference) {
      config.storeLanguagePreference(preference);
      const effective = config.resolveEffectiveLanguage();
      given.onLanguageChanged(effective);
      const change = { preference, effective };
      push('pet:languageChanged', change);
      push('app:languageChanged', change);
      return change;
    },
    'language:getEffective': () => config.resolveEffectiveLanguage(),

    'app:getAutoLaunch': () => desktop.app.getLoginItemSettings().openAtLogin,
    'app:setAutoLaunch': (_, openAtLogin) => desktop.app.setLoginItemSettings({ openAtLogin }),
    'shell:openExternal': (_, url) => desktop.shell.openExternal(url),
    async 'diagnostics:openLogs'() {
      const problem = await desktop.shell.openPath(given.getLogDirectory());
      if (problem) throw new Error(problem);
      return problem;
    },
    'clipboard:write': (_, text) => desktop.clipboard.writeText(text),
  };
}

/** The settings together with the state of the games. */
async function describeConfig(config: ConfigStore, { interactionPacks }: FeatureHandles): Promise<PublicConfig> {
  const settings = config.getPublicConfig();
  try {
    const petTossEnabled = await interactionPacks.isEnabled();
    return { ...settings, petTossEnabled, interactionPacks: await interactionPacks.registrySnapshot() };
  } catch {
    return { ...settings, petTossEnabled: false };
  }
}

/** A stored key is only used with the address that it was stored for. */
async function testAndActivate(
  config: ConfigStore,
  providers: ModelProviders,
  request: ProviderTestRequest,
): Promise<ProviderTestResult> {
  if (request.apiKey || config.hasKey(request.id)) await config.openKeyStorage();
  const stored = config.getProviderWithKey(request.id);
  if (!stored) return { ok: false, error: { code: 'PROVIDER_NOT_FOUND' } };
  const apiKey = request.apiKey || stored.apiKey;
  if (!apiKey) return { ok: false, error: { code: config.hasKey(stored.id) ? 'API_KEY_LOCKED' : 'MISSING_API_KEY' } };
  const model = request.model || stored.model;
  const baseURL = (request.apiKey && request.baseURL) || stored.baseURL;
  const result = await providers.testProviderConnection({
    providerId: stored.id,
    format: stored.format,
    baseURL,
    model,
    apiKey,
  });
  if (!result.ok) return result;
  const tested = { baseURL, model, ...(request.apiKey && { apiKey: request.apiKey }) };
  if (config.activateTestedProvider(stored.id, tested)) return result;
  // The settings changed during the test.
  return {
    ok: false,
    error: { code: config.getProviderWithKey(stored.id) ? 'MISSING_API_KEY' : 'PROVIDER_NOT_FOUND' },
  };
}
