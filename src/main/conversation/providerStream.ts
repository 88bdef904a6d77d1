/*
 * Sends a chat request to a provider in one of two formats and passes on the reply text piece by
 * piece as it streams in. Both formats share the sending, the handling of failed responses and the
 * first reading of each event; they differ in the request body and in where the text sits. Errors
 * reject the returned promise, whether they come from the address check, the response, an event or
 * the listener. The only state kept between requests is the set of models that refuse a
 * temperature.
 */
import { AppError } from '../../shared/errors.ts';
import { asRecord, parseJson } from '../../shared/json.ts';
import {
  type ActiveProvider,
  assertSafeBaseUrl,
  postToProvider,
  readHttpError,
  redactProviderSecret,
} from '../base/providerRequest.ts';
import { readServerSentEvents } from './serverSentEvents.ts';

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

/** Calls `onDelta` with each piece of the reply. An error that it throws ends the stream and is thrown on. */
export type StreamChat = (request: ProviderChatRequest, onDelta: (text: string) => void) => Promise<void>;

/** Returns request fields that switch the model's visible reasoning off. Throws for models where that is impossible. */
export type RequireThinkingControlFields = (request: {
  providerId: string;
  baseURL: string;
  model: string;
  internalE2EFixture?: boolean;
}) => Record<string, unknown>;

const defaultTemperature = 0.7;
const defaultMaxTokens = 1024;

/**
 * Each call makes a client with its own memory of refusals, which lasts as long as the returned
 * function. Passing another fetch replaces the network access.
 */
export function createStreamChat(
  requireThinkingControlFields: RequireThinkingControlFields,
  fetch = globalThis.fetch,
): StreamChat {
  /** Models that refuse a request with a temperature. */
  const stubborn = new Set<string>();

  async function post(
    request: ProviderChatRequest,
    body: { temperature: number; stream: true; [field: string]: unknown },
  ): Promise<ReadableStream<Uint8Array>> {
    // The address is part of the key, because the same model name elsewhere may accept a
    // temperature.
    const model = `${request.baseURL} ${request.model}`;
    const isStubborn = stubborn.has(model);
    // A field that is undefined is left out when the body becomes JSON, so the provider does not
    // see it at all.
    const sent = isStubborn ? { ...body, temperature: undefined } : body;
    const response = await postToProvider(request, sent, request.signal, fetch);
    // A successful status without a body, such as 204, goes on to the error path, as there is
    // nothing to stream.
    if (response.ok && response.body) return response.body;
    const error = await readHttpError(response, request.apiKey);
    const { code, detail = '' } = error.payload;
    // Only a bad request whose message mentions the temperature is worth another try. If the field
    // was already left out, the error is final, which keeps the retry from going round in circles.
    if (isStubborn || code !== 'HTTP_BAD_REQUEST' || !/temperature/i.test(detail)) throw error;
    stubborn.add(model);
    // Now finds the model in the set, so it goes at most one level deep. No text has been passed
    // on yet, so nothing is heard twice.
    return post(request, body);
  }

  async function streamOpenAiChat(request: ProviderChatRequest, extra: object, onDelta: (text: string) => void) {
    // Messages are reduced to role and content, so other properties of the objects do not reach
    // the provider. The extra fields come last and win over a field of the same name.
    const body = await post(request, {
      model: request.model,
      messages: request.messages.map(({ role, content }) => ({ role, content })),
      temperature: request.temperature ?? defaultTemperature,
      max_tokens: request.maxTokens ?? defaultMaxTokens,
      stream: true,
      ...extra,
    });
    await readServerSentEvents(body, (data) => {
      const choices = readPayload(data, request.apiKey)?.choices;
      // Each step tolerates a missing or misshapen part, so an event without a first choice or a
      // delta is skipped.
      const text = asRecord(asRecord(Array.isArray(choices) ? choices[0] : undefined)?.delta)?.content;
      if (typeof text === 'string' && text) onDelta(text);
    });
  }

  async function streamAnthropicChat(request: ProviderChatRequest, onDelta: (text: string) => void) {
    // This format takes system text in a field of its own. System messages are gathered from the
    // whole list, joined by blank lines and left out of the messages below.
    const system = request.messages.filter(({ role }) => role === 'system').map(({ content }) => content);
    const body = await post(request, {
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
      // Reached when the error event has no message to show; one with a message has already thrown
      // while the payload was read.
      if (payload?.type === 'error') throw new AppError('PROVIDER_RETURNED_ERROR');
      const delta = payload?.type === 'content_block_delta' ? asRecord(payload.delta) : undefined;
      // Other kinds of delta are ignored, and so are empty texts, so the listener hears only
      // actual reply text.
      if (delta?.type === 'text_delta' && typeof delta.text === 'string' && delta.text) onDelta(delta.text);
    });
  }

  return async function streamChat(request, onDelta) {
    // Must come before everything else, since the request carries the API key to this address.
    assertSafeBaseUrl(request.baseURL);
    // Called for both formats, though only one uses the fields: it throws for a model whose
    // reasoning cannot be switched off, and that has to stop either request before it is sent.
    const extra = requireThinkingControlFields(request);
    if (request.format === 'anthropic') await streamAnthropicChat(request, onDelta);
    else await streamOpenAiChat(request, extra, onDelta);
  };
}

/** Undefined for text that is not a JSON object, which some providers send in between. */
function readPayload(data: string, apiKey: string): Record<string, unknown> | undefined {
  const payload = asRecord(parseJson(data));
  const detail = payload && providerStreamError(payload, apiKey);
  // Thrown inside the event callback, so an error reported in the middle of a stream ends it even
  // though the HTTP status was fine.
  if (detail) throw new AppError('PROVIDER_RETURNED_ERROR', undefined, detail);
  return payload;
}

/** The provider's error message, without the API key. */
function providerStreamError({ error }: Record<string, unknown>, apiKey: string): string | undefined {
  // Accepts the error as plain text or as an object with a message. Other shapes yield undefined
  // and do not throw here.
  const message = typeof error === 'string' ? error : asRecord(error)?.message;
  return typeof message === 'string' ? redactProviderSecret(message, apiKey) : undefined;
}
