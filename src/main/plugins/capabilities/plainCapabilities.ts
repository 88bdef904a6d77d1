/** The calls that every plugin can make, if it is permitted: files, the network, notifications, settings, programs. */

import { isPlainRecord } from '../../../shared/json.ts';
import { PluginJsonError, toBoundedJson } from '../base/plainJson.ts';
import type { PluginRights } from './pluginRights.ts';

export interface NetworkRequest {
  url: string;
  method: string;
  body: unknown;
}

export interface NetworkResponse {
  status: number;
  body: Uint8Array;
  /** After all redirects. */
  finalUrl: string;
}

export interface Notice {
  title: string;
  body: string;
}

/** The services behind these calls. A call without its service fails. */
export interface PlainAdapters {
  filesystem?: { read(path: string): unknown; write(path: string, bytes: Uint8Array): unknown };
  network?: { request(request: NetworkRequest): unknown };
  notification?: { show(notice: Notice): unknown };
  hostConfiguration?: { write(target: string, payload: unknown): unknown };
  process?: { launch(target: string): unknown };
}

/**
 * 1,048,576 bytes, the limit for JSON sent in a network request or written to the host
 * configuration.
 */
const maxCapabilityJsonBytes = 2 ** 20;
const maxNetworkResponseBytes = 5 * 2 ** 20;
const networkMethods = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];

/** Returns a copy, so that the sender cannot change what was checked. */
export function toCapabilityJson(
  rights: PluginRights,
  value: unknown,
  maxBytes: number,
  copy: typeof toBoundedJson = toBoundedJson,
): unknown {
  // Whatever `copy` throws leaves here as a refusal that carries the plugin id. Only the code
  // `JSON_TOO_LARGE` becomes `DATA_TOO_LARGE`; other errors become `INVALID_REQUEST`.
  try {
    return copy(value, maxBytes);
  } catch (error) {
    const isTooLarge = error instanceof PluginJsonError && error.code === 'JSON_TOO_LARGE';
    throw rights.refusal(isTooLarge ? 'DATA_TOO_LARGE' : 'INVALID_REQUEST', 'capability payload 无效');
  }
}

export function requireAdapter<Adapter>(rights: PluginRights, name: string, adapter: Adapter | undefined): Adapter {
  if (adapter) return adapter;
  throw rights.refusal('ADAPTER_UNAVAILABLE', `capability adapter 不可用：${name}`);
}

/**
 * Both limits are inclusive, and `length` counts UTF-16 units, so an emoji outside the basic plane
 * counts as two.
 */
const isText = (value: unknown, minimum: number, maximum: number): value is string =>
  typeof value === 'string' && value.length >= minimum && value.length <= maximum;

export const plainCapabilities = (rights: PluginRights, adapters: PlainAdapters) => {
  // The service is looked up at the time of the call, so a missing one fails only the calls that
  // need it, and only after the checks that stand before `use`.
  const use = <Name extends keyof PlainAdapters>(name: Name) =>
    requireAdapter(rights, name, adapters[name]) as NonNullable<PlainAdapters[Name]>;

  return {
    async readGrantedFile(grantId: string): Promise<Uint8Array> {
      const { path, maxBytes } = rights.openFile(grantId, 'read');
      const bytes = await use('filesystem').read(path);
      // Adapters are typed to return `unknown`, so their answers are checked at run time before a
      // plugin sees them.
      if (!(bytes instanceof Uint8Array)) throw rights.refusal('INVALID_REQUEST', 'filesystem adapter 返回无效');
      if (bytes.length > maxBytes) throw rights.refusal('DATA_TOO_LARGE', '读取文件超过 grant 上限');
      // The copy is a plain `Uint8Array`, even when the adapter returns a subclass such as
      // `Buffer`, and later changes to the adapter's memory do not reach the plugin.
      return Uint8Array.from(bytes);
    },

    async writeGrantedFile(grantId: string, bytes: Uint8Array): Promise<void> {
      const { path, maxBytes } = rights.openFile(grantId, 'write');
      if (!(bytes instanceof Uint8Array)) throw rights.refusal('INVALID_REQUEST', '写入数据必须是 Uint8Array');
      if (bytes.length > maxBytes) throw rights.refusal('DATA_TOO_LARGE', '写入文件超过 grant 上限');
      // The copy is made before the adapter starts, so a plugin that changes its array while the
      // write is pending does not change what is written.
      await use('filesystem').write(path, Uint8Array.from(bytes));
    },

    async request(request: NetworkRequest): Promise<NetworkResponse> {
      rights.require(['network.declared-origin']);
      if (!isPlainRecord(request) || typeof request.url !== 'string') {
        throw rights.refusal('INVALID_REQUEST', '网络请求无效');
      }
      // From here on the normal form is used, so the address that was checked is also the one that
      // is requested.
      const url = rights.requireOrigin(request.url, '网络 origin 未授权');
      const { method } = request;
      if (!networkMethods.includes(method)) throw rights.refusal('INVALID_REQUEST', '网络 method 不受支持');
      const body = toCapabilityJson(rights, request.body, maxCapabilityJsonBytes);
      // An answer of null or undefined becomes an empty object, which fails the check below with a
      // refusal instead of a TypeError.
      const answer = ((await use('network').request({ url, method, body })) ?? {}) as NetworkResponse;
      const { status, finalUrl } = answer;
      // Accepts 100 to 599. A status of 0, 600 or the text '200' is refused.
      const isStatus = Number.isInteger(status) && status >= 100 && status <= 599;
      if (!isStatus || !(answer.body instanceof Uint8Array) || typeof finalUrl !== 'string') {
        throw rights.refusal('INVALID_REQUEST', 'network adapter 返回无效');
      }
      if (answer.body.length > maxNetworkResponseBytes) throw rights.refusal('DATA_TOO_LARGE', '网络响应超过 5MiB');
      // The final address must have a granted origin too. If a redirect led elsewhere,
      // `requireOrigin` throws while this object is being built, and the plugin receives neither
      // status nor body.
      return {
        status,
        body: Uint8Array.from(answer.body),
        finalUrl: rights.requireOrigin(finalUrl, '网络重定向 origin 未授权'),
      };
    },

    async showNotification(notice: Notice): Promise<void> {
      rights.require(['notification.deliver']);
      // A title needs at least one character, while an empty body is accepted.
      if (!isPlainRecord(notice) || !isText(notice.title, 1, 120) || !isText(notice.body, 0, 500)) {
        throw rights.refusal('INVALID_REQUEST', '通知字段无效');
      }
      // Builds a new object, so extra fields of the notice do not reach the adapter.
      await use('notification').show({ title: notice.title, body: notice.body });
    },

    async writeHostConfiguration(target: string, payload: unknown): Promise<void> {
      rights.require(['host-config.write']);
      rights.requireTarget(target, 'writeConfiguration');
      // Looked up before the payload is copied: without the service the call fails with
      // `ADAPTER_UNAVAILABLE`, even if the payload is invalid as well.
      const adapter = use('hostConfiguration');
      await adapter.write(target, toCapabilityJson(rights, payload, maxCapabilityJsonBytes));
    },

    async launchProcess(target: string): Promise<void> {
      rights.require(['process.launch']);
      // The declared permission alone is not enough; this very target must also have been granted
      // the right to launch.
      rights.requireTarget(target, 'launchProcess');
      await use('process').launch(target);
    },
  };
};
