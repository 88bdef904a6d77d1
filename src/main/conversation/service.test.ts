import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import type { ConversationEvent } from '../../shared/conversation.ts';
import { AppError } from '../../shared/errors.ts';
import type { ProactivePrompt } from '../../shared/proactive.ts';
import type { ChatHistoryMode } from '../../shared/values.ts';
import type { ConversationRepository } from './conversationRepository.ts';
import { MemoryConversationRepository } from './memoryConversationRepository.ts';
import type { ProviderChatRequest } from './providerStream.ts';
import { companionLine, turn } from './sampleTurns.fixture.ts';
import { ConversationService, type ConversationServiceGiven } from './service.ts';

/** A model whose replies the test writes. */
class Model {
  request!: ProviderChatRequest;
  #say!: (text: string) => void;
  #settle!: { resolve: () => void; reject: (reason: unknown) => void };

  stream = (request: ProviderChatRequest, onDelta: (text: string) => void): Promise<void> => {
    this.request = request;
    this.#say = onDelta;
    return new Promise((resolve, reject) => {
      this.#settle = { resolve, reject };
      request.signal.addEventListener('abort', () => reject(request.signal.reason));
    });
  };

  say(text: string): void {
    try {
      this.#say(text);
    } catch (error) {
      this.#settle.reject(error);
    }
  }

  async end(reason?: unknown): Promise<void> {
    if (reason) this.#settle.reject(reason);
    else this.#settle.resolve();
    await settled();
  }
}

const settled = () => new Promise((resolve) => setImmediate(resolve));
const provider = { id: 'p', format: 'openai', baseURL: 'https://p.test', model: 'm', apiKey: 'k' } as const;

let clock: ManualClock;
let model: Model;
let repository: ConversationRepository;
let service: ConversationService;
let events: ConversationEvent[];
let mode: ChatHistoryMode;
let prompts: Map<string, ProactivePrompt>;

function open(more: Partial<ConversationServiceGiven> = {}): ConversationService {
  let ids = 0;
  const opened = new ConversationService({
    repository,
    getMode: () => mode,
    resolveProvider: () => provider,
    getLanguage: () => 'en',
    getPersona: () => 'You are a pet.',
    getPetName: () => '团子',
    stream: model.stream,
    recordUserChat: () => {},
    peekProactivePrompt: (id) => prompts.get(id) ?? null,
    consumeProactivePrompt: (id) => void prompts.delete(id),
    log: { logInfo: () => {}, logError: () => {} },
    clock,
    createId: () => `id${++ids}`,
    defer: (run) => run(),
    ...more,
  });
  opened.subscribe((event) => events.push(event));
  return opened;
}

beforeEach(() => {
  clock = new ManualClock(1_000_000);
  model = new Model();
  repository = new MemoryConversationRepository();
  events = [];
  mode = 'session';
  prompts = new Map();
  service = open();
});

/** Returns the id of the conversation. */
function send(text = 'Hello', options = {}): string {
  const answer = service.send(text, options);
  if (!answer.ok) throw new Error(answer.error.code);
  return answer.conversationId!;
}

async function talk(text: string, reply: string, options = {}): Promise<string> {
  const conversationId = send(text, options);
  model.say(reply);
  await model.end();
  return conversationId;
}

const lastMessage = (conversationId: string) => service.getMessages({ conversationId }).items.at(-1);
const code = (answer: { ok: boolean; error?: { code: string } }) => answer.error?.code ?? 'ok';

test('a message is answered word by word, stored, and remembered in the next one', async () => {
  const conversationId = send('  What a\n\nday  ');
  expect(service.getSnapshot().activeRequest).toMatchObject({ phase: 'thinking', content: '' });
  model.say('Tell ');
  model.say('me');
  expect(service.getSnapshot().activeRequest).toMatchObject({ phase: 'streaming', content: 'Tell me' });
  await model.end();
  expect(events.map(({ type }) => type)).toEqual([
    ...['active-conversation-changed', 'request-started', 'request-chunk', 'request-chunk', 'request-completed'],
  ]);
  expect(events.map(({ revision }) => revision)).toEqual([1, 2, 3, 4, 5]);
  expect(service.listConversations().items).toMatchObject([{ id: conversationId, title: 'What a day' }]);
  expect(lastMessage(conversationId)).toMatchObject({ status: 'complete', content: 'Tell me' });
  expect(service.getSnapshot()).toMatchObject({ activeRequest: null, activeConversationId: conversationId });

  send('Well');
  expect(model.request.messages.slice(1)).toEqual([
    { role: 'user', content: 'What a\n\nday' },
    { role: 'assistant', content: 'Tell me' },
    { role: 'user', content: 'Well' },
  ]);
});

test('while one request runs, everything else that would start waits outside', async () => {
  const conversationId = send();
  const refused = [
    service.send('Me too'),
    service.sendFromChannel('And me', { source: 'wechat' }),
    service.introduce('Who are you?'),
    service.createDraft(),
    service.deleteConversation(conversationId),
    service.clearAllConversations(),
  ];
  expect(refused.map(code)).toEqual(Array(6).fill('CHAT_BUSY'));
  expect(service.listConversations().items).toHaveLength(1);
  await model.end();
  const release = service.hold();
  expect(code(service.send('Now?'))).toBe('CHAT_BUSY');
  release();
  expect(code(service.send('Now?'))).toBe('ok');
});

test.each<[string, () => unknown, object]>([
  ['empty texts', () => service.send(' \n '), { code: 'INVALID_CHAT_REQUEST' }],
  ['texts that are too long', () => service.send('x'.repeat(32_001)), { code: 'INVALID_CHAT_REQUEST' }],
  [
    'a conversation that is not there',
    () => service.send('Hi', { conversationId: 'no' }),
    { code: 'CONVERSATION_NOT_FOUND' },
  ],
  [
    'a desktop conversation from WeChat',
    () => service.sendFromChannel('Hi', { source: 'wechat', conversationId: 'c' }),
    { code: 'CONVERSATION_NOT_FOUND' },
  ],
])('%s are refused, and nothing changes', (_name, ask, error) => {
  repository.appendTurn(turn('c', 1, 100));
  expect(ask()).toEqual({ ok: false, error });
  expect(events).toEqual([]);
  expect(service.listConversations().items).toMatchObject([{ id: 'c', messageCount: 2 }]);
});

test('without a model, or with a history that takes no more, the text stays unsent', () => {
  service = open({ resolveProvider: () => null });
  expect([code(service.send('Hi')), code(service.introduce('Hi'))]).toEqual([
    'NO_ACTIVE_PROVIDER',
    'NO_ACTIVE_PROVIDER',
  ]);
  repository.appendTurn(turn('c', 1, 100));
  repository.isConversationWritable = () => false;
  expect(code(service.send('Hi', { conversationId: 'c' }))).toBe('HISTORY_DISABLED');
  repository.appendTurn = () => {
    throw new Error('disk full');
  };
  service = open();
  expect(code(service.send('Hi'))).toBe('HISTORY_WRITE_FAILED');
  expect(service.isBusy()).toBe(false);
});

test('a draft becomes a conversation with its first message and is forgotten otherwise', async () => {
  const first = await talk('Hello', 'Hi');
  const draft = service.createDraft();
  if (!draft.ok) throw new Error('no draft');
  expect(service.getSnapshot()).toMatchObject({
    activeConversationId: draft.conversationId,
    draftConversationId: draft.conversationId,
  });
  expect(code(service.deleteConversation(draft.conversationId))).toBe('CONVERSATION_NOT_FOUND');
  expect(open().getSnapshot().activeConversationId).toBe(first);
  expect(send('New')).toBe(draft.conversationId);
  expect(service.getSnapshot().draftConversationId).toBeNull();
  expect(open().getSnapshot().activeConversationId).toBe(draft.conversationId);
});

test('WeChat has conversations of its own and leaves the active one alone', async () => {
  const desktop = await talk('Hello', 'Hi');
  events.length = 0;
  const answer = service.sendFromChannel('From far', { source: 'wechat' });
  expect(events.map(({ type }) => type)).toEqual(['history-changed', 'request-started']);
  expect(model.request.messages[0]?.content).toContain('[Current channel: WeChat private chat]');
  expect(service.getSnapshot().activeConversationId).toBe(desktop);
  expect(
    service
      .listConversations()
      .items.map(({ source }) => source)
      .sort(),
  ).toEqual(['desktop', 'wechat']);
  expect(answer).toMatchObject({ ok: true });
});

test('an introduction leaves no trace', async () => {
  expect(service.introduce('Say hello')).toMatchObject({ ok: true, conversationId: null });
  expect(model.request.messages.at(-1)).toEqual({ role: 'user', content: 'Say hello' });
  model.say('x'.repeat(2_000));
  await model.end();
  expect(events.at(-1)).toMatchObject({ type: 'request-completed', kind: 'introduction', conversationId: null });
  expect(service.hasConversations()).toBe(false);
});

test('an answer to what the pet said uses that line up and keeps it', () => {
  const { contentId, packId, ...line } = companionLine;
  const emittedAt = '2026-01-02T15:30:00.000Z';
  prompts.set('seed', { ...line, contentId, packId, id: 'seed', origin: 'companion', emittedAt, expiresAt: emittedAt });
  const conversationId = send('Good idea', { proactivePromptId: 'seed' });
  expect(service.getMessages({ conversationId }).items[0]?.sourceContext).toEqual(companionLine);
  expect(model.request.messages.map(({ content }) => content)).toEqual([
    expect.stringContaining('【刚刚的主动互动】'),
    expect.stringMatching(/^【关联的主动互动】/),
  ]);
  expect(prompts.size).toBe(0);
});

test.each<[string, () => void | Promise<void>, { code: string; detail?: string }, string]>([
  ['says nothing for 30 s', () => clock.advance(30_000), { code: 'FIRST_TOKEN_TIMEOUT' }, ''],
  [
    'pauses for 45 s',
    () => {
      clock.advance(29_999);
      model.say('Hm');
      clock.advance(45_000);
    },
    { code: 'IDLE_TIMEOUT' },
    'Hm',
  ],
  [
    'trickles on',
    () => {
      for (let second = 0; second < 12; second++) {
        model.say('.');
        clock.advance(10_000);
      }
    },
    { code: 'TOTAL_TIMEOUT' },
    '............',
  ],
  [
    'does not come to an end',
    () => {
      for (let piece = 0; piece < 40; piece++) model.say('x'.repeat(1_000));
    },
    { code: 'REPLY_TOO_LONG' },
    'x'.repeat(32_000),
  ],
  [
    'has only blanks to say',
    () => {
      model.say(' \n');
      return model.end();
    },
    { code: 'EMPTY_REPLY' },
    ' \n',
  ],
  ['reports an error', () => model.end(new AppError('HTTP_RATE_LIMITED')), { code: 'HTTP_RATE_LIMITED' }, ''],
  ['hangs up', () => model.end(new Error('terminated')), { code: 'CHAT_FAILED', detail: 'terminated' }, ''],
])('a model that %s ends the request, and what it said stays', async (_name, happen, error, content) => {
  const conversationId = send();
  await happen();
  await settled();
  expect(events.at(-1)).toMatchObject({ type: 'request-failed', error, content });
  expect(lastMessage(conversationId)).toMatchObject({ status: 'failed', errorCode: error.code, content });
  expect(code(service.send('Again'))).toBe('ok');
});

test('the user can stop a reply at once and only once', async () => {
  const conversationId = send();
  const { id } = service.getSnapshot().activeRequest!;
  model.say('Once upon');
  expect([service.cancel('other'), service.cancel(id)]).toEqual([false, true]);
  expect(events.at(-1)).toMatchObject({ type: 'request-cancelled', content: 'Once upon' });
  model.say(' a time');
  await settled();
  expect(service.cancel(id)).toBe(false);
  expect(events.at(-1)?.type).toBe('request-cancelled');
  expect(lastMessage(conversationId)).toMatchObject({ status: 'cancelled', content: 'Once upon' });
});

test('a growing reply is stored now and then, and a failing store ends it', async () => {
  const conversationId = send();
  const stored = () => lastMessage(conversationId)?.content;
  model.say('a');
  clock.advance(999);
  expect(stored()).toBe('');
  clock.advance(1);
  expect(stored()).toBe('a');
  model.say('b'.repeat(1_024));
  expect(stored()).toHaveLength(1_025);
  expect(lastMessage(conversationId)?.status).toBe('streaming');
  const update = repository.updateAssistantMessage.bind(repository);
  repository.updateAssistantMessage = (input) => {
    if (input.status === 'streaming') throw new Error('disk full');
    update(input);
  };
  model.say('c');
  clock.advance(1_000);
  await settled();
  expect(events.at(-1)).toMatchObject({ type: 'request-failed', error: { code: 'HISTORY_WRITE_FAILED' } });
  expect(lastMessage(conversationId)).toMatchObject({ status: 'failed', errorCode: 'HISTORY_WRITE_FAILED' });
});

test('a reply that cannot be stored is reported neither as complete nor as growing', async () => {
  const conversationId = send();
  model.say('Hi');
  repository.updateAssistantMessage = () => {
    throw new Error('disk full');
  };
  await model.end();
  expect(events.at(-1)).toMatchObject({
    type: 'request-failed',
    error: { code: 'HISTORY_WRITE_FAILED' },
    content: 'Hi',
  });
  expect(lastMessage(conversationId)?.status).toBe('interrupted');
});

test('a clock that is set back stops neither the chat nor the next start', async () => {
  const conversationId = await talk('Hello', 'Hi');
  clock.jump(-500_000);
  send('Still there?');
  model.say('Yes');
  clock.jump(-100_000);
  clock.advance(1_000);
  expect(lastMessage(conversationId)).toMatchObject({
    status: 'streaming',
    createdAt: 1_000_000,
    updatedAt: 1_000_000,
  });
  service = open();
  expect(lastMessage(conversationId)).toMatchObject({ status: 'interrupted', content: 'Yes' });
});

test('going away keeps what was said, tells nobody and lets nothing in again', async () => {
  const conversationId = send();
  model.say('Half a');
  events.length = 0;
  const close = repository.close.bind(repository);
  repository.close = () => {};
  service.shutdown();
  await settled();
  expect(events).toEqual([]);
  expect(repository.getMessages({ conversationId }).items[1]).toMatchObject({
    status: 'interrupted',
    content: 'Half a',
  });
  expect(open().getSnapshot().revision).toBe(3);
  close();
  const refused = [service.send('Hi'), service.createDraft(), service.deleteConversation(conversationId)];
  expect(refused.map(code)).toEqual(['CHAT_FAILED', 'CHAT_FAILED', 'HISTORY_DELETE_FAILED']);
});

test('deleting the active conversation leaves none active; clearing leaves nothing', async () => {
  const first = await talk('One', '1');
  events.length = 0;
  expect(service.deleteConversation(first)).toMatchObject({ ok: true, snapshot: { activeConversationId: null } });
  expect(events.map(({ type }) => type)).toEqual(['active-conversation-changed', 'history-changed']);
  expect(code(service.deleteConversation(first))).toBe('CONVERSATION_NOT_FOUND');
  for (let number = 0; number < 60; number++) repository.appendTurn(turn(`c${number}`, 1, number));
  expect(service.clearAllConversations()).toMatchObject({ ok: true, status: 'deleted' });
  expect(service.hasConversations()).toBe(false);
});

test('a listener that fails keeps the event from nobody', () => {
  const reported = vi.fn();
  vi.stubGlobal('queueMicrotask', reported);
  onTestFinished(() => void vi.unstubAllGlobals());
  service.subscribe(() => {
    throw new Error('window gone');
  });
  const heard: string[] = [];
  const off = service.subscribe(({ type }) => heard.push(type));
  send();
  off();
  model.say('x');
  expect(heard).toEqual(['active-conversation-changed', 'request-started']);
  expect(reported).toHaveBeenCalledTimes(3);
});

test('the chat moves to another history, with its conversation when that is wanted and there', async () => {
  const active = await talk('Hello', 'Hi');
  const other = new MemoryConversationRepository();
  other.appendTurn(turn('old', 1, 100));
  other.setMetadata('active_conversation_id', 'old');
  const undo = service.copyHistoryTo(other);
  expect(other.getConversation(active)).toEqual(repository.getConversation(active));
  undo();
  expect(other.listConversations().items.map(({ id }) => id)).toEqual(['old']);

  service.copyHistoryTo(other);
  events.length = 0;
  service.adoptRepository(other, true);
  expect(events.map(({ type }) => type)).toEqual(['mode-changed']);
  expect(() => repository.getConversation(active)).toThrow('closed');

  other.setMetadata('active_conversation_id', 'old');
  service.adoptRepository(other, false, false);
  expect(service.getSnapshot().activeConversationId).toBe('old');
  send('Hello again');
  expect(() => service.adoptRepository(new MemoryConversationRepository(), false)).toThrow('storage-failed');
  expect(() => service.copyHistoryTo(new MemoryConversationRepository())).toThrow('storage-failed');
});

test('a copy that fails takes back what it had copied', () => {
  repository.appendTurn(turn('whole', 1, 100));
  repository.appendTurn(turn('half', 1, 50));
  repository.appendTurn(turn('half', 2, 60));
  const target = new MemoryConversationRepository();
  const append = target.appendTurn.bind(target);
  target.appendTurn = (input) => {
    if (input.user.id === 'half.q2') throw new Error('disk full');
    return append(input);
  };
  expect(() => service.copyHistoryTo(target)).toThrow('disk full');
  target.appendTurn = append;
  expect(target.listConversations().items).toEqual([]);
  service.copyHistoryTo(target);
  expect(target.listConversations().items.map(({ id }) => id)).toEqual(['whole', 'half']);
});
