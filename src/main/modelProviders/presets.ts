/*
 * Joins each provider's known addresses with its label, API path, format and models to make the
 * list of presets. The host comes from the shared address table, so a preset's base URL leads back
 * to its own id when the provider is looked up by host.
 */
import type { ProviderFormat, ProviderPreset } from '../../shared/config.ts';
import { type ProviderFamily, providerAddresses } from './addresses.ts';

function preset(
  id: ProviderFamily,
  label: string,
  path: string,
  models: string[],
  format: ProviderFormat = 'openai',
): ProviderPreset {
  // Host and path are joined without a separator, so a path starts with a slash or is empty, as
  // for Claude.
  const { host, docs, signupUrl } = providerAddresses[id];
  return { id, label, format, baseURL: `https://${host}${path}`, models, docs, signupUrl };
}

/**
 * Each model here has to be accepted by the thinking control, or a connection test of the preset
 * ends in a refusal.
 */
export const providerPresets: readonly ProviderPreset[] = [
  { ...preset('deepseek', 'DeepSeek', '/v1', ['deepseek-v4-flash', 'deepseek-v4-pro']), recommended: true },
  preset('qwen', '通义千问', '/compatible-mode/v1', ['qwen-plus', 'qwen-turbo', 'qwen-max']),
  preset('kimi', 'Kimi (Moonshot)', '/v1', ['moonshot-v1-8k', 'moonshot-v1-32k', 'moonshot-v1-128k']),
  preset('glm', '智谱 GLM', '/api/paas/v4', ['glm-4-flash', 'glm-4-air', 'glm-4-plus']),
  preset('doubao', '豆包 (火山方舟)', '/api/v3', ['doubao-pro-32k', 'doubao-lite-32k']),
  preset('siliconflow', '硅基流动', '/v1', [
    'deepseek-ai/DeepSeek-V3',
    'Qwen/Qwen2.5-72B-Instruct',
    'Qwen/Qwen2.5-7B-Instruct',
  ]),
  preset('openai', 'OpenAI', '/v1', ['gpt-4o', 'gpt-4o-mini']),
  preset('gemini', 'Google Gemini', '/v1beta/openai', ['gemini-2.5-flash', 'gemini-2.5-flash-lite']),
  preset(
    'claude',
    'Anthropic Claude',
    '',
    ['claude-sonnet-5', 'claude-opus-4-8', 'claude-haiku-4-5-20251001'],
    'anthropic',
  ),
];
