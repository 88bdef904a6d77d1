import type { ProviderFormat } from '../../shared/config.ts';
import { AppError, type AppErrorPayload } from '../../shared/errors.ts';
import { isEncryptedOrLocal } from '../../shared/safeAddresses.ts';

export interface ProviderAccess {
  format: ProviderFormat;
  baseURL: string;
  apiKey: string;
}

/** The model provider that the user made the active one, with everything that a chat request needs of it. */
export interface ActiveProvider extends ProviderAccess {
  id: string;
  model: string;
  /** Only the local provider of development runs carries it. */
  internalE2EFixture?: boolean;
}

export function assertSafeBaseUrl(baseURL: string): void {
  const url = URL.parse(baseURL);
  if (!url) throw new AppError('INVALID_BASE_URL');
  if (!isEncryptedOrLocal(url)) throw new AppError('INSECURE_BASE_URL');
}

export const joinEndpoint = (baseURL: string, path: string): string => baseURL.replace(/\/+$/, '') + path;

/** Masks the key, and whatever else looks like one. */
export function redactProviderSecret(text: string, apiKey: string): string {
  const masked = apiKey ? text.replaceAll(apiKey, '***') : text;
  return masked.replace(/\b(sk-|Bearer\s+)[\w.-]+/gi, '$1***');
}

/** One POST in the provider's format. What is thrown holds no key. */
export async function postToProvider(
  { format, baseURL, apiKey }: ProviderAccess,
  body: object,
  signal: AbortSignal,
  fetch = globalThis.fetch,
): Promise<Response> {
  // No key has such a letter. Often it cannot be seen, and came along when the key was copied.
  if (/[^ -~]/.test(apiKey)) throw new AppError('HTTP_UNAUTHORIZED');
  const [path, headers] =
    format === 'anthropic'
      ? ['/v1/messages', { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' }]
      : ['/chat/completions', { Authorization: `Bearer ${apiKey}` }];
  try {
    return await fetch(joinEndpoint(baseURL, path), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: JSON.stringify(body),
      signal,
      // A redirect could take the key to another host.
      redirect: 'manual',
    });
  } catch (error) {
    if (signal.aborted) throw error;
    throw new Error(redactProviderSecret(describe(error), apiKey));
  }
}

/** The client's own message says only that it failed; the reason lies behind it, or just its code when it has several. */
function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { message = '', code = '' } = (error.cause ?? {}) as Partial<NodeJS.ErrnoException>;
  const reason = message || code;
  return reason ? `${error.message}: ${reason}` : error.message;
}

/** `body` is what the provider answered, without the key. */
export function mapHttpStatusError(status: number, body: string): AppErrorPayload {
  const detail = body ? { detail: body.slice(0, 200) } : {};
  if (status === 401 || status === 403) return { code: 'HTTP_UNAUTHORIZED', ...detail };
  if (status === 404) return { code: 'HTTP_NOT_FOUND', ...detail };
  if (status === 400) return { code: 'HTTP_BAD_REQUEST', ...detail };
  if (status === 429) return { code: 'HTTP_RATE_LIMITED', ...detail };
  return { code: status >= 500 ? 'HTTP_SERVER_ERROR' : 'HTTP_ERROR', params: { status }, ...detail };
}

const maxAnswerBytes = 64 * 1024;

/** As much of a short answer as anybody needs; whatever stands at the address may send without an end. Empty when it breaks off. */
export async function readAnswer({ body }: Response): Promise<string> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  try {
    for await (const piece of body ?? []) {
      pieces.push(piece);
      length += piece.length;
      // Leaving the loop ends the answer.
      if (length >= maxAnswerBytes) break;
    }
  } catch {
    return '';
  }
  return new TextDecoder().decode(Buffer.concat(pieces).subarray(0, maxAnswerBytes));
}

export async function readHttpError(response: Response, apiKey: string): Promise<AppError> {
  const body = await readAnswer(response);
  const { code, params, detail } = mapHttpStatusError(response.status, redactProviderSecret(body, apiKey));
  return new AppError(code, params, detail);
}
