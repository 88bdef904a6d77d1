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

/** Sends one POST in the provider's format. Errors do not contain the API key. */
export async function postToProvider(
  { format, baseURL, apiKey }: ProviderAccess,
  body: object,
  signal: AbortSignal,
  fetch = globalThis.fetch,
): Promise<Response> {
  // API keys are ASCII. Any other character, often an invisible one, came along when the key was copied.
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

/** The message of `fetch` says only that it failed. The reason is in `cause`, or just a code when there are several. */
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

/** Reads at most `maxAnswerBytes`, since the server may send without end. Empty when the connection breaks. */
export async function readAnswer({ body }: Response): Promise<string> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  try {
    for await (const piece of body ?? []) {
      pieces.push(piece);
      length += piece.length;
      // Leaving the loop cancels the download.
      if (length >= maxAnswerBytes) break;
    }
  } catch {
    return '';
  }
  return new TextDecoder().decode(Buffer.concat(pieces).subarray(0, maxAnswerBytes));
}

export async function readHttpError(response: Response, apiKey: string): Promise<AppError> {
  const body = (await readAnswer(response)).trim();
  const { code, params, detail } = mapHttpStatusError(response.status, redactProviderSecret(body, apiKey));
  return new AppError(code, params, detail);
}
