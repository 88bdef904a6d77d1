/*
 * Keeps conversations, their messages and metadata in three maps that live as long as the
 * instance. Input goes through the shared checks first, then the maps are consulted, and only then
 * is anything changed, so that a rejected call leaves no half-written state. Stored objects are
 * changed in place, which is why readers receive copies. Messages and conversations are tied
 * together by the conversation id, and a change to a message also moves the times of its
 * conversation. After closing, reads and writes fail with an error.
 */
import type { ConversationListRequest, MessagePageRequest } from '../../shared/channels/conversation.ts';
import {
  type AppendTurnInput,
  type AssistantUpdateInput,
  type ConversationRepository,
  ConversationRepositoryError,
  type StoredConversation,
  type StoredConversationPage,
  type StoredMessage,
  type StoredMessagePage,
  type TurnOrdinals,
} from './conversationRepository.ts';
import {
  assertContentText,
  assertMetadataKey,
  assertRecordId,
  assertTimestamp,
  checkBeforeOrdinal,
  checkConversationLimit,
  checkMessageLimit,
  compareConversations,
  decodeConversationCursor,
  encodeConversationCursor,
  validateAssistantUpdate,
  validateCompletedTurn,
} from './repositoryChecks.ts';

/** Conversations of the running process. */
export class MemoryConversationRepository implements ConversationRepository {
  /**
   * Listing order does not come from this map but is worked out by sorting on each request.
   */
  readonly #conversations = new Map<string, StoredConversation>();
  /** By message id. Those of one conversation are in the order of their ordinals. */
  readonly #messages = new Map<string, StoredMessage>();
  readonly #metadata = new Map<string, string>();
  #isClosed = false;

  appendTurn(input: AppendTurnInput): TurnOrdinals {
    this.#assertOpen();
    const { conversationId, newConversation, user, assistant } = validateCompletedTurn(input);
    // A turn either continues a known conversation or brings the data for a new one. Bringing that
    // data for a known id is refused, and so is leaving it out for an unknown id.
    const known = this.#conversations.get(conversationId);
    if (known && newConversation) throw new ConversationRepositoryError('already-exists');
    const conversation = known ?? (newConversation && createConversation(conversationId, newConversation));
    if (!conversation) throw new ConversationRepositoryError('not-found');
    // The new conversation is not in the map yet, so a duplicate message id leaves no empty
    // conversation behind.
    if (this.#messages.has(user.id) || this.#messages.has(assistant.id)) {
      throw new ConversationRepositoryError('already-exists');
    }
    // Ordinals start at 1 and have no gaps, because messages are added in pairs and removed only
    // with their whole conversation. With 4 messages stored, the new ones get 5 and 6 and the
    // count becomes 6.
    const userOrdinal = conversation.messageCount + 1;
    const common = { conversationId, contentUnreadable: false, sourceContextUnreadable: false, errorCode: null };
    this.#messages.set(user.id, {
      ...common,
      ...{ id: user.id, ordinal: userOrdinal, role: 'user', origin: 'user', status: 'complete' },
      ...{ content: user.content, sourceContext: user.sourceContext ?? null },
      ...{ requestId: null, providerId: null, model: null, createdAt: user.createdAt, updatedAt: user.createdAt },
    });
    // Later spreads win, so the ordinal, role, origin and status set here hold even if the input
    // carries fields of those names.
    this.#messages.set(assistant.id, {
      ...common,
      ...assistant,
      ...{ ordinal: userOrdinal + 1, role: 'assistant', origin: 'model', status: 'pending' },
      ...{ sourceContext: null, updatedAt: assistant.createdAt },
    });
    conversation.updatedAt = assistant.createdAt;
    conversation.lastMessageAt = assistant.createdAt;
    conversation.messageCount += 2;
    this.#conversations.set(conversationId, conversation);
    return { userOrdinal, assistantOrdinal: userOrdinal + 1 };
  }

  updateAssistantMessage(input: AssistantUpdateInput): void {
    this.#assertOpen();
    const { messageId, ...update } = validateAssistantUpdate(input);
    const message = this.#messages.get(messageId);
    // Covers an unknown id as well as the id of a user message; neither may be updated here.
    if (message?.role !== 'assistant') throw new ConversationRepositoryError('not-found');
    if (update.updatedAt < message.createdAt) throw new ConversationRepositoryError('invalid-input');
    // Goes before the change to the message, because it throws if the conversation is gone and the
    // message must then stay as it was.
    this.#touchConversation(message, update.updatedAt);
    Object.assign(message, update);
  }

  getConversation(id: string): StoredConversation | null {
    this.#assertOpen();
    // The copy keeps a caller from changing the stored count or times by way of the result.
    const conversation = this.#conversations.get(assertRecordId(id));
    return conversation ? { ...conversation } : null;
  }

  isConversationWritable(id: string): boolean {
    return this.getConversation(id) !== null;
  }

  listConversations(request: ConversationListRequest = {}): StoredConversationPage {
    this.#assertOpen();
    const limit = checkConversationLimit(request.limit);
    const after = request.cursor === undefined ? undefined : decodeConversationCursor(request.cursor);
    // Keeps what sorts strictly after the cursor, so the conversation that ended one page does not
    // open the next.
    const found = [...this.#conversations.values()]
      .filter((conversation) => !after || compareConversations(after, conversation) < 0)
      .sort(compareConversations);
    const items = found.slice(0, limit).map((conversation) => ({ ...conversation }));
    const last = items.at(-1);
    // A cursor is given only if something remains: 3 found with a limit of 2 yield one made from
    // the second, while exactly 2 found yield null.
    return { items, nextCursor: last && found.length > limit ? encodeConversationCursor(last) : null };
  }

  getMessages(request: MessagePageRequest): StoredMessagePage {
    this.#assertOpen();
    const conversationId = assertRecordId(request.conversationId);
    const limit = checkMessageLimit(request.limit);
    const before = checkBeforeOrdinal(request.beforeOrdinal);
    if (!this.#conversations.has(conversationId)) throw new ConversationRepositoryError('not-found');
    // The ordinal itself is excluded, which lets the first ordinal of one page serve as the bound
    // for the page before it.
    const found = this.#messagesOf(conversationId).filter(({ ordinal }) => ordinal < before);
    // Takes the newest messages but keeps them in ascending order. The limit must be above zero,
    // since slice(-0) would return the whole list. The clone is deep because a source context is
    // an object of its own.
    const items = found.slice(-limit).map((message) => structuredClone(message));
    // With ordinals 1 to 5 and a limit of 2, the page holds 4 and 5 and the next bound is 4, which
    // then yields 2 and 3.
    return { items, nextBeforeOrdinal: found.length > limit ? (items[0]?.ordinal ?? null) : null };
  }

  deleteConversation(id: string): boolean {
    this.#assertOpen();
    assertRecordId(id);
    // Walks over a separate array, so removing entries does not disturb the loop. For an unknown
    // id nothing is removed and the result is false.
    for (const message of this.#messagesOf(id)) this.#messages.delete(message.id);
    return this.#conversations.delete(id);
  }

  markIncompleteAsInterrupted(now: number): number {
    this.#assertOpen();
    assertTimestamp(now);
    // Spans all conversations, not just one.
    const incomplete = [...this.#messages.values()].filter(
      ({ status }) => status === 'pending' || status === 'streaming',
    );
    // Checked for the whole list before the first change, so one message created later than the
    // given time leaves all of them untouched.
    if (incomplete.some(({ createdAt }) => createdAt > now)) throw new ConversationRepositoryError('invalid-input');
    for (const message of incomplete) {
      this.#touchConversation(message, now);
      Object.assign(message, { status: 'interrupted', updatedAt: now });
    }
    return incomplete.length;
  }

  getMetadata(key: string): string | null {
    this.#assertOpen();
    return this.#metadata.get(assertMetadataKey(key)) ?? null;
  }

  setMetadata(key: string, value: string | null): void {
    this.#assertOpen();
    assertMetadataKey(key);
    if (value === null) this.#metadata.delete(key);
    else this.#metadata.set(key, assertContentText(value));
  }

  quickCheck(): boolean {
    this.#assertOpen();
    return true;
  }

  /** Moves everything to a new repository and closes this one. */
  moveOut(): MemoryConversationRepository {
    const next = new MemoryConversationRepository();
    // The stored objects themselves are handed over, not copies. Closing afterwards only empties
    // the old maps and leaves these objects alone. Copying in map order also preserves the order
    // of messages.
    for (const [id, conversation] of this.#conversations) next.#conversations.set(id, conversation);
    for (const [id, message] of this.#messages) next.#messages.set(id, message);
    for (const [key, value] of this.#metadata) next.#metadata.set(key, value);
    this.close();
    return next;
  }

  close(): void {
    // May be called again without harm. The data is gone afterwards unless it was moved out
    // before.
    this.#isClosed = true;
    this.#conversations.clear();
    this.#messages.clear();
    this.#metadata.clear();
  }

  #assertOpen(): void {
    if (this.#isClosed) throw new ConversationRepositoryError('closed');
  }

  /**
   * Needs no sorting, because a map yields entries in the order of insertion and turns are added
   * with rising ordinals. Updates change the objects without inserting them anew, so they keep
   * their place.
   */
  #messagesOf(conversationId: string): StoredMessage[] {
    return [...this.#messages.values()].filter((message) => message.conversationId === conversationId);
  }

  #touchConversation({ conversationId }: StoredMessage, now: number): void {
    const conversation = this.#conversations.get(conversationId);
    if (!conversation) throw new ConversationRepositoryError('integrity-failed');
    // Times never move backwards here: a conversation last changed at 200 stays at 200 when an
    // update carries 150.
    conversation.updatedAt = Math.max(conversation.updatedAt, now);
    conversation.lastMessageAt = Math.max(conversation.lastMessageAt, now);
  }
}

/**
 * Only builds the object; the caller stores it once the remaining checks have passed. The count of
 * zero makes the first message number 1.
 */
function createConversation(
  id: string,
  { title, createdAt, source }: Pick<StoredConversation, 'createdAt' | 'source'> & { title: string },
): StoredConversation {
  const times = { createdAt, updatedAt: createdAt, lastMessageAt: createdAt };
  return { id, title, titleUnreadable: false, source, ...times, messageCount: 0 };
}
