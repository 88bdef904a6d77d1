/*
 * Finds out with one chat request whether address, key and model work together. The inner function
 * refuses a bad address or an unsupported model before it uses the network, then throws on an
 * error status or an answer of the wrong shape. The outer one sets the time limit and turns what
 * is thrown into a result.
 */
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { ProviderTestResult } from '../../shared/config.ts';
import { AppError, toErrorPayload } from '../../shared/errors.ts';
import { asRecord, parseJson } from '../../shared/json.ts';
import {
  assertSafeBaseUrl,
  type ProviderAccess,
  postToProvider,
  readAnswer,
  readHttpError,
} from '../base/providerRequest.ts';
import { requireThinkingControlFields } from './thinkingControl.ts';

const timeLimitMs = 20_000;

export interface ProviderTestInput extends ProviderAccess {
  providerId: string;
  model: string;
}

/** Sends one tiny real request. Never throws, and keeps nothing of the answer. */
export async function testProviderConnection(
  input: ProviderTestInput,
  { clock = systemClock, fetch = globalThis.fetch }: { clock?: Clock; fetch?: typeof globalThis.fetch } = {},
): Promise<ProviderTestResult> {
  const limit = new AbortController();
  // One timer covers both the request and the reading of its body, since aborting the signal of a
  // fetch also ends the body.
  const stop = clock.after(timeLimitMs, () => limit.abort());
  try {
    await ping(input, limit.signal, fetch);
    return { ok: true };
  } catch (error) {
    // Must be asked first: the abort arrives as some other error and would be told as a failed
    // connection.
    if (limit.signal.aborted) return { ok: false, error: { code: 'CONNECT_TIMEOUT' } };
    if (error instanceof AppError) return { ok: false, error: error.payload };
    // The code stands after the spread so that it replaces the payload's own, while the detail
    // stays.
    return { ok: false, error: { ...toErrorPayload(error), code: 'CONNECT_FAILED' } };
  } finally {
    stop();
  }
}

async function ping(input: ProviderTestInput, signal: AbortSignal, fetch: typeof globalThis.fetch): Promise<void> {
  assertSafeBaseUrl(input.baseURL);
  const thinkingControl = requireThinkingControlFields(input);
  const question = { model: input.model, max_tokens: 8, messages: [{ role: 'user', content: 'ping' }] };
  const isAnthropic = input.format === 'anthropic';
  const body = isAnthropic ? question : { ...question, stream: false, ...thinkingControl };
  const response = await postToProvider(input, body, signal, fetch);
  if (!response.ok) throw await readHttpError(response, input.apiKey);
  const answer = parseJson(await readAnswer(response));
  // No valid JSON parses to undefined, so this means unreadable text. A body of null goes on to
  // the next check.
  if (answer === undefined) throw new AppError('INVALID_API_RESPONSE');
  if (!Array.isArray(asRecord(answer)?.[isAnthropic ? 'content' : 'choices'])) {
    throw new AppError('INVALID_API_STRUCTURE');
  }
}
