import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { FirstPartyRemoteDistributionError, type PluginCatalogEntry } from './catalog.ts';

/** Requests to the plugin server. Whatever it answers, time, memory and disk space are limited. */

const refusal = (...said: ConstructorParameters<typeof FirstPartyRemoteDistributionError>) =>
  new FirstPartyRemoteDistributionError(...said);

/** The longest time for a package, as long as data keeps coming: two megabytes need a line of 4 kB a second. */
const packageTimeoutMs = 10 * 60_000;

export class DistributionServer {
  readonly #fetch: typeof globalThis.fetch;
  readonly #timeoutMs: number;
  readonly #end = new AbortController();

  constructor(given: { fetch: typeof globalThis.fetch; timeoutMs: number }) {
    this.#fetch = given.fetch;
    this.#timeoutMs = given.timeoutMs;
  }

  /** Makes all requests fail, also one that is running. */
  end(): void {
    this.#end.abort();
  }

  /** Fails when no data comes for `timeoutMs`, also while the body is read. A catalog has no more time than that. */
  async request(url: string, limit: number, pluginId: string | null = null): Promise<Response> {
    const silence = new AbortController();
    const timer = setTimeout(() => silence.abort(), this.#timeoutMs).unref();
    const response = await this.#ask(url, pluginId, silence.signal);
    try {
      if (!response.ok) throw refusal('HTTP_ERROR', pluginId, `官方插件分发 HTTP ${response.status}`);
      if (response.redirected || (response.url && response.url !== url)) {
        throw refusal('RESPONSE_ORIGIN_MISMATCH', pluginId, '官方插件分发响应来源不匹配');
      }
      readContentLength(response, limit, pluginId);
      const data = new TransformStream<Uint8Array, Uint8Array>({
        transform(chunk, reader) {
          timer.refresh();
          reader.enqueue(chunk);
        },
      });
      return new Response(response.body?.pipeThrough(data), response);
    } catch (error) {
      await cancel(response);
      throw error;
    }
  }

  async requestBytes(url: string, limit: number): Promise<Buffer> {
    const response = await this.request(url, limit);
    if (!response.body) throw refusal('RESPONSE_SIZE_MISMATCH', null, '官方分发响应缺少内容');
    const chunks: Uint8Array[] = [];
    let length = 0;
    try {
      // Leaving the loop cancels the response.
      for await (const chunk of response.body) {
        length += chunk.length;
        if (length > limit) throw refusal('RESPONSE_TOO_LARGE', null, '官方分发响应超过大小上限');
        chunks.push(chunk);
      }
    } catch (error) {
      if (error instanceof FirstPartyRemoteDistributionError) throw error;
      throw refusal('DOWNLOAD_FAILED', null, '读取官方插件目录失败', error);
    }
    if (!length) throw refusal('RESPONSE_SIZE_MISMATCH', null, '官方分发响应内容为空');
    if ((readContentLength(response, limit, null) ?? length) !== length) {
      throw refusal('RESPONSE_SIZE_MISMATCH', null, '官方分发响应大小与声明不一致');
    }
    return Buffer.concat(chunks);
  }

  async #ask(url: string, pluginId: string | null, silence: AbortSignal): Promise<Response> {
    const whole = AbortSignal.timeout(pluginId ? packageTimeoutMs : this.#timeoutMs);
    try {
      return await this.#fetch(url, {
        redirect: 'error',
        credentials: 'omit',
        signal: AbortSignal.any([silence, whole, this.#end.signal]),
        // A compressed response would have another size than the catalog says.
        headers: { 'Cache-Control': 'no-store', 'Accept-Encoding': 'identity' },
      });
    } catch (error) {
      throw refusal('DOWNLOAD_FAILED', pluginId, '官方插件分发网络请求失败', error);
    }
  }
}

/** Null when the server did not send it. */
export function readContentLength(response: Response, limit: number, pluginId: string | null): number | null {
  const text = response.headers.get('content-length');
  if (text === null) return null;
  if (!/^(0|[1-9]\d*)$/.test(text)) {
    throw refusal('RESPONSE_SIZE_MISMATCH', pluginId, '官方插件分发 Content-Length 格式无效');
  }
  const length = Number(text);
  if (length <= limit && Number.isSafeInteger(length)) return length;
  throw refusal('RESPONSE_TOO_LARGE', pluginId, '官方插件分发响应超过允许大小');
}

/** Writes the response into a new file. Throws when size or digest are not those in the catalog. */
export async function writeVerifiedArchive(
  response: Response,
  path: string,
  { manifest: { id }, artifact }: PluginCatalogEntry,
): Promise<void> {
  try {
    if ((readContentLength(response, artifact.bytes, id) ?? artifact.bytes) !== artifact.bytes) {
      throw refusal('RESPONSE_SIZE_MISMATCH', id, '插件包声明大小与官方目录不一致');
    }
    if (!response.body) throw refusal('RESPONSE_SIZE_MISMATCH', id, '插件包响应缺少内容');
    const file = createWriteStream(path, { flags: 'wx', mode: 0o600, flush: true });
    await pipeline(response.body, (chunks: AsyncIterable<Uint8Array>) => verifiedChunks(chunks, id, artifact), file);
  } catch (error) {
    await cancel(response);
    if (error instanceof FirstPartyRemoteDistributionError) throw error;
    throw refusal('DOWNLOAD_FAILED', id, '下载或保存官方插件包失败', error);
  }
}

/** Passes the chunks on, and throws when their size or digest is not that in the catalog. */
async function* verifiedChunks(
  chunks: AsyncIterable<Uint8Array>,
  pluginId: string,
  { bytes, sha256 }: PluginCatalogEntry['artifact'],
): AsyncGenerator<Uint8Array> {
  const digest = createHash('sha256');
  let length = 0;
  for await (const chunk of chunks) {
    length += chunk.length;
    if (length > bytes) throw refusal('RESPONSE_TOO_LARGE', pluginId, '插件包下载内容超过官方声明大小');
    digest.update(chunk);
    yield chunk;
  }
  if (length !== bytes) throw refusal('RESPONSE_SIZE_MISMATCH', pluginId, '插件包下载大小与官方目录不一致');
  if (digest.digest('hex') !== sha256) {
    throw refusal('HASH_MISMATCH', pluginId, '插件包 SHA-256 与已验签目录不一致');
  }
}

/** Stops the download of a response that nobody reads any more. */
async function cancel({ body }: Response): Promise<void> {
  if (body && !body.locked) await body.cancel().catch(() => {});
}
