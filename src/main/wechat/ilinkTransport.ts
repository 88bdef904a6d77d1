import { randomInt, randomUUID } from 'node:crypto';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { together } from '../../shared/emitter.ts';
import { normalizeWechatBaseUrl, wechatDefaultEndpoint } from './endpoint.ts';
import { WechatTransportError } from './errors.ts';
import {
  describeIssues,
  parseWechatJson,
  type WechatAnswer,
  type WechatInboundMessage,
  type WechatOperation,
  wechatAnswers,
} from './ilinkAnswers.ts';
import { onAbort } from './waiting.ts';

const wechatRequestTimeoutMs = 15_000;
const wechatLongPollTimeoutMs = 35_000;
const wechatBodyLimitBytes = 2_097_152;
const wechatChannelVersion = '2.4.6';
const wechatBotAgent = 'VantrelPal/0.1.8';
const commonHeaders = { 'iLink-App-Id': 'bot', 'iLink-App-ClientVersion': '132102' };

interface WechatRequest {
  baseUrl: string;
  path: string;
  /** Sent by POST; without one the request is a GET. */
  body?: object;
  token?: string;
  signal?: AbortSignal;
  limitMs: number;
}

/** Where the bot is reached, and what proves that we are its owner. */
export interface WechatAccess {
  baseUrl: string;
  token: string;
}

export interface WechatUpdates {
  messages: readonly WechatInboundMessage[];
  /** For the next call, which returns what comes after these messages. */
  syncCursor: string;
}

interface Answered<Answer> {
  answer: Answer;
  /** The service's own time of the answer, if it sends one. */
  time: number | undefined;
}

/** The four calls of WeChat's bot service. All errors are `WechatTransportError`s, without anything that was sent. */
export class WechatIlinkTransport {
  readonly #fetch: typeof fetch;
  readonly #clock: Clock;

  constructor({
    fetch = globalThis.fetch,
    clock = systemClock,
  }: { fetch?: typeof globalThis.fetch; clock?: Clock } = {}) {
    this.#fetch = fetch;
    this.#clock = clock;
  }

  async startPairing(signal?: AbortSignal): Promise<{ qrCode: string; qrCodeUrl: string }> {
    const { answer } = await this.#request('pair-start', {
      baseUrl: wechatDefaultEndpoint,
      path: 'ilink/bot/get_bot_qrcode?bot_type=3',
      body: { local_token_list: [] },
      signal,
      limitMs: wechatRequestTimeoutMs,
    });
    return { qrCode: answer.qrcode, qrCodeUrl: answer.qrcode_img_content };
  }

  /** Long poll: resolves when something happens on the phone, or after a while. */
  async pollPairing(given: { baseUrl: string; qrCode: string; verifyCode?: string; signal?: AbortSignal }) {
    const { baseUrl, qrCode, verifyCode, signal } = given;
    const query = new URLSearchParams({ qrcode: qrCode, ...(verifyCode && { verify_code: verifyCode }) });
    const path = `ilink/bot/get_qrcode_status?${query}`;
    const limitMs = wechatLongPollTimeoutMs;
    const { answer, time } = await orQuiet(signal, this.#request('pair-poll', { baseUrl, path, signal, limitMs }));
    return {
      /** By the clock of the service. */
      time,
      status: answer?.status ?? 'wait',
      token: answer?.bot_token,
      accountId: answer?.ilink_bot_id,
      userId: answer?.ilink_user_id,
      baseUrl: answer?.baseurl,
      redirectHost: answer?.redirect_host,
    };
  }

  /** Long poll: resolves when somebody writes, or after a while. */
  async getUpdates(given: WechatAccess & { syncCursor: string; signal?: AbortSignal }): Promise<WechatUpdates> {
    const { baseUrl, token, syncCursor, signal } = given;
    const request = this.#request('updates', {
      baseUrl,
      path: 'ilink/bot/getupdates',
      body: { get_updates_buf: syncCursor, base_info: baseInfo },
      token,
      signal,
      limitMs: wechatLongPollTimeoutMs,
    });
    const { answer } = await orQuiet(signal, request);
    if (answer?.ret === -14 || answer?.errcode === -14) throw new WechatTransportError('updates', 'session-expired');
    if (answer?.ret || answer?.errcode) throw new WechatTransportError('updates', 'protocol-error');
    return { messages: answer?.msgs ?? [], syncCursor: answer?.get_updates_buf ?? syncCursor };
  }

  async sendText(
    given: WechatAccess & { toUserId: string; text: string; contextToken: string; runId?: string },
    signal?: AbortSignal,
  ): Promise<{ clientId: string }> {
    const { baseUrl, token, toUserId, text, contextToken, runId } = given;
    const clientId = `vantrel-pal-${randomUUID()}`;
    const msg = {
      from_user_id: '',
      to_user_id: toUserId,
      client_id: clientId,
      message_type: 2,
      message_state: 2,
      item_list: [{ type: 1, text_item: { text } }],
      context_token: contextToken,
      run_id: runId,
    };
    const { answer } = await this.#request('send', {
      baseUrl,
      path: 'ilink/bot/sendmessage',
      body: { msg, base_info: baseInfo },
      token,
      signal,
      limitMs: wechatRequestTimeoutMs,
    });
    if (answer.ret) throw new WechatTransportError('send', 'protocol-error');
    return { clientId };
  }

  async #request<Operation extends WechatOperation>(
    operation: Operation,
    request: WechatRequest,
  ): Promise<Answered<WechatAnswer<Operation>>> {
    const { answer: told, time } = await this.#requestJson(operation, request);
    const answer = wechatAnswers[operation].safeParse(told);
    if (answer.success) return { answer: answer.data as WechatAnswer<Operation>, time };
    throw new WechatTransportError(operation, 'invalid-response', {
      diagnosticCode: describeIssues(operation, answer.error.issues),
    });
  }

  async #requestJson(operation: WechatOperation, request: WechatRequest): Promise<Answered<unknown>> {
    const { path, body, token, signal, limitMs } = request;
    const baseUrl = normalizeWechatBaseUrl(request.baseUrl);
    if (!baseUrl) throw new WechatTransportError(operation, 'invalid-base-url');
    const cancellation = new AbortController();
    const cancel = () => cancellation.abort();
    const off = together(this.#clock.after(limitMs, cancel), signal ? onAbort(signal, cancel) : () => {});
    try {
      const response = await this.#fetch(new URL(path, `${baseUrl}/`), {
        ...(body
          ? { method: 'POST', headers: headersOfPost(token), body: JSON.stringify(body) }
          : { headers: commonHeaders }),
        signal: cancellation.signal,
        // A redirect could take the token to another host.
        redirect: 'manual',
        dispatcher: withoutLimits,
      });
      if (!response.ok) throw new WechatTransportError(operation, 'http-error', { status: response.status });
      const time = Date.parse(response.headers.get('Date') ?? '') || undefined;
      return { answer: await readJson(response), time };
    } catch (cause) {
      if (cause instanceof WechatTransportError) throw cause;
      throw new WechatTransportError(operation, cancellation.signal.aborted ? 'aborted' : 'network-error', { cause });
    } finally {
      off();
      // Cancels the download of an answer that was not read to its end.
      cancel();
    }
  }
}

type Dispatcher = NonNullable<RequestInit['dispatcher']>;

/**
 * While `fetch` waits, it checks its own time limits twice a second. That costs more than all the rest of a quiet hour,
 * and every request here has a timer anyway.
 */
const withoutLimits = {
  dispatch(options, handler) {
    const usual = Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1')) as Dispatcher;
    return usual.dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler);
  },
} as Pick<Dispatcher, 'dispatch'> as Dispatcher;

const baseInfo = { channel_version: wechatChannelVersion, bot_agent: wechatBotAgent };

const headersOfPost = (token: string | undefined): Record<string, string> => ({
  'Content-Type': 'application/json',
  AuthorizationType: 'ilink_bot_token',
  // A new user number for every request.
  'X-WECHAT-UIN': Buffer.from(String(randomInt(2 ** 32))).toString('base64'),
  ...commonHeaders,
  ...(token && { Authorization: `Bearer ${token}` }),
});

/** Empty when nothing came within the time of a long poll. */
async function orQuiet<Answer>(
  signal: AbortSignal | undefined,
  request: Promise<Answered<Answer>>,
): Promise<Partial<Answered<Answer>>> {
  try {
    return await request;
  } catch (error) {
    if (error instanceof WechatTransportError && error.code === 'aborted' && !signal?.aborted) return {};
    throw error;
  }
}

/** Undefined for a body that is too long or not JSON, which no schema accepts. */
async function readJson({ headers, body }: Response): Promise<unknown> {
  if (Number(headers.get('Content-Length')) > wechatBodyLimitBytes) return undefined;
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of body ?? []) {
    length += piece.length;
    if (length > wechatBodyLimitBytes) return undefined;
    pieces.push(piece);
  }
  try {
    return parseWechatJson(new TextDecoder().decode(Buffer.concat(pieces)));
  } catch {
    return undefined;
  }
}
