/**
 * The pet answers at once, so only models that do not think first may speak for it:
 * those that never do, and those that can be told not to.
 */

import { AppError } from '../../shared/errors.ts';
import { type ProviderFamily, providerFamilyForBaseUrl } from './addresses.ts';
import { isLocalProvider } from './localProvider.ts';

/** Further top-level members of a request that switch thinking off. */
export type ThinkingControlFields =
  | Record<string, never>
  | { thinking: { type: 'disabled' } }
  | { enable_thinking: false }
  | { reasoning_effort: 'none' };

export interface ModelChoice {
  providerId: string;
  baseURL: string;
  model: string;
  internalE2EFixture?: boolean;
}

const thinkingDisabled = { thinking: { type: 'disabled' } } as const;
const thinkingNotEnabled = { enable_thinking: false } as const;

/**
 * Tested against the normalized name. Most endings demand the end or a separator, so glm-4.6
 * matches but glm-50 does not, while qwen-plus must stand alone. The start for siliconflow also
 * allows a prefix such as lora/.
 */
const switches: Partial<Record<ProviderFamily, [models: RegExp, fields: ThinkingControlFields]>> = {
  deepseek: [/^deepseek-v4-(?:flash|pro)(?:$|[-_.])/, thinkingDisabled],
  qwen: [/^(?:qwen-plus$|qwen3(?:$|[.-]))/, thinkingNotEnabled],
  glm: [/^glm-(?:4\.)?[5-9](?:$|[.-])/, thinkingDisabled],
  kimi: [/^kimi-k2(?:$|[.-])/, thinkingDisabled],
  siliconflow: [
    /(?:^|\/)(?:qwen\/qwen3(?:$|[.-])|(?:pro\/)?deepseek-ai\/deepseek-v3\.[12](?:$|[.-])|(?:pro\/)?zai-org\/glm-(?:4\.)?[5-9](?:$|[.-])|tencent\/hunyuan-a13b-instruct$)/,
    thinkingNotEnabled,
  ],
  gemini: [/^gemini-2\.5-flash(?:$|[-_.])/, { reasoning_effort: 'none' }],
};

/**
 * Accepted without any extra field. The Claude names must match in full, so claude-sonnet-5-1 is
 * refused.
 */
const plainModels: Partial<Record<ProviderFamily, RegExp>> = {
  qwen: /^qwen-(?:turbo|max)(?:$|[-_.])/,
  kimi: /^moonshot-v1-(?:8k|32k|128k)(?:$|[-_.])/,
  glm: /^glm-4-(?:flash|air|plus)(?:$|[-_.])/,
  doubao: /^doubao-(?:pro|lite)-32k(?:$|[-_.])/,
  siliconflow: /(?:^|\/)(?:(?:pro\/)?deepseek-ai\/deepseek-v3|qwen\/qwen2\.5-[a-z\d.-]+-instruct)(?:$|[-_.])/,
  openai: /^gpt-4o(?:$|[-_.])/,
  claude: /^(?:claude-sonnet-5|claude-opus-4-8|claude-haiku-4-5-20251001)$/,
};

/**
 * Separators on both sides keep short names from matching inside others: o3 is found in
 * openai/o3-mini but not in foo3.
 */
const reasoningOnly = [
  /(?:^|[/_-])(?:deepseek-r1|qwq|o[134]|gpt-5|gpt-oss|kimi-k3)(?:$|[/_.-])/,
  /(?:^|[/_.-])(?:thinking|reasoner|reasoning)(?:$|[/_.-])/,
  /(?:^|[/_-])(?:gemini-3(?:$|[.-])|gemini-2\.5-pro(?:$|[-_.]))/,
];
/**
 * These also fit the qwen3 switch pattern, so they have to be ruled out before it is tried.
 */
const reasoningOnlyQwen = ['qwen3.8-max-preview', 'qwen3.7-max-preview', 'qwen3.7-max-2026-05-17'];

export const normalizeModelName = (model: string): string => model.trim().toLowerCase();

export function isReasoningOnlyModel(baseURL: string, model: string): boolean {
  const name = normalizeModelName(model);
  if (reasoningOnly.some((pattern) => pattern.test(name))) return true;
  return reasoningOnlyQwen.includes(name) && providerFamilyForBaseUrl(baseURL) === 'qwen';
}

/**
 * A family without a pattern, such as gemini, gives false.
 */
export function isKnownPlainModel(family: ProviderFamily, model: string): boolean {
  return plainModels[family]?.test(normalizeModelName(model)) ?? false;
}

/** Undefined when the model is not supported. */
export function thinkingControlFields(choice: ModelChoice): ThinkingControlFields | undefined {
  // Comes first because a local host belongs to no family and would be refused below.
  if (isLocalProvider(choice)) return {};
  const family = providerFamilyForBaseUrl(choice.baseURL);
  // Beats the patterns below: qwen3-235b-thinking fits the qwen3 switch and is still refused.
  if (!family || isReasoningOnlyModel(choice.baseURL, choice.model)) return undefined;
  const [models, fields] = switches[family] ?? [];
  // Switches go before plain models. On siliconflow, deepseek-ai/deepseek-v3.1 fits both patterns,
  // and as a plain model it would be sent without its switch.
  if (models?.test(normalizeModelName(choice.model))) return fields;
  return isKnownPlainModel(family, choice.model) ? {} : undefined;
}

export function requireThinkingControlFields(choice: ModelChoice): ThinkingControlFields {
  const fields = thinkingControlFields(choice);
  // An empty object is truthy and passes, so only undefined throws. The name is shortened for the
  // error.
  if (!fields) throw new AppError('THINKING_MODEL_UNSUPPORTED', { model: choice.model.trim().slice(0, 120) });
  return fields;
}

/**
 * For callers that need the refusal but not the fields.
 */
export function assertThinkingModelSupported(choice: ModelChoice): void {
  requireThinkingControlFields(choice);
}
