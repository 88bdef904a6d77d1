/*
 * Drives the responder with a scripted chat and checks which reply each course of events leads to.
 * `ask` starts one reply at once and returns the handles to steer it: the clock, the stop signal
 * and `end`, which emits the event that ends a request. `questions` and `cancelled` record what
 * the chat was asked to do.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import type { ChatSendResult, ConversationEvent, RequestEndEvent } from '../../shared/conversation.ts';
import { Emitter } from '../../shared/emitter.ts';
import type { AppErrorCode } from '../../shared/errors.ts';
import { WechatConversationResponder } from './wechatConversationResponder.ts';

/** A chat that returns these answers one after the other. */
function ask(answers: (() => ChatSendResult | Promise<ChatSendResult>)[], conversationId?: string) {
  const clock = new ManualClock();
  const events = new Emitter<{ event: [ConversationEvent] }>();
  const stop = new AbortController();
  const questions: (string | undefined)[] = [];
  const cancelled: string[] = [];
  const responder = new WechatConversationResponder({
    clock,
    getLanguage: () => 'en',
    chat: {
      hasActiveProvider: () => true,
      subscribe: (listener) => events.on('event', listener),
      async sendFromChannel(_, options) {
        questions.push(options.conversationId);
        // Puts the answer off until `ask` has returned. Without it, the first test's answer would
        // use `quick` before it is assigned.
        await undefined;
        // A question beyond the prepared answers throws here, which the responder treats as a
        // failed chat.
        return answers.shift()!();
      },
      cancel(requestId) {
        cancelled.push(requestId);
        return true;
      },
    },
  });
  const reply = responder.reply({ text: 'Hi', conversationId, signal: stop.signal });
  // By default a completed chat request without content; `how` overrides what a test cares about.
  const end = (requestId: string, how: Partial<RequestEndEvent>) =>
    events.emit('event', {
      ...{ type: 'request-completed', kind: 'chat', revision: 1, conversationId: 'new', content: '', requestId },
      ...how,
    } as ConversationEvent);
  return { clock, stop, questions, cancelled, reply, end };
}

const accepted = (): ChatSendResult => ({ ok: true, requestId: 'r', conversationId: 'new' });
const refused = (code: AppErrorCode) => (): ChatSendResult => ({ ok: false, error: { code } });
/**
 * Lets all pending promise callbacks run, after which the responder knows its request id and waits
 * for the end.
 */
const aMoment = () => new Promise(setImmediate);

test('the reply is that of its own request, also when it ended before the answer came', async () => {
  const quick = ask([
    () => {
      // The end is emitted before the id is returned, so the responder has to remember it.
      quick.end('r', { content: 'Hello!' });
      return accepted();
    },
  ]);
  expect(await quick.reply).toEqual({ kind: 'model', text: 'Hello!', conversationId: 'new' });

  const { reply, end } = ask([accepted]);
  await aMoment();
  // The end of a foreign request must not settle this reply.
  end('another', { content: 'Not this' });
  end('r', { content: 'This' });
  expect(await reply).toMatchObject({ text: 'This' });
});

test('a conversation that is gone gives way to a new one, once', async () => {
  const { reply, questions, end } = ask([refused('CONVERSATION_NOT_FOUND'), accepted], 'old');
  await aMoment();
  end('r', { content: 'Hello!' });
  expect(await reply).toMatchObject({ kind: 'model', conversationId: 'new' });
  // The second try carries no id, which asks for a new conversation.
  expect(questions).toEqual(['old', undefined]);
  // Here the new conversation is refused too. There is no third try, and the user gets the general
  // failure text.
  const hopeless = ask([refused('HISTORY_DISABLED'), refused('HISTORY_DISABLED')], 'old');
  expect(await hopeless.reply).toMatchObject({ kind: 'guidance', text: expect.stringMatching(/^I could not reach/) });
});

test('whoever gets no reply hears what to do', async () => {
  const words: [AppErrorCode, RegExp][] = [
    ['NO_ACTIVE_PROVIDER', /^No model is ready/],
    ['CHAT_BUSY', /^I am replying to another/],
    ['INVALID_CHAT_REQUEST', /^This message is too long/],
    ['API_KEY_LOCKED', /^I could not reach/],
  ];
  // `API_KEY_LOCKED` stands for the codes without an entry in `refusals`, which all read as a
  // general failure.
  for (const [code, text] of words) {
    expect(await ask([refused(code)]).reply).toMatchObject({ kind: 'guidance', text: expect.stringMatching(text) });
  }
  const ends: [Partial<RequestEndEvent>, RegExp][] = [
    [{ content: '  ' }, /^I could not reach/],
    [{ type: 'request-cancelled' }, /^I could not reach/],
    [{ type: 'request-failed', error: { code: 'IDLE_TIMEOUT' } }, /^This reply exceeded/],
  ];
  // The request had been accepted in these cases, so the guidance still names its conversation,
  // unlike after a refusal.
  for (const [how, text] of ends) {
    const { reply, end } = ask([accepted]);
    await aMoment();
    end('r', how);
    expect(await reply).toMatchObject({ kind: 'guidance', text: expect.stringMatching(text), conversationId: 'new' });
  }
});

test('after 90 seconds, or when the channel ends, the request ends too', async () => {
  const slow = ask([accepted]);
  await aMoment();
  // Exactly the responder's limit. As the request is already running, it has to be cancelled in
  // the chat as well.
  slow.clock.advance(90_000);
  expect(await slow.reply).toMatchObject({
    text: expect.stringMatching(/^This reply exceeded/),
    conversationId: 'new',
  });
  expect(slow.cancelled).toEqual(['r']);

  const ended = ask([accepted]);
  await aMoment();
  ended.stop.abort();
  expect(await ended.reply).toMatchObject({ kind: 'aborted' });
  expect(ended.cancelled).toEqual(['r']);

  // The chat waits until somebody has opened the keyring.
  const { promise: opened, resolve: open } = Promise.withResolvers<ChatSendResult>();
  const locked = ask([() => opened]);
  await aMoment();
  // The time runs out while the sending still waits, so there is no request id to cancel yet and
  // the text is the general one.
  locked.clock.advance(90_000);
  expect(await locked.reply).toMatchObject({ text: expect.stringMatching(/^I could not reach/) });
  open(accepted());
  // The late acceptance is cancelled in the background, after the reply has been given, so the
  // test has to wait for it.
  await expect.poll(() => locked.cancelled).toEqual(['r']);
});
