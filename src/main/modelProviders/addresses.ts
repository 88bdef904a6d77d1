/** Every address of a model provider that the application knows. */

interface ProviderAddresses {
  host: string;
  /** Another host of the same API. */
  secondHost?: string;
  /** Hosts below this domain belong to the provider too. */
  domain?: string;
  docs: string;
  /** Where the user creates an API key. */
  signupUrl: string;
}

export const providerAddresses = {
  deepseek: {
    host: 'api.deepseek.com',
    docs: 'https://api-docs.deepseek.com',
    signupUrl: 'https://platform.deepseek.com',
  },
  qwen: {
    host: 'dashscope.aliyuncs.com',
    domain: 'aliyuncs.com',
    docs: 'https://help.aliyun.com',
    signupUrl: 'https://bailian.console.aliyun.com',
  },
  kimi: {
    host: 'api.moonshot.cn',
    secondHost: 'api.moonshot.ai',
    docs: 'https://platform.moonshot.cn',
    signupUrl: 'https://platform.moonshot.cn',
  },
  glm: {
    host: 'open.bigmodel.cn',
    docs: 'https://open.bigmodel.cn',
    signupUrl: 'https://open.bigmodel.cn',
  },
  doubao: {
    host: 'ark.cn-beijing.volces.com',
    domain: 'volces.com',
    docs: 'https://www.volcengine.com',
    signupUrl: 'https://console.volcengine.com',
  },
  siliconflow: {
    host: 'api.siliconflow.cn',
    docs: 'https://docs.siliconflow.cn',
    signupUrl: 'https://cloud.siliconflow.cn',
  },
  openai: {
    host: 'api.openai.com',
    docs: 'https://platform.openai.com',
    signupUrl: 'https://platform.openai.com',
  },
  gemini: {
    host: 'generativelanguage.googleapis.com',
    docs: 'https://ai.google.dev',
    signupUrl: 'https://aistudio.google.com',
  },
  claude: {
    host: 'api.anthropic.com',
    docs: 'https://docs.anthropic.com',
    signupUrl: 'https://console.anthropic.com',
  },
} satisfies Record<string, ProviderAddresses>;

export type ProviderFamily = keyof typeof providerAddresses;

/** Which provider's API is at this base URL, whatever its name in the settings. */
export function providerFamilyForBaseUrl(baseURL: string): ProviderFamily | undefined {
  const host = URL.parse(baseURL)?.hostname;
  if (!host) return undefined;
  const families = Object.entries(providerAddresses) as [ProviderFamily, ProviderAddresses][];
  const isAtHome = ({ host: home, secondHost, domain }: ProviderAddresses) =>
    host === home || host === secondHost || (domain !== undefined && host.endsWith(`.${domain}`));
  return families.find(([, addresses]) => isAtHome(addresses))?.[0];
}
