import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import type { WechatCycleSummary } from '../../shared/wechat.ts';
import type { WechatInboundMessage } from './ilinkAnswers.ts';
import { acceptWechatMessage, fitWechatReply } from './inboundText.ts';
import type { WechatReply } from './wechatConversationResponder.ts';
import { WechatReplyService } from './wechatReplyService.ts';
import type { WechatConnectionState } from './wechatStateStore.ts';

const moment = '2026-05-03T08:00:00.000Z';
const message = (id: number, fields: WechatInboundMessage = {}): WechatInboundMessage => ({
  ...{ message_id: id, message_type: 1, from_user_id: 'me', to_user_id: 'bot' },
  ...{ create_time_ms: Date.parse(moment), item_list: [{ type: 1, text_item: { text: ` ${id} ` } }] },
  ...{ context_token: `context-${id}`, ...fields },
});

let state: WechatConnectionState;
let clock: ManualClock;
let waiting: WechatInboundMessage[];
let answer: (text: string) => Promise<WechatReply> | WechatReply;
let sent: string[];
let asked: number;
let service: WechatReplyService;
beforeEach(() => {
  state = {
    schemaVersion: 1,
    ...{ accountId: 'bot', userId: 'me', token: 't', baseUrl: 'https://weixin.qq.com', syncCursor: 'before' },
    ...{ recentMessageIds: [], pairedAt: moment, consentVersion: 2, consentedAt: moment },
  };
  clock = new ManualClock();
  waiting = [];
  answer = (text) => ({ kind: 'model', text: `${text}!`, conversationId: 'c' });
  sent = [];
  asked = 0;
  service = new WechatReplyService({
    clock,
    stateStore: {
      load: async () => ({ status: 'ready', state, recoveredFromBackup: false, rewrapped: false }),
      async save(next) {
        state = next;
      },
    },
    transport: {
      async getUpdates() {
        asked++;
        return { messages: waiting, syncCursor: 'after' };
      },
      async sendText({ text }) {
        if (text === 'lost!') throw new Error('No network');
        sent.push(text);
        return { clientId: 'x' };
      },
    },
    responder: { reply: async ({ text }) => answer(text) },
  });
});

const lastWords = (text: string) => [{ type: 1, text_item: { text } }];

test.each<[what: string, fields: WechatInboundMessage, isTaken: boolean]>([
  ['words', {}, true],
  ['words to nobody in particular', { to_user_id: '' }, true],
  ['words to another bot', { to_user_id: 'other' }, false],
  ['words of the bot itself', { message_type: 2 }, false],
  ['words that cannot be answered', { context_token: '' }, false],
  ['words without a time', { create_time_ms: undefined }, false],
  ['blanks', { item_list: lastWords('  ') }, false],
  ['two texts', { item_list: [...lastWords('a'), ...lastWords('b')] }, false],
  ['nothing', { item_list: undefined }, false],
  ['words without any id', { message_id: undefined, client_id: '' }, false],
])('%s: taken %j %s', (_, fields, isTaken) => {
  expect(acceptWechatMessage(message(1, fields), state) !== undefined).toBe(isTaken);
});

test('a reply is cut between two characters, and never empty', () => {
  expect([...fitWechatReply('🐾'.repeat(4001))]).toEqual([...Array.from({ length: 3999 }, () => '🐾'), '…']);
  expect(fitWechatReply(' 🐾 ')).toBe('🐾');
  expect(fitWechatReply(' ')).toBe('这次没能完成回复，请稍后再试。');
});

test('each message is answered once, also one whose answer was lost on the way', async () => {
  waiting = [message(1), message(2, { item_list: lastWords('lost') }), message(1)];
  const { signal } = new AbortController();
  expect(await service.runFixedReplyOnce(signal)).toEqual({
    ...{ received: 3, replied: 1, modelReplies: 1, guidanceReplies: 0 },
    ...{ duplicates: 1, skipped: 0, deliveryUncertain: 1 },
  });
  expect(state).toMatchObject({ syncCursor: 'after', conversationId: 'c' });
  expect(await service.runFixedReplyOnce(signal)).toMatchObject({ duplicates: 3 });
  expect(sent).toEqual(['1!']);
});

test('whoever has written more than the pet remembers, and comes again with all of it, gets no answer twice', async () => {
  waiting = Array.from({ length: 300 }, (_, index) => message(index + 1));
  const usual = answer;
  for (const last of ['280', '300']) {
    const quitting = new AbortController();
    answer = (text) => {
      if (text !== last) return usual(text);
      quitting.abort();
      return { kind: 'aborted' };
    };
    await service.runFixedReplyOnce(quitting.signal);
    expect(state).toMatchObject({ syncCursor: 'before' });
  }
  answer = usual;
  await service.runFixedReplyOnce(new AbortController().signal);
  const all = waiting.map(({ message_id }) => `${message_id}!`);
  expect(sent).toEqual(all.filter((text) => !['280!', '300!'].includes(text)));
  expect(state).toMatchObject({ syncCursor: 'after' });
});

test('a server that answers at once is asked once a second, unless there is news', async () => {
  const stop = new AbortController();
  const summaries: WechatCycleSummary[] = [];
  const loop = service.runFixedReplyLoop(stop.signal, (summary) => {
    summaries.push(summary);
    waiting = [message(summaries.length)];
    if (summaries.length === 3) waiting = [];
  });
  await expect.poll(() => asked).toBe(1);
  clock.advance(999);
  await new Promise(setImmediate);
  expect(asked).toBe(1);
  clock.advance(1);
  await expect.poll(() => asked).toBe(4);
  await new Promise(setImmediate);
  expect(asked).toBe(4);
  stop.abort();
  await loop;
});
