/*
 * Runs the transport against a local fake of the service and checks what is sent, which code each
 * bad answer gets, and that numbers and odd messages do no harm. Every test starts with a fresh
 * fake, clock and transport. The injected `fetch` notes the origin the transport asked for, then
 * sends path and query to the fake, so a test sees both the intended host and the request as it
 * arrived. The transport's time limits run on the manual clock and pass only when a test advances
 * it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type FakeIlink, startFakeIlink } from '../../../test/fakes/ilink.ts';
import { ManualClock } from '../../shared/clock.ts';
import { mapWechatError } from './errors.ts';
import { parseWechatJson } from './ilinkAnswers.ts';
import { WechatIlinkTransport } from './ilinkTransport.ts';

let ilink: FakeIlink;
let clock: ManualClock;
let transport: WechatIlinkTransport;
const asked: string[] = [];
beforeEach(async () => {
  ilink = await startFakeIlink();
  clock = new ManualClock();
  asked.length = 0;
  transport = new WechatIlinkTransport({
    clock,
    fetch(address, options) {
      const { origin, pathname, search } = new URL(String(address));
      asked.push(origin);
      // Handing on `options` keeps the transport's abort signal and `redirect: 'manual'` in force,
      // on which the tests of cancellation and redirects depend.
      return fetch(ilink.url + pathname + search, options);
    },
  });
});
afterEach(() => ilink.close());

const access = { baseUrl: 'https://szilink.weixin.qq.com/', token: 'secret-token' };
const update = (signal?: AbortSignal) => transport.getUpdates({ ...access, syncCursor: 'c1', signal });

test('the service hears what it needs, and only the calls of the bot carry its token', async () => {
  await transport.startPairing();
  // The fake's longer status has to come out as `need_verifycode`, the name that
  // `WechatPairing.poll` handles.
  ilink.pairing.push({ status: 'confirmed_but_need_verifycode' });
  const baseUrl = 'https://weixin.qq.com?a=b#c';
  // Unencoded, `a&b` would split into two parameters, and as a number `007` would lose its zeros.
  expect(await transport.pollPairing({ baseUrl, qrCode: 'a&b', verifyCode: '007' })).toMatchObject({
    status: 'need_verifycode',
  });
  await transport.sendText({ ...access, toUserId: 'u', text: 'Hi', contextToken: 'c' });
  expect(asked).toEqual(['https://ilinkai.weixin.qq.com', 'https://weixin.qq.com', 'https://szilink.weixin.qq.com']);
  const [start, poll, send] = ilink.requests;
  expect(start).toMatchObject({ query: { bot_type: '3' }, body: { local_token_list: [] } });
  expect(poll).toMatchObject({ query: { qrcode: 'a&b', verify_code: '007' } });
  expect(send).toMatchObject({
    headers: { 'ilink-app-id': 'bot', authorizationtype: 'ilink_bot_token', authorization: 'Bearer secret-token' },
    body: {
      msg: { to_user_id: 'u', item_list: [{ type: 1, text_item: { text: 'Hi' } }], context_token: 'c' },
      base_info: { channel_version: '2.4.6', bot_agent: 'VantrelPal/0.1.8' },
    },
  });
  // The number is random for each request, so only its form can be checked: decimal digits in
  // base64.
  expect(atob(String(send?.headers['x-wechat-uin']))).toMatch(/^\d+$/);
  expect([start, poll].map((request) => request?.headers.authorization)).toEqual([undefined, undefined]);
});

/**
 * Valid JSON with a valid `msgs`, so only its size can be the reason for refusal: the 2,097,152
 * letters fill the limit and the 21 bytes around them exceed it.
 */
const endless = JSON.stringify({ msgs: [], more: 'x'.repeat(2_097_152) });
test.each<[what: string, answer: ReturnType<FakeIlink['misbehave']>, code: string, diagnosticCode?: string]>([
  [
    'a page',
    { body: '<html>Sign in to this network</html>' },
    'PROTOCOL_RESPONSE_INVALID',
    'updates:root:invalid_type',
  ],
  [
    'no end',
    { headers: { 'Transfer-Encoding': 'chunked' }, body: endless },
    'PROTOCOL_RESPONSE_INVALID',
    'updates:root:invalid_type',
  ],
  [
    'an announced flood',
    { headers: { 'Content-Length': '3000000' }, body: '{' },
    'PROTOCOL_RESPONSE_INVALID',
    'updates:root:invalid_type',
  ],
  [
    'wrong types',
    { body: '{"ret":"0","msgs":{}}' },
    'PROTOCOL_RESPONSE_INVALID',
    'updates:ret:invalid_type|msgs:invalid_type',
  ],
  ['another host', { status: 302, headers: { Location: 'http://127.0.0.1:1/steal' } }, 'HTTP_ERROR'],
  ['no entry', { status: 401 }, 'PROVIDER_UNAUTHORIZED'],
  ['a gateway without a server', { status: 502 }, 'NETWORK_ERROR'],
  ['a wish for peace', { status: 429 }, 'NETWORK_ERROR'],
  ['an old session', { body: '{"errcode":-14}' }, 'PROVIDER_UNAUTHORIZED'],
  ['a refusal', { body: '{"ret":5}' }, 'PROTOCOL_RET_ERROR'],
  ['silence', 'gone', 'NETWORK_ERROR'],
])('%s in place of an answer has a code', async (_, answer, code, diagnosticCode) => {
  ilink.misbehave = () => answer;
  const error = await update().catch((error: unknown) => error);
  // `HTTP_ERROR` for the 302 shows that the redirect itself was taken as the answer; following it
  // would have failed inside `fetch` and given `NETWORK_ERROR`.
  expect(mapWechatError(error)).toBe(code);
  expect(error).toMatchObject({ diagnosticCode });
  // The transport makes one attempt, whatever the failure; trying again is left to its caller.
  expect(ilink.requests).toHaveLength(1);
});

test('a quiet wait is no error, one that is cancelled is', async () => {
  const quiet = update();
  await expect.poll(() => ilink.requests).toHaveLength(1);
  // Exactly the limit of a long poll. The timer aborts the `fetch` just as a cancellation does,
  // and `orQuiet` tells them apart by the caller's signal. The old cursor comes back, so the next
  // call asks from the same place.
  clock.advance(35_000);
  expect(await quiet).toEqual({ messages: [], syncCursor: 'c1' });

  const cancellation = new AbortController();
  const cancelled = update(cancellation.signal);
  await expect.poll(() => ilink.requests).toHaveLength(2);
  cancellation.abort();
  await expect(cancelled).rejects.toMatchObject({ code: 'aborted' });
  // This signal is aborted before the call begins, which takes the other branch of `onAbort`.
  await expect(update(cancellation.signal)).rejects.toMatchObject({ code: 'aborted' });
});

// In turn: no encryption, the right domain as the start of another, the right domain as the mere
// ending of a name, and no scheme.
test.each(['http://weixin.qq.com', 'https://weixin.qq.com.evil.org', 'https://notweixin.qq.com', 'weixin.qq.com'])(
  'nothing is sent to %s',
  async (baseUrl) => {
    await expect(transport.getUpdates({ ...access, baseUrl, syncCursor: '' })).rejects.toMatchObject({
      code: 'invalid-base-url',
    });
    expect(asked).toEqual([]);
  },
);

test('numbers arrive as they were sent', () => {
  // A number that a double cannot hold stays text: 9007199254740993 is 2 ** 53 + 1 and would
  // become ...992, and 1e999 would become Infinity. `1.50` and `2e3` are only spelled differently,
  // so they become numbers.
  const exact = '[7412345678901234500, 9007199254740993, 0.12345678901234567890, 1e999, 12, -3, 0.1, 1.50, 2e3]';
  expect(parseWechatJson(exact)).toEqual([
    ...['7412345678901234500', '9007199254740993', '0.12345678901234567890', '1e999'],
    ...[12, -3, 0.1, 1.5, 2000],
  ]);
});

test('an odd message holds up no other', async () => {
  const odd = [`{"message_id":${'4'.repeat(41)}}`, '{"create_time_ms":0.12345678901234567890}', '{"item_list":3}', '7'];
  const body = `{"msgs":[${[...odd, '{"message_id":1}']}],"get_updates_buf":"c2"}`;
  ilink.misbehave = () => ({ body });
  // Each odd message turns into an empty object instead of failing the page, so the cursor still
  // moves on to `c2`. `acceptWechatMessage` refuses such an object for its missing type.
  expect(await update()).toEqual({ messages: [{}, {}, {}, {}, { message_id: 1 }], syncCursor: 'c2' });
});
