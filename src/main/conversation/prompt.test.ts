/*
 * Pins down which messages reach the model, how the system text is put together and how a
 * conversation gets its title. Most cases build short lists of heard messages with the two helpers
 * and compare only the resulting texts, so order and omissions show at once.
 */
import { expect, test } from 'vitest';
import { buildContextWindow, deriveConversationTitle, type HeardMessage } from './contextWindow.ts';
import { buildProviderMessages } from './prompt.ts';
import { companionLine } from './sampleTurns.fixture.ts';

const user = (content: string, more: Partial<HeardMessage> = {}): HeardMessage => ({
  ...{ role: 'user', origin: 'user', status: 'complete', content, sourceContext: null },
  ...more,
});
const pet = (content: string, more: Partial<HeardMessage> = {}) =>
  user(content, { role: 'assistant', origin: 'model', ...more });
/**
 * The provider and model about to be asked. They matter for refusals, which count only against the
 * same pair.
 */
const asked = { id: 'p', model: 'm' };
const texts = (messages: HeardMessage[]) => buildContextWindow(messages, asked).map(({ content }) => content);

test('the model hears the newest messages that fit, and the user speaks first', () => {
  const talk = Array.from({ length: 30 }, (_, number) => [user(`q${number}`), pet(`a${number}`)]).flat();
  // Of 61 messages the oldest 21 fall away. Index 21 is the reply a10, which may not open the
  // window, so it goes too and q11 comes first.
  expect(texts([...talk, user('now')])).toEqual([...talk.slice(21 + 1).map(({ content }) => content), 'now']);
  // The long question, "ok" and "now" make 80,004 characters, too many. The short messages before
  // it are not taken in its place, and the reply "ok" may not stand first.
  expect(texts([user('small'), pet('a'), user('x'.repeat(79_999)), pet('ok'), user('now')])).toEqual(['now']);
  // Exactly 80,000 characters, which still fit.
  expect(texts([user('x'.repeat(79_995)), pet('ok'), user('now')])).toHaveLength(3);
});

test('a reply that broke off is passed over, its question is not', () => {
  const broken = (['failed', 'cancelled', 'interrupted', 'pending', 'streaming'] as const).flatMap((status) => [
    user(status),
    pet('Hel', { status }),
  ]);
  const unreadable = user('', { content: null });
  expect(texts([...broken, unreadable, user('now')])).toEqual([
    ...['failed', 'cancelled', 'interrupted', 'pending', 'streaming', 'now'],
  ]);
  // A request refused as bad by the same provider and model takes its question with it.
  const refusal = pet('', { status: 'failed', errorCode: 'HTTP_BAD_REQUEST', providerId: 'p', model: 'm' });
  expect(texts([user('refused'), refusal, user('next'), pet('ok'), user('now')])).toEqual(['next', 'ok', 'now']);
  // Another model refused here, so the question is kept for the one asked now.
  expect(texts([user('told'), { ...refusal, model: 'other' }, user('now')])).toEqual(['told', 'now']);
});

test('the system text says who the pet is and only what the question needs', () => {
  const character = { persona: 'You are a pet.', name: '团子', language: 'en' } as const;
  // Splitting at blank lines turns the system text into its blocks, so their number and order are
  // checked as well.
  const system = (question: string, answered?: { text: string }, source?: 'wechat') =>
    buildProviderMessages(character, buildContextWindow([user(question)], asked), answered, source)[0]?.content.split(
      '\n\n',
    );
  const binding = '【名字】你叫「团子」。这是你唯一的名字；即使上文出现其他名字，也一律以此为准，只用「团子」自称。';
  expect(system('今天好累')).toEqual(['You are a pet.', binding]);
  // All optional blocks at once, in their fixed order. The channel block follows the language of
  // the character, while the proactive block is Chinese even for English.
  expect(system('我的聊天记录保存在哪里', { text: '喝杯茶吧' }, 'wechat')).toEqual([
    'You are a pet.',
    binding,
    expect.stringMatching(/^\[Vantrel Pal Official Help · v5\]\nTopic: Conversation Center & Local Chat History\n/),
    expect.stringMatching(/^【刚刚的主动互动】\n你刚刚主动对用户说：“喝杯茶吧”\n/),
    expect.stringMatching(/^\[Current channel: WeChat private chat\]\n/),
  ]);
});

test('an answer to what the pet said carries that line', () => {
  const [answer] = texts([user('好呀', { sourceContext: companionLine })]);
  expect(answer).toBe('【关联的主动互动】\n你此前主动说：“喝杯茶吧”\n【用户回复】\n好呀');
});

test('a conversation is named after the beginning of its first message', () => {
  expect(deriveConversationTitle('  Hello\n\t there ')).toBe('Hello there');
  // The family emoji is one visible character made of 8 UTF-16 units. Counting visible characters
  // keeps 36 of them whole.
  expect(deriveConversationTitle('👩‍👩‍👧'.repeat(40))).toBe('👩‍👩‍👧'.repeat(36));
});
