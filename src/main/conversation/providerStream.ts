import type { ProviderFormat } from '../../shared/config.ts';
import { AppError } from '../../shared/errors.ts';
import { readServerSentEvents } from './serverSentEvents.ts';

/** What one chat request needs of the chosen model provider. */
export interface ActiveProvider {
  id: string;
  format: ProviderFormat;
  baseURL: string;
  model: string;
  apiKey: string;
  /** Only the local provider of development runs carries it. */
  internalE2EFixture?: boolean;
}

export interface ProviderMessage {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

export interface ProviderChatRequest extends Omit<ActiveProvider, 'id'> {
  providerId: string;
  messages: readonly ProviderMessage[];
  temperature?: number;
  maxTokens?: number;
  signal: AbortSignal;
}

/** Hands over each piece of the reply as it comes; what `onDelta` throws ends the stream and is thrown on. */
export type StreamChat = (request: ProviderChatRequest, onDelta: (text: string) => void) => Promise<void>;

/** What is known about model providers before any chat. */
export interface ProviderRules {
  assertSafeBaseUrl(baseURL: string): void;
  /** Further fields of the request that keep the model from thinking aloud; refuses models that cannot be kept from it. */
  requireThinkingControlFields(request: {
    providerId: string;
    baseURL: string;
    model: string;
    internalE2EFixture?: boolean;
  }): Record<string, unknown>;
  joinEndpoint(baseURL: string, path: string): string;
  redactProviderSecret(text: string, apiKey: string): string;
  readHttpError(response: Response, apiKey: string): Promise<AppError>;
}

const defaultTemperature = 0.7;
const defaultMaxTokens = 1024;
const maxErrorTextChars = 600;

export function createStreamChat(rules: ProviderRules, fetch = globalThis.fetch): StreamChat {
  async function post(request: ProviderChatRequest, path: string, headers: Record<string, string>, body: object) {
    const response = await send(rules.joinEndpoint(request.baseURL, path), request, headers, body);
    if (!response.ok || !response.body) throw await rules.readHttpError(response, request.apiKey);
    return response.body;
  }

  async function send(url: string, request: ProviderChatRequest, headers: Record<string, string>, body: object) {
    try {
      return await fetch(url, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...headers },
        body: JSON.stringify(body),
        signal: request.signal,
        // A redirect could take the key to another host.
        redirect: 'manual',
      });
    } catch (error) {
      if (request.signal.aborted) throw error;
      throw new Error(rules.redactProviderSecret(describe(error), request.apiKey));
    }
  }

  /** The parsed payload of an event; other text that a provider puts between is passed over. */
  function readPayload(data: string, apiKey: string): Record<string, unknown> | undefined {
    const payload = asRecord(parseJson(data));
    if (!payload) return undefined;
    const message = typeof payload.error === 'string' ? payload.error : asRecord(payload.error)?.message;
    if (typeof message !== 'string' || !message) return payload;
    const detail = rules.redactProviderSecret(message, apiKey).slice(0, maxErrorTextChars);
    throw new AppError('PROVIDER_RETURNED_ERROR', undefined, detail);
  }

  async function streamOpenAiChat(request: ProviderChatRequest, extra: object, onDelta: (text: string) => void) {
    const headers = { Authorization: `Bearer ${request.apiKey}` };
    const body = await post(request, '/chat/completions', headers, {
      model: request.model,
      messages: request.messages.map(({ role, content }) => ({ role, content })),
      temperature: request.temperature ?? defaultTemperature,
      max_tokens: request.maxTokens ?? defaultMaxTokens,
      stream: true,
      ...extra,
    });
    await readServerSentEvents(body, (data) => {
      const choices = readPayload(data, request.apiKey)?.choices;
      const text = asRecord(asRecord(Array.isArray(choices) ? choices[0] : undefined)?.delta)?.content;
      if (typeof text === 'string' && text) onDelta(text);
    });
  }

  async function streamAnthropicChat(request: ProviderChatRequest, onDelta: (text: string) => void) {
    const headers = { 'x-api-key': request.apiKey, 'anthropic-version': '2023-06-01' };
    const system = request.messages.filter(({ role }) => role === 'system').map(({ content }) => content);
    const body = await post(request, '/v1/messages', headers, {
      model: request.model,
      max_tokens: request.maxTokens ?? defaultMaxTokens,
      system: system.join('\n\n') || undefined,
      messages: request.messages
        .filter(({ role }) => role !== 'system')
        .map(({ role, content }) => ({ role, content })),
      temperature: request.temperature ?? defaultTemperature,
      stream: true,
    });
    await readServerSentEvents(body, (data) => {
      const payload = readPayload(data, request.apiKey);
      if (payload?.type === 'error') throw new AppError('PROVIDER_RETURNED_ERROR');
      const delta = payload?.type === 'content_block_delta' ? asRecord(payload.delta) : undefined;
      if (delta?.type === 'text_delta' && typeof delta.text === 'string' && delta.text) onDelta(delta.text);
    });
  }

  return async function streamChat(request, onDelta) {
    rules.assertSafeBaseUrl(request.baseURL);
    const extra = rules.requireThinkingControlFields(request);
    if (request.format === 'anthropic') await streamAnthropicChat(request, onDelta);
    else await streamOpenAiChat(request, extra, onDelta);
  };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function asRecord(value: unknown): Record<string, unknown> | undefined {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined;
}

/** The client's own message says only that it failed; the reason lies behind it. */
function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.cause instanceof Error && error.cause.message
    ? `${error.message}: ${error.cause.message}`
    : error.message;
}
