import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { ConversationCrypto } from './conversationCrypto.ts';
import {
  type AppendTurnInput,
  type ConversationRepository,
  ConversationRepositoryError,
} from './conversationRepository.ts';
import { MemoryConversationRepository } from './memoryConversationRepository.ts';
import { companionLine, turn } from './sampleTurns.fixture.ts';
import { SessionArchiveRepository } from './sessionArchiveRepository.ts';
import { SqliteConversationRepository } from './sqliteConversationRepository.ts';

let folder: string;
let path: string;
let opened: ConversationRepository[];
beforeEach(() => {
  folder = temporaryFolder();
  path = join(folder, 'chat', 'conversations.sqlite3');
  opened = [];
});
afterEach(() => {
  for (const repository of opened) repository.close();
});

function keep<Repository extends ConversationRepository>(repository: Repository): Repository {
  opened.push(repository);
  return repository;
}

function openSqlite(databasePath = path): SqliteConversationRepository {
  const onLateFailure = (error: unknown) => {
    throw error;
  };
  const crypto = new ConversationCrypto(new Uint8Array(32).fill(9));
  return keep(new SqliteConversationRepository({ path: databasePath, crypto, onLateFailure }));
}

const openMemory = () => keep(new MemoryConversationRepository());

function codeOf(run: () => unknown): unknown {
  try {
    run();
    return 'no error';
  } catch (error) {
    return error instanceof ConversationRepositoryError ? error.code : error;
  }
}

describe.each<[string, () => ConversationRepository]>([
  ['in memory', openMemory],
  ['on the disk', openSqlite],
  ['a session before an archive', () => keep(new SessionArchiveRepository(openMemory(), openSqlite()))],
])('conversations %s', (_name, open) => {
  let repository: ConversationRepository;
  beforeEach(() => {
    repository = open();
  });

  test('a turn is a question with a reply that grows', () => {
    const first = turn('c', 1, 100);
    first.user.sourceContext = companionLine;
    expect(repository.appendTurn(first)).toEqual({ userOrdinal: 1, assistantOrdinal: 2 });
    const update = { messageId: 'c.a1', content: '绒绒团 🌱\u0000', updatedAt: 130 } as const;
    repository.updateAssistantMessage({ ...update, status: 'failed', errorCode: 'IDLE_TIMEOUT' });
    repository.appendTurn(turn('c', 2, 150));
    expect(repository.getConversation('c')).toEqual({
      ...{ id: 'c', title: 'About c', titleUnreadable: false, source: 'desktop', messageCount: 4 },
      ...{ createdAt: 100, updatedAt: 150, lastMessageAt: 150 },
    });
    const common = { conversationId: 'c', contentUnreadable: false, sourceContextUnreadable: false, createdAt: 100 };
    expect(repository.getMessages({ conversationId: 'c', beforeOrdinal: 3 })).toEqual({
      items: [
        {
          ...common,
          ...{ id: 'c.q1', ordinal: 1, role: 'user', origin: 'user', status: 'complete', errorCode: null },
          ...{ content: 'Question 1', sourceContext: companionLine, updatedAt: 100 },
          ...{ requestId: null, providerId: null, model: null },
        },
        {
          ...common,
          ...{
            id: 'c.a1',
            ordinal: 2,
            role: 'assistant',
            origin: 'model',
            status: 'failed',
            errorCode: 'IDLE_TIMEOUT',
          },
          ...{ content: update.content, sourceContext: null, updatedAt: 130 },
          ...{ requestId: 'r1', providerId: 'p', model: 'm' },
        },
      ],
      nextBeforeOrdinal: null,
    });
  });

  test('pages hold each conversation and each message once', () => {
    for (let index = 0; index < 60; index++) {
      repository.appendTurn(turn(`c${String(index).padStart(2, '0')}`, 1, index < 50 ? 100 : 200));
    }
    const ids: string[] = [];
    const sizes: number[] = [];
    for (let cursor: string | null | undefined; cursor !== null; ) {
      const page = repository.listConversations({ cursor, limit: 25 });
      ids.push(...page.items.map(({ id }) => id));
      sizes.push(page.items.length);
      cursor = page.nextCursor;
    }
    expect(sizes).toEqual([25, 25, 10]);
    const index = Array.from({ length: 60 }, (_, number) => `c${String(number).padStart(2, '0')}`);
    expect(ids).toEqual(index.toReversed());
    expect(repository.listConversations().items).toHaveLength(30);

    for (let number = 2; number <= 125; number++) repository.appendTurn(turn('c59', number, 200 + number));
    const newest = repository.getMessages({ conversationId: 'c59' });
    expect([newest.items[0]?.ordinal, newest.items.at(-1)?.ordinal, newest.nextBeforeOrdinal]).toEqual([151, 250, 151]);
    const rest = repository.getMessages({ conversationId: 'c59', beforeOrdinal: 51 });
    expect([rest.items.length, rest.nextBeforeOrdinal]).toEqual([50, null]);
  });

  test('what breaks a rule is refused and leaves nothing behind', () => {
    repository.appendTurn(turn('c', 1, 100));
    const answers = (input: AppendTurnInput) => codeOf(() => repository.appendTurn(input));
    expect(answers(turn('c', 1, 100))).toBe('already-exists');
    expect(answers(turn('other', 2, 100))).toBe('not-found');
    const borrowed = turn('other', 1, 100);
    borrowed.assistant.id = 'c.q1';
    expect(answers(borrowed)).toBe('already-exists');
    const wrong = turn('other', 1, 100);
    expect([
      answers({ ...wrong, conversationId: 'a b' }),
      answers({ ...wrong, newConversation: { title: '', createdAt: 100 } }),
      answers({ ...wrong, newConversation: { title: 'x', createdAt: 101 } }),
      answers({ ...wrong, user: { ...wrong.user, id: wrong.assistant.id } }),
      answers({ ...wrong, user: { ...wrong.user, content: 'x'.repeat(1_000_001) } }),
      answers({ ...wrong, user: { ...wrong.user, sourceContext: { ...companionLine, text: ' ' } } }),
      answers({ ...wrong, assistant: { ...wrong.assistant, createdAt: 99 } }),
    ]).toEqual(Array(7).fill('invalid-input'));
    expect(repository.listConversations().items.map(({ id }) => id)).toEqual(['c']);

    const update = { messageId: 'c.a1', content: '', status: 'complete', updatedAt: 100 } as const;
    expect(codeOf(() => repository.updateAssistantMessage({ ...update, messageId: 'c.q1' }))).toBe('not-found');
    expect(codeOf(() => repository.updateAssistantMessage({ ...update, updatedAt: 99 }))).toBe('invalid-input');
    expect(codeOf(() => repository.getMessages({ conversationId: 'other' }))).toBe('not-found');
    expect(codeOf(() => repository.getMessages({ conversationId: 'c', beforeOrdinal: 0 }))).toBe('invalid-input');
    expect(codeOf(() => repository.listConversations({ limit: 51 }))).toBe('invalid-input');
    const cursor = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
    const good = { version: 1, updatedAt: 100, id: 'c' };
    for (const bad of [cursor({ ...good, more: 1 }), cursor({ ...good, version: 2 }), 'x'.repeat(513), '']) {
      expect(codeOf(() => repository.listConversations({ cursor: bad }))).toBe('invalid-cursor');
    }
    expect(codeOf(() => repository.setMetadata('k'.repeat(129), ''))).toBe('invalid-input');
  });

  test('a conversation goes with all that belongs to it', () => {
    const wechat = { title: 'Chat', createdAt: 100, source: 'wechat' } as const;
    repository.appendTurn(turn('c', 1, 100, { newConversation: wechat }));
    expect(repository.getConversation('c')?.source).toBe('wechat');
    expect([repository.deleteConversation('c'), repository.deleteConversation('c')]).toEqual([true, false]);
    repository.appendTurn(turn('c', 1, 100));
    expect(repository.getConversation('c')?.source).toBe('desktop');
  });

  test('replies that were cut off are marked, and none when the clock says that they are still to come', () => {
    repository.appendTurn(turn('c', 1, 100));
    repository.appendTurn(turn('d', 1, 200));
    repository.updateAssistantMessage({ messageId: 'd.a1', content: 'Hel', status: 'streaming', updatedAt: 210 });
    expect(codeOf(() => repository.markIncompleteAsInterrupted(199))).toBe('invalid-input');
    expect(repository.getMessages({ conversationId: 'c' }).items[1]?.status).toBe('pending');
    expect([repository.markIncompleteAsInterrupted(205), repository.markIncompleteAsInterrupted(205)]).toEqual([2, 0]);
    expect(repository.listConversations().items.map(({ id, updatedAt }) => [id, updatedAt])).toEqual([
      ['d', 210],
      ['c', 205],
    ]);
    expect(repository.getMessages({ conversationId: 'd' }).items[1]).toMatchObject({
      content: 'Hel',
      status: 'interrupted',
    });
  });

  test('notes are kept, and nothing works once it is closed', () => {
    repository.setMetadata('note', 'one');
    repository.setMetadata('note', '');
    expect(repository.getMetadata('note')).toBe('');
    repository.setMetadata('note', null);
    expect(repository.getMetadata('note')).toBeNull();
    expect(repository.quickCheck()).toBe(true);
    repository.close();
    repository.close();
    const calls = [
      () => repository.getConversation('c'),
      () => repository.appendTurn(turn('c', 1, 1)),
      () => repository.quickCheck(),
    ];
    expect(calls.map(codeOf)).toEqual(['closed', 'closed', 'closed']);
  });
});
