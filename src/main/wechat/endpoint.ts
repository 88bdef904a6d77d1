/** Where WeChat's bot service is found. Every other address has to belong to its domain. */
export const wechatDefaultEndpoint = 'https://ilinkai.weixin.qq.com';
const wechatServiceDomain = 'weixin.qq.com';

const maxUrlLength = 2048;

/** Whether the bot's token may go there. */
export function wechatTrustedEndpoint(address: string): boolean {
  const url = address.length <= maxUrlLength ? URL.parse(address) : null;
  return url?.protocol === 'https:' && `.${url.hostname}`.endsWith(`.${wechatServiceDomain}`);
}

/** The address without query and trailing slash. Undefined when it is not trusted. */
export function normalizeWechatBaseUrl(address: string): string | undefined {
  if (!wechatTrustedEndpoint(address)) return undefined;
  const url = new URL(address);
  url.search = '';
  url.hash = '';
  return url.href.replace(/\/$/, '');
}
