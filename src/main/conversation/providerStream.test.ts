/*
 * Runs the streaming client against a local fake provider over real HTTP and looks at both sides:
 * the requests that arrived and the pieces and errors that came out. Each test sets the provider's
 * reply and then asks through a helper that turns failures into plain values. One client and one
 * server serve nearly all cases, so what the client remembers about a model carries over from test
 * to test.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type FakeProvider, type FakeReply, startFakeProvider } from '../../../test/fakes/provider.ts';
import { AppError } from '../../shared/errors.ts';
import { createStreamChat, type ProviderChatRequest } from './providerStream.ts';

const apiKey = 'geheim-42';
/**
 * The fixed field stands in for real reasoning controls. It is expected in the OpenAI body and
 * absent from the Anthropic one.
 */
const streamChat = createStreamChat(() => ({ enable_thinking: false }));

let provider: FakeProvider;
beforeAll(async () => {
  provider = await startFakeProvider();
});
afterAll(() => provider.close());
// Restores the plain reply, since tests overwrite it on the shared server.
beforeEach(() => {
  provider.reply = { text: ['绒绒', '团🌱'] };
});

async function ask(
  format: 'openai' | 'anthropic',
  changes: Partial<ProviderChatRequest> = {},
  listener: (piece: string) => void = () => {},
) {
  const pieces: string[] = [];
  const request: ProviderChatRequest = {
    providerId: 'p',
    format,
    baseURL: provider.url,
    model: 'm',
    apiKey,
    messages: [
      { role: 'system', content: 'You are a pet.' },
      { role: 'system', content: 'You are small.' },
      { role: 'user', content: 'Hi' },
    ],
    signal: new AbortController().signal,
    ...changes,
  };
  // Records the piece before the listener runs, so a piece still counts if the listener throws or
  // aborts.
  const hear = (piece: string) => {
    pieces.push(piece);
    listener(piece);
  };
  // Turns the outcome into a value: undefined for success, the payload of an application error, or
  // the text of any other error. Pieces and error can then be compared together.
  const error = await streamChat(request, hear).then(
    () => undefined,
    (reason: unknown) => (reason instanceof AppError ? reason.payload : String(reason)),
  );
  return { pieces, error };
}

test('each format asks in its own way and streams the same text', async () => {
  const answers = [await ask('openai'), await ask('anthropic')];
  expect(answers).toEqual(Array(2).fill({ pieces: ['绒绒', '团🌱'], error: undefined }));
  const [openai, anthropic] = provider.requests.slice(-2);
  expect(openai).toMatchObject({ path: '/chat/completions', headers: { authorization: `Bearer ${apiKey}` } });
  // Compared as text, so the order of the fields counts and an unexpected field fails the test.
  expect(JSON.stringify(openai?.body)).toBe(
    '{"model":"m","messages":[{"role":"system","content":"You are a pet."},{"role":"system","content":"You are small."},' +
      '{"role":"user","content":"Hi"}],"temperature":0.7,"max_tokens":1024,"stream":true,"enable_thinking":false}',
  );
  expect(anthropic).toMatchObject({
    path: '/v1/messages',
    headers: { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' },
  });
  expect(JSON.stringify(anthropic?.body)).toBe(
    '{"model":"m","max_tokens":1024,"system":"You are a pet.\\n\\nYou are small.",' +
      '"messages":[{"role":"user","content":"Hi"}],"temperature":0.7,"stream":true}',
  );
  // Without system messages the field must be missing altogether, not sent empty.
  await ask('anthropic', { messages: [{ role: 'user', content: 'Hi' }] });
  expect(provider.requests.at(-1)?.body).not.toHaveProperty('system');
});

/**
 * Spreading an undefined detail adds nothing, so a call without an argument expects the code
 * alone.
 */
const error = (detail?: string) => ({ code: 'PROVIDER_RETURNED_ERROR', ...(detail && { detail }) });
// Columns are the name, the format, the server's reply, the pieces expected and the error
// expected. Pieces that arrived before a failure stay delivered, as with the dying server. Null,
// empty choices, empty text and text that is not JSON are passed over silently. Sending single
// bytes splits the characters, which must still come out whole.
test.each<[string, 'openai' | 'anthropic', FakeReply, string[], unknown]>([
  ['a failed status', 'openai', { status: 429, body: '' }, [], { code: 'HTTP_RATE_LIMITED' }],
  [
    'a redirect',
    'anthropic',
    { status: 307, headers: { Location: '/elsewhere' }, body: '' },
    [],
    { code: 'HTTP_ERROR', params: { status: 307 } },
  ],
  ['no body', 'openai', { status: 204 }, [], { code: 'HTTP_ERROR', params: { status: 204 } }],
  [
    'an error inside the stream',
    'openai',
    { body: `data: {"error":{"message":"bad ${apiKey}"}}\n\n` },
    [],
    error('bad ***'),
  ],
  ['an error as text', 'anthropic', { body: `data: {"error":"${'x'.repeat(700)}"}\n\n` }, [], error('x'.repeat(600))],
  ['an error without words', 'anthropic', { body: 'data: {"type":"error"}\n\n' }, [], error()],
  ['a server that dies', 'openai', { text: ['a', 'b'], pauseMs: 5, end: 'die' }, ['a', 'b'], 'TypeError: terminated'],
  [
    'what is no reply',
    'openai',
    { body: 'data: null\n\ndata: {"choices":[]}\n\ndata: {"choices":[{"delta":{"content":""}}]}\n\ndata: pong\n\n' },
    [],
    undefined,
  ],
  ['bytes one by one', 'anthropic', { text: ['绒', '🌱'], bytesAtOnce: 1 }, ['绒', '🌱'], undefined],
])('%s', async (_name, format, reply, pieces, outcome) => {
  provider.reply = reply;
  const before = provider.requests.length;
  expect(await ask(format)).toEqual({ pieces, error: outcome });
  // Exactly one request per case: none of these failures is retried, and the redirect is not
  // followed.
  expect(provider.requests.length).toBe(before + 1);
});

// Uses a model name of its own, because the client remembers the refusal and would otherwise leave
// the temperature out for other tests.
test('a model that refuses to be given a temperature is asked without one, from then on at once', async () => {
  const refusal = JSON.stringify({ error: { message: '`temperature` is deprecated for this model.' } });
  provider.reply = ({ body }) => ('temperature' in body ? { status: 400, body: refusal } : { text: ['Hi'] });
  const before = provider.requests.length;
  for (const _ of [1, 2])
    expect(await ask('anthropic', { model: 'new' })).toEqual({ pieces: ['Hi'], error: undefined });
  // The first question takes two requests, one refused and one without a temperature. The second
  // takes one, which makes three.
  expect(provider.requests.length).toBe(before + 3);
});

test('a key never goes to a wrong address', async () => {
  // Starting and closing a server yields a well-formed address where nothing listens any more.
  const gone = await startFakeProvider();
  await gone.close();
  expect((await ask('openai', { baseURL: gone.url })).error).toContain('ECONNREFUSED');
  // Not a URL at all, so it is refused with a code of its own instead of a connection error.
  expect((await ask('openai', { baseURL: 'nowhere' })).error).toEqual({ code: 'INVALID_BASE_URL' });
});

test('an aborted stream ends at once, and so does one whose listener fails', async () => {
  // The server sends one piece and then keeps the connection open, so only the abort can end the
  // stream.
  provider.reply = { text: ['a'], end: 'stall' };
  const controller = new AbortController();
  // The timer lets the listener return first, so the abort strikes while the client is waiting for
  // more.
  const aborted = ask('openai', { signal: controller.signal }, () => setTimeout(() => controller.abort()));
  expect(await aborted).toEqual({ pieces: ['a'], error: expect.stringContaining('AbortError') });
  const full = new AppError('REPLY_TOO_LONG');
  const request = {
    providerId: 'p',
    format: 'openai',
    baseURL: provider.url,
    model: 'm',
    apiKey,
    messages: [],
  } as const;
  const fail = () => {
    throw full;
  };
  // Compares identity: the listener's own error object must come out, not a wrapped copy.
  await expect(streamChat({ ...request, signal: new AbortController().signal }, fail)).rejects.toBe(full);
});
