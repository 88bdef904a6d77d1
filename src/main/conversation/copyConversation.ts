/*
 * Reads whole histories out of a paged repository and copies them into another one. The copy walks
 * the source conversation by conversation, reads all messages of each, pairs them into question
 * and reply, and appends every pair as one turn. Ids and creation times are carried over, so a
 * later run can recognise what the target already has.
 */
import type { Off } from '../../shared/emitter.ts';
import {
  type ConversationRepository,
  ConversationRepositoryError,
  type StoredConversation,
  type StoredMessage,
} from './conversationRepository.ts';

/** Every message, oldest first. */
export function readAllMessages(repository: ConversationRepository, conversationId: string): StoredMessage[] {
  const pages: StoredMessage[][] = [];
  let beforeOrdinal: number | undefined;
  do {
    const page = repository.getMessages({ conversationId, beforeOrdinal });
    // Pages arrive from the newest back, each one sorted oldest first. Messages 1 to 4 in pages of
    // two come as [3, 4] and [1, 2], and putting each page in front gives 1, 2, 3, 4.
    pages.unshift(page.items);
    beforeOrdinal = page.nextBeforeOrdinal ?? undefined;
  } while (beforeOrdinal !== undefined);
  return pages.flat();
}

/** Every conversation, newest first, read a page at a time. */
export function* walkConversations(repository: ConversationRepository): Generator<StoredConversation> {
  let cursor: string | undefined;
  do {
    // Runs only when the caller has taken all items of the page before.
    const page = repository.listConversations({ cursor, limit: 50 });
    yield* page.items;
    cursor = page.nextCursor ?? undefined;
  } while (cursor !== undefined);
}

/**
 * Copies the conversations that the target lacks. Returns a function that removes them again; a failed copy does so
 * itself.
 */
export function copyHistory(source: ConversationRepository, target: ConversationRepository): Off {
  const copied: string[] = [];
  const undo = () => {
    for (const id of copied) target.deleteConversation(id);
  };
  try {
    for (const conversation of walkConversations(source)) {
      const known = target.getConversation(conversation.id);
      // An equal message count passes as already copied. A known conversation with another count
      // goes on to copyConversation, which throws 'already-exists' and so ends the whole copy.
      if (known?.messageCount === conversation.messageCount) continue;
      // Noted before the copy starts, so that undo also removes a conversation that broke off
      // halfway. Conversations the target had before are never noted and so survive an undo.
      if (!known) copied.push(conversation.id);
      copyConversation(source, target, conversation);
    }
  } catch (error) {
    undo();
    throw error;
  }
  return undo;
}

/** Turn by turn; when it fails, the turns copied so far stay in the target. */
export function copyConversation(
  source: ConversationRepository,
  target: ConversationRepository,
  conversation: StoredConversation,
): void {
  const { id: conversationId, title, createdAt } = conversation;
  if (target.getConversation(conversationId)) throw new ConversationRepositoryError('already-exists');
  const messages = readAllMessages(source, conversationId);
  // All messages are paired before the first turn is written, so an unreadable one stops the
  // conversation before it leaves anything in the target.
  for (const [question, reply] of pairUp(messages)) {
    target.appendTurn({
      conversationId,
      newConversation:
        question.ordinal === messages[0]?.ordinal
          ? { title: title ?? '', createdAt, source: conversation.source }
          : undefined,
      user: {
        id: question.id,
        content: question.content,
        createdAt: question.createdAt,
        sourceContext: question.sourceContext ?? undefined,
      },
      assistant: {
        id: reply.id,
        content: reply.content,
        requestId: reply.requestId ?? reply.id,
        providerId: reply.providerId ?? 'unknown',
        model: reply.model ?? 'unknown',
        createdAt: reply.createdAt,
      },
    });
    // appendTurn is given no status, so the state of a finished reply follows in a second call.
    if (reply.status !== 'pending') {
      const { id: messageId, content, status, updatedAt, errorCode } = reply;
      target.updateAssistantMessage({ messageId, content, status, updatedAt, errorCode });
    }
  }
}

type Readable = StoredMessage & { content: string };

function pairUp(messages: StoredMessage[]): [Readable, Readable][] {
  const isReadable = (message: StoredMessage | undefined): message is Readable => typeof message?.content === 'string';
  const pairs: [Readable, Readable][] = [];
  // With three messages the second slice holds only a question; its missing reply fails the check.
  // An empty text counts as readable, null does not.
  for (let index = 0; index < messages.length; index += 2) {
    const [question, reply] = messages.slice(index, index + 2);
    if (!isReadable(question) || !isReadable(reply) || question.role !== 'user' || reply.role !== 'assistant') {
      throw new ConversationRepositoryError('integrity-failed');
    }
    pairs.push([question, reply]);
  }
  return pairs;
}
