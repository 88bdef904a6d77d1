/*
 * Runs the connection test against a fake server on this machine, and against hand-made fetch
 * functions where a failure is hard to serve. Most tests set a reply, ask once and compare the
 * whole result. The server is shared and its list of requests grows, so the first test, which
 * expects exactly two requests, has to stay first.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type FakeProvider, type FakeReply, startFakeProvider } from '../../../test/fakes/provider.ts';
import { ManualClock } from '../../shared/clock.ts';
import { type ProviderTestInput, testProviderConnection } from './connectionCheck.ts';

const apiKey = 'geheim-42';
/**
 * Named for its format, not its provider. The two slashes at the end of the base URL must not show
 * up in the requested path, which the first test checks.
 */
const openai: ProviderTestInput = {
  providerId: 'gemini',
  format: 'openai',
  baseURL: 'https://generativelanguage.googleapis.com/v1beta//',
  model: 'gemini-2.5-flash',
  apiKey,
};
const claude: ProviderTestInput = {
  providerId: 'claude',
  format: 'anthropic',
  baseURL: 'https://api.anthropic.com',
  model: 'claude-sonnet-5',
  apiKey,
};

let provider: FakeProvider;
beforeAll(async () => {
  provider = await startFakeProvider();
});
afterAll(() => provider.close());

/** Sends requests for the providers' hosts to the fake one. */
const fetchLocally: typeof fetch = (address, init) => {
  // Only the path is kept and the host is swapped here, after the code under test has judged the
  // real base URL.
  const { pathname } = new URL(String(address));
  return fetch(provider.url + pathname, init);
};

function ask(reply: FakeReply, input = openai) {
  provider.reply = reply;
  return testProviderConnection(input, { fetch: fetchLocally });
}

test('one tiny request in the format of the provider', async () => {
  expect(await ask({ body: '{"choices": []}' })).toEqual({ ok: true });
  expect(await ask({ body: '{"content": []}' }, claude)).toEqual({ ok: true });
  const question = { max_tokens: 8, messages: [{ role: 'user', content: 'ping' }] };
  expect(provider.requests).toMatchObject([
    { path: '/v1beta/chat/completions', headers: { authorization: `Bearer ${apiKey}` } },
    { path: '/v1/messages', headers: { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' } },
  ]);
  // Compares whole bodies, so an extra member fails. The Anthropic format gets neither a stream
  // member nor a thinking switch.
  expect(provider.requests.map(({ body }) => body)).toEqual([
    { ...question, model: 'gemini-2.5-flash', stream: false, reasoning_effort: 'none' },
    { ...question, model: 'claude-sonnet-5' },
  ]);
});

// A redirect is reported and not followed, and an empty body gives no detail. In the long answer
// the secrets shrink to a start of 22 characters, so 178 dots fill the 200. Cutting before masking
// would leave only 194, since the unmasked start has 28.
test.each<[string, FakeReply, object]>([
  ['a refused key', { status: 403, body: '' }, { code: 'HTTP_UNAUTHORIZED' }],
  ['an unknown address', { status: 404, body: 'no\n' }, { code: 'HTTP_NOT_FOUND', detail: 'no' }],
  ['a bad request', { status: 400, body: 'no' }, { code: 'HTTP_BAD_REQUEST', detail: 'no' }],
  ['too many requests', { status: 429, body: 'no' }, { code: 'HTTP_RATE_LIMITED', detail: 'no' }],
  [
    'a redirect',
    { status: 308, headers: { Location: 'https://example.org/' }, body: '' },
    { code: 'HTTP_ERROR', params: { status: 308 } },
  ],
  [
    'a long answer that repeats the key',
    { status: 503, body: `${apiKey} bearer\tabc.d sk-x ${'.'.repeat(1000)}` },
    {
      code: 'HTTP_SERVER_ERROR',
      params: { status: 503 },
      detail: `*** bearer\t*** sk-*** ${'.'.repeat(1000)}`.slice(0, 200),
    },
  ],
  ['plain text', { body: 'hello' }, { code: 'INVALID_API_RESPONSE' }],
  ['half an answer', { body: '{"choices": [', end: 'die' }, { code: 'INVALID_API_RESPONSE' }],
  ['null', { body: 'null' }, { code: 'INVALID_API_STRUCTURE' }],
  ['the other format', { body: '{"content": []}' }, { code: 'INVALID_API_STRUCTURE' }],
])('%s is told as what it is', async (_name, reply, error) => {
  expect(await ask(reply)).toEqual({ ok: false, error });
});

test('what cannot be sent is refused before anything leaves the machine', async () => {
  // The third address passes the address check because it is on this machine, but its host belongs
  // to no known provider, so the model is refused. The key with a zero-width space cannot go into
  // a header and counts as a refused key.
  const refusals: [Partial<ProviderTestInput>, object][] = [
    [{ baseURL: 'api.openai.com' }, { code: 'INVALID_BASE_URL' }],
    [{ baseURL: 'http://192.168.1.2' }, { code: 'INSECURE_BASE_URL' }],
    [{ baseURL: 'http://[::1]:99/' }, { code: 'THINKING_MODEL_UNSUPPORTED', params: { model: 'gemini-2.5-flash' } }],
    [{ apiKey: 'geheim\u200b' }, { code: 'HTTP_UNAUTHORIZED' }],
  ];
  // The list already holds the requests of earlier tests, so only its growth is compared. The
  // reply would be a success if anything were sent.
  const before = provider.requests.length;
  for (const [change, error] of refusals) {
    expect(await ask({ body: '{"choices": []}' }, { ...openai, ...change })).toEqual({ ok: false, error });
  }
  expect(provider.requests).toHaveLength(before);
});

test.each<[string, object, string]>([
  ['a reason without the key', new Error(`No road for ${apiKey}`), 'No road for ***'],
  ['the code of several reasons', Object.assign(new AggregateError([]), { code: 'ECONNREFUSED' }), 'ECONNREFUSED'],
  ['the beginning of a long one', new Error('host '.repeat(900)), 'host '.repeat(900)],
])('when the network fails, the user hears %s', async (_name, cause, reason) => {
  const fetch = () => Promise.reject(new TypeError('fetch failed', { cause }));
  // The last case has 14 characters of prefix and 4500 of reason, 4514 in all, of which 600 stay.
  // The AggregateError has an empty message, so its code is told instead.
  const detail = `fetch failed: ${reason}`.slice(0, 600);
  expect(await testProviderConnection(openai, { fetch })).toEqual({
    ok: false,
    error: { code: 'CONNECT_FAILED', detail },
  });
});

test.each([200, 500])('an answer without an end is soon left, with status %i', async (status) => {
  // Counts pieces of 16,384 bytes. Fewer than 10 means that reading stops early, both for a good
  // status and for an error. The end after 1000 pieces lets a reader without a limit fail the test
  // instead of hanging.
  let pieces = 0;
  const body = new ReadableStream({
    pull(stream) {
      pieces += 1;
      if (pieces > 1000) stream.close();
      else stream.enqueue(Buffer.alloc(16_384, '.'));
    },
  });
  const answer = await testProviderConnection(openai, { fetch: async () => new Response(body, { status }) });
  expect(answer.ok).toBe(false);
  expect(pieces).toBeLessThan(10);
});

test('after 20 seconds without a whole answer it is a time-out', async () => {
  const clock = new ManualClock();
  provider.reply = { body: '{"choices": [', end: 'stall' };
  const answer = testProviderConnection(openai, {
    clock,
    fetch: async (address, init) => {
      const response = await fetchLocally(address, init);
      // The clock moves only by hand. Waiting for setImmediate lets the response be handed over
      // first, so the time runs out while the stalled body is being read.
      setImmediate(() => clock.advance(20_000));
      return response;
    },
  });
  expect(await answer).toEqual({ ok: false, error: { code: 'CONNECT_TIMEOUT' } });
});
