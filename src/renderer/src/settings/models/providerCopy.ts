/*
 * Holds the translated names and hints for known providers, looked up by provider id. The page,
 * picker and panel take names through `providerDisplayLabel`, while the panel reads the hint
 * directly and leaves its paragraph out when there is none. Each entry must have both texts in
 * every language, or type checking fails. The table is typed as if any id had an entry, so readers
 * have to allow for a missing one themselves.
 */
import type { ProviderView } from '../../../../shared/config.ts';
import type { Language } from '../../../../shared/values.ts';

/** Name and short description of each provider, by preset id. */
export const providerCopy: Readonly<Record<string, Record<'label' | 'hint', Record<Language, string>>>> = {
  deepseek: {
    label: { zh: 'DeepSeek', en: 'DeepSeek' },
    hint: {
      zh: '新手推荐：中文强、按量计费，价格以官网定价页为准。',
      en: 'Great for beginners: strong at Chinese, pay-as-you-go. Check the official pricing page for rates.',
    },
  },
  qwen: {
    label: { zh: '通义千问', en: 'Qwen (Tongyi)' },
    hint: {
      zh: '阿里百炼：新用户常有较大免费额度（以控制台为准）；建议开「免费额度用完即停」。',
      en: 'Alibaba Bailian: new users often get sizable free credits (check the console). Turning on "Stop when free credits run out" is recommended.',
    },
  },
  kimi: {
    label: { zh: 'Kimi (Moonshot)', en: 'Kimi (Moonshot)' },
    hint: {
      zh: '长上下文见长，注册通常送体验额度。',
      en: 'Strong at long context; signing up usually includes trial credits.',
    },
  },
  glm: {
    label: { zh: '智谱 GLM', en: 'Zhipu GLM' },
    hint: {
      zh: 'glm-4-flash 为轻量档，适合桌宠短对话，成本低。',
      en: 'glm-4-flash is a lightweight tier — low cost, well-suited to short desktop-pet chats.',
    },
  },
  doubao: {
    label: { zh: '豆包 (火山方舟)', en: 'Doubao (Volcano Ark)' },
    hint: {
      zh: '火山方舟，模型需先在控制台开通后再用其推理接入点/模型名。',
      en: 'Volcano Ark: enable the model in the console first, then use its inference endpoint/model name.',
    },
  },
  siliconflow: {
    label: { zh: '硅基流动', en: 'SiliconFlow' },
    hint: {
      zh: '聚合多家开源模型，部分小模型有免费额度，模型名要带厂商前缀。',
      en: 'Aggregates many open-source models; some small ones have free credits. Model names need a vendor prefix.',
    },
  },
  openai: {
    label: { zh: 'OpenAI', en: 'OpenAI' },
    hint: { zh: '需海外网络与支付方式，国内访问可能不稳。', en: 'Requires a valid payment method; billed in USD.' },
  },
  gemini: {
    label: { zh: 'Google Gemini', en: 'Google Gemini' },
    hint: { zh: 'Google AI Studio 可免费领 Key，需海外网络。', en: 'Get a free API key from Google AI Studio.' },
  },
  claude: {
    label: { zh: 'Anthropic Claude', en: 'Anthropic Claude' },
    hint: {
      zh: '需海外网络与支付方式，能力强、单价偏高。',
      en: 'Very capable but pricier per token; requires a valid payment method.',
    },
  },
};

/**
 * The translated name wins over the provider's own label: id "qwen" in "en" gives "Qwen (Tongyi)"
 * whatever label is stored. An id without an entry shows its own label, the same in both
 * languages.
 */
export const providerDisplayLabel = ({ id, label }: ProviderView, language: Language): string =>
  providerCopy[id]?.label[language] ?? label;
