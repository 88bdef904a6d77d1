/** Calls for settings, model providers, language, and the system (login item, logs, links). */

import { z } from 'zod';
import {
  type LanguageChange,
  languagePreferences,
  type ProviderPreset,
  type ProviderTestResult,
  type PublicConfig,
  providerFormats,
} from '../config.ts';
import { baseUrlProblem, isSafeExternalLink } from '../safeAddresses.ts';
import { trimmed } from '../schemas.ts';
import type { Language } from '../values.ts';
import { request, type } from './row.ts';

/**
 * Upsert, setKey and the provider test share this schema, so an id that one of them accepts is
 * accepted by the others.
 */
const providerId = trimmed(1, 64);
const apiKey = trimmed(0, 8192);
const model = trimmed(1, 256);
/**
 * baseUrlProblem describes what is wrong, so the check passes when it returns nothing truthy. The
 * test request uses the same rule as the saved record.
 */
const baseURL = trimmed(0, 2048).refine(
  (text) => !baseUrlProblem(text),
  'Base URL 必须是 HTTPS，或本机 localhost HTTP',
);

/**
 * The object is strict, so without hasKey a record sent back by a page would be rejected as a
 * whole. An apiKey is not accepted here; it travels separately through provider:setKey.
 */
const providerUpsertRequest = z.strictObject({
  id: providerId,
  label: trimmed(1, 80),
  format: z.enum(providerFormats),
  baseURL,
  model,
  enabled: z.boolean(),
  /** Pages send back the record that they were given. This field is ignored. */
  hasKey: z.boolean().optional(),
});

/**
 * Only id is required, so { id: 'a' } is a valid test. The handler sees undefined for each value
 * the page left out.
 */
const providerTestRequest = z.strictObject({
  id: providerId,
  apiKey: apiKey.optional(),
  baseURL: baseURL.optional(),
  model: model.optional(),
});
export type ProviderTestRequest = z.infer<typeof providerTestRequest>;

/**
 * The refinement decides which links pass, and its message is what a rejected call reports.
 */
const externalLink = trimmed(0, 2048).refine(isSafeExternalLink, '只允许打开 HTTPS 链接');

/**
 * Arguments follow the order of takes, so the page calls setApiKey(id, key). Saving a provider
 * answers with the same result type as testing one. Copying text is open to pet and chat but not
 * to settings, and text above 100,000 characters is rejected, not cut.
 */
export const configChannels = {
  'config:get': request({ roles: ['pet', 'settings'], method: 'getConfig', answers: type<PublicConfig>() }),
  'config:presets': request({
    roles: ['settings'],
    method: 'getPresets',
    answers: type<readonly ProviderPreset[]>(),
  }),

  'provider:upsert': request({
    roles: ['settings'],
    method: 'upsertProvider',
    takes: [providerUpsertRequest],
    answers: type<ProviderTestResult>(),
  }),
  'provider:setKey': request({ roles: ['settings'], method: 'setApiKey', takes: [providerId, apiKey] }),
  'provider:testAndActivate': request({
    roles: ['settings'],
    method: 'testAndActivateProvider',
    takes: [providerTestRequest],
    answers: type<ProviderTestResult>(),
  }),
  'persona:resetLegacy': request({ roles: ['settings'], method: 'resetLegacyPersona', answers: type<boolean>() }),

  'language:set': request({
    roles: ['settings'],
    method: 'setLanguagePreference',
    takes: [z.enum(languagePreferences)],
    answers: type<LanguageChange>(),
  }),
  'language:getEffective': request({ roles: ['chat'], method: 'getEffectiveLanguage', answers: type<Language>() }),

  'app:getAutoLaunch': request({ roles: ['settings'], method: 'getAutoLaunch', answers: type<boolean>() }),
  'app:setAutoLaunch': request({ roles: ['settings'], method: 'setAutoLaunch', takes: [z.boolean()] }),
  'shell:openExternal': request({ roles: ['settings'], method: 'openExternal', takes: [externalLink] }),
  'diagnostics:openLogs': request({ roles: ['settings'], method: 'openLogs', answers: type<string>() }),
  'clipboard:write': request({
    roles: ['pet', 'chat'],
    method: 'copyText',
    takes: [z.string().max(100_000)],
  }),
};
