/*
 * Checks that a session and an archive behave as one repository, and that a conversation can be
 * copied whole from one to the other. Before each test two fresh in-memory repositories are made
 * and joined in a SessionArchiveRepository. The tests fill either side directly, call the joined
 * one, and then look into the sides to see where the data went. The last two tests leave the
 * joined repository aside and copy straight from session to archive.
 */
import { beforeEach, expect, test } from 'vitest';
import { copyConversation } from './copyConversation.ts';
import { MemoryConversationRepository } from './memoryConversationRepository.ts';
import { companionLine, turn } from './sampleTurns.fixture.ts';
import { SessionArchiveRepository } from './sessionArchiveRepository.ts';

let session: MemoryConversationRepository;
let archive: MemoryConversationRepository;
let both: SessionArchiveRepository<MemoryConversationRepository>;
beforeEach(() => {
  session = new MemoryConversationRepository();
  archive = new MemoryConversationRepository();
  both = new SessionArchiveRepository(session, archive);
});

test('what was saved can be read and deleted, but not continued', () => {
  archive.appendTurn(turn('old', 1, 100));
  expect(both.isConversationWritable('old')).toBe(false);
  expect(() => both.appendTurn(turn('old', 2, 200))).toThrow('storage-failed');
  expect(both.getMessages({ conversationId: 'old' }).items).toHaveLength(2);
  expect(both.hasSessionConversations()).toBe(false);
  both.appendTurn(turn('new', 1, 200));
  expect(archive.getConversation('new')).toBeNull();
  expect(both.deleteConversation('old')).toBe(true);
  expect(archive.listConversations().items).toEqual([]);
});

test('both sides are one list, page by page, and a conversation that both know is the one of the session', () => {
  // Every third conversation goes to the session, 14 in all, and the other 26 to the archive, so
  // neighbours in the merged list come from different sides.
  for (let index = 0; index < 40; index++) (index % 3 ? archive : session).appendTurn(turn(`c${index}`, 1, index));
  // The session already holds c39 with time 39. This older copy would turn up near the end of the
  // list if the archive were not filtered.
  archive.appendTurn(turn('c39', 1, 1));
  const found: string[] = [];
  // The undefined cursor asks for the first page and null ends the loop. With 40 conversations and
  // a limit of 7 that takes six pages, the last with five items.
  for (let cursor: string | null | undefined; cursor !== null; ) {
    const page = both.listConversations({ cursor, limit: 7 });
    found.push(...page.items.map(({ id, updatedAt }) => `${id} at ${updatedAt}`));
    cursor = page.nextCursor;
  }
  expect(found).toEqual(Array.from({ length: 40 }, (_, index) => `c${39 - index} at ${39 - index}`));
});

test('a released archive outlives the session', () => {
  archive.appendTurn(turn('old', 1, 100));
  expect(both.releaseArchive()).toBe(archive);
  both.close();
  expect(archive.getConversation('old')).not.toBeNull();
  expect(() => session.getConversation('old')).toThrow('closed');
});

test('a copy tells the same, down to how each reply ended', () => {
  const first = turn('c', 1, 100, { newConversation: { title: 'Tea', createdAt: 90, source: 'wechat' } });
  first.user.sourceContext = companionLine;
  session.appendTurn(first);
  const failed = { messageId: 'c.a1', content: 'Hel', status: 'failed', errorCode: 'IDLE_TIMEOUT' } as const;
  session.updateAssistantMessage({ ...failed, updatedAt: 150 });
  for (let number = 2; number <= 60; number++) session.appendTurn(turn('c', number, 200 + number));
  const original = session.getConversation('c')!;
  copyConversation(session, archive, original);
  expect(archive.getConversation('c')).toEqual(original);
  // The first request reads the newest messages, the second those with ordinals up to 20, towards
  // the failed reply at ordinal 2.
  for (const beforeOrdinal of [undefined, 21]) {
    const request = { conversationId: 'c', beforeOrdinal };
    expect(archive.getMessages(request)).toEqual(session.getMessages(request));
  }
  expect(() => copyConversation(session, archive, original)).toThrow('already-exists');
});

test.each(['odd', 'unreadable'])('a conversation with an %s message is not copied', (fault) => {
  session.appendTurn(turn('c', 1, 100));
  const [question, reply] = session.getMessages({ conversationId: 'c' }).items;
  const items = fault === 'odd' ? [question!] : [question!, { ...reply!, content: null, contentUnreadable: true }];
  // Replaces the method on this one instance, so the copy reads the damaged page while the stored
  // turn stays intact.
  session.getMessages = () => ({ items, nextBeforeOrdinal: null });
  expect(() => copyConversation(session, archive, session.getConversation('c')!)).toThrow('integrity-failed');
  expect(archive.listConversations().items).toEqual([]);
});
