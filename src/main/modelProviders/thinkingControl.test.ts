/*
 * Checks which models may speak at which host, how a provider is recognized from its base URL, and
 * when the local provider may step in. The large table fixes the patterns by example, and the next
 * test runs all presets through the same functions, so a new preset without a matching pattern
 * fails here.
 */
import { expect, test } from 'vitest';
import type { AppError } from '../../shared/errors.ts';
import { type ProviderFamily, providerAddresses, providerFamilyForBaseUrl } from './addresses.ts';
import { resolveE2ELocalProvider } from './localProvider.ts';
import { providerPresets } from './presets.ts';
import { requireThinkingControlFields, thinkingControlFields } from './thinkingControl.ts';

const disabled = { thinking: { type: 'disabled' } };
const notEnabled = { enable_thinking: false };
const noEffort = { reasoning_effort: 'none' };

// An empty object means that the model is accepted without a switch, undefined that it is refused.
// Case and outer blanks do not count, and a version must end at a separator: deepseek-v4-flash
// passes but deepseek-v4-flashy does not, and qwen3-max passes but qwen30 does not.
test.each<[ProviderFamily, object | undefined, string[]]>([
  ['deepseek', disabled, ['deepseek-v4-flash', ' DeepSeek-V4-Pro-0901 ']],
  ['deepseek', undefined, ['deepseek-reasoner', 'deepseek-chat', 'deepseek-v4-flashy']],
  ['qwen', notEnabled, ['qwen-plus', 'Qwen3-Max', 'qwen3.5-flash']],
  ['qwen', {}, ['qwen-turbo', 'qwen-max-latest']],
  ['qwen', undefined, ['qwen-plus-latest', 'qwen3.7-max-preview', 'qwen3-235b-thinking', 'qwq-32b', 'qwen30']],
  ['kimi', disabled, ['kimi-k2', 'kimi-k2.5']],
  ['kimi', {}, ['moonshot-v1-8k', 'moonshot-v1-128k-vision']],
  ['kimi', undefined, ['kimi-k3', 'kimi-k2-thinking', 'moonshot-v1-16k']],
  ['glm', disabled, ['glm-5', 'glm-4.5-air', 'glm-4.6']],
  ['glm', {}, ['glm-4-flash', 'glm-4-plus-0111']],
  ['glm', undefined, ['glm-4.1v', 'glm-4-long', 'glm-50']],
  ['doubao', {}, ['doubao-pro-32k', 'doubao-lite-32k-240828']],
  ['doubao', undefined, ['doubao-seed-1.6']],
  ['siliconflow', notEnabled, ['Qwen/Qwen3-8B', 'Pro/deepseek-ai/DeepSeek-V3.1', 'zai-org/GLM-4.5']],
  ['siliconflow', notEnabled, ['tencent/Hunyuan-A13B-Instruct', 'LoRA/Qwen/Qwen3']],
  ['siliconflow', {}, ['deepseek-ai/DeepSeek-V3', 'Qwen/Qwen2.5-72B-Instruct', 'Qwen/Qwen2.5-7B-Instruct-128K']],
  ['siliconflow', undefined, ['deepseek-ai/DeepSeek-R1', 'qwen3.7-max-preview', 'tencent/hunyuan-a13b-instruct-2']],
  ['openai', {}, ['gpt-4o', 'gpt-4o-mini']],
  ['openai', undefined, ['gpt-4.1', 'gpt-5-mini', 'o3', 'openai/gpt-oss-20b']],
  ['gemini', noEffort, ['gemini-2.5-flash', 'gemini-2.5-flash-lite']],
  ['gemini', undefined, ['gemini-2.5-pro', 'gemini-3-flash', 'gemini-2.0-flash']],
  ['claude', {}, ['claude-sonnet-5', 'claude-haiku-4-5-20251001']],
  ['claude', undefined, ['claude-sonnet-5-1']],
])('%s gets %o for %j', (family, fields, models) => {
  // The odd path and the made-up provider id show that the host alone decides.
  const baseURL = `https://${providerAddresses[family].host}/any/path`;
  for (const model of models) {
    // The model is part of both sides so that a failure names it.
    expect([model, thinkingControlFields({ providerId: 'mine', baseURL, model })]).toEqual([model, fields]);
  }
});

test('every preset model may speak, and a provider is known by its host alone', () => {
  for (const { id, baseURL, models } of providerPresets) {
    expect(providerFamilyForBaseUrl(baseURL)).toBe(id);
    for (const model of models) expect(thinkingControlFields({ providerId: id, baseURL, model })).toBeDefined();
  }
  // The first two are a second host in capitals and a host below a provider's domain. The others
  // are unknown: a domain that merely ends in the same letters, a known host as a prefix or in the
  // path, and a bare word that is no URL.
  const families = [
    'https://API.Moonshot.AI',
    'https://ark.eu.volces.com/x',
    'https://notvolces.com',
    'https://api.deepseek.com.example.org',
    'https://example.org/api.deepseek.com',
    'deepseek',
  ].map(providerFamilyForBaseUrl);
  expect(families).toEqual(['kimi', 'doubao', undefined, undefined, undefined, undefined]);

  // The id of a known provider does not help at a foreign host. The name is trimmed before it is
  // cut to 120 characters; the other way round the blank would take a place and 119 would remain.
  const elsewhere = { providerId: 'openai', baseURL: 'https://gpt.example.org', model: ` ${'m'.repeat(200)}` };
  expect(() => requireThinkingControlFields(elsewhere)).toThrow(
    expect.toSatisfy((error: AppError) => error.params?.model === 'm'.repeat(120)),
  );
});

test('only a provider on this machine may take the place of the active one', () => {
  const resolve = (address?: string) => resolveE2ELocalProvider({ VANTREL_E2E_LOCAL_PROVIDER_URL: address });
  const local = resolve('http://LOCALHOST:8080/v1/');
  expect(local).toMatchObject({ id: 'e2e-local', format: 'openai', baseURL: 'http://localhost:8080/v1' });
  // The resolved provider calls its id differently from a model choice, so it is copied over.
  const choice = { ...local!, providerId: local!.id };
  expect(thinkingControlFields(choice)).toEqual({});
  // The flag and the local address are both needed; without either one the choice is judged like
  // any other and refused.
  expect(thinkingControlFields({ ...choice, internalE2EFixture: false })).toBeUndefined();
  expect(thinkingControlFields({ ...choice, baseURL: 'https://api.openai.com' })).toBeUndefined();

  // Refused are a missing address, https, another machine, a user name and a query.
  for (const address of [
    undefined,
    '',
    'https://localhost',
    'http://10.0.0.1',
    'http://a@localhost',
    'http://localhost/?',
  ]) {
    expect([address, resolve(address)]).toEqual([address, null]);
  }
});
