/*
 * Keeps conversations, their messages and some metadata in an SQLite database. Writing methods
 * check their input first, encrypt texts before they enter database.write, and make their changes
 * inside that call. Reading methods select rows and have them decrypted on the way out. A turn is
 * stored as a question and a pending reply, which later updates fill in or
 * markIncompleteAsInterrupted ends. Conversations are paged by time and id, messages by ordinal,
 * and both fetch one extra row to learn whether more follows.
 */
import type { ConversationListRequest, MessagePageRequest } from '../../shared/channels/conversation.ts';
import { Database } from '../base/database.ts';
import type { Disk } from '../base/disk.ts';
import type { ConversationCrypto } from './conversationCrypto.ts';
import {
  type AppendTurnInput,
  type AssistantUpdateInput,
  type ConversationRepository,
  ConversationRepositoryError,
  type StoredConversation,
  type StoredConversationPage,
  type StoredMessagePage,
  type TurnOrdinals,
} from './conversationRepository.ts';
import {
  readConversation,
  readMessage,
  sealedColumns,
  selectConversations,
  selectMessages,
} from './conversationRows.ts';
import { migrateConversationSchema } from './conversationSchema.ts';
import {
  assertContentText,
  assertMetadataKey,
  assertRecordId,
  assertTimestamp,
  checkBeforeOrdinal,
  checkConversationLimit,
  checkMessageLimit,
  decodeConversationCursor,
  encodeConversationCursor,
  validateAssistantUpdate,
  validateCompletedTurn,
} from './repositoryChecks.ts';

export interface SqliteConversationRepositoryGiven {
  path: string;
  /** Not owned: whoever unlocked the key destroys it. */
  crypto: ConversationCrypto;
  /**
   * Passed on to the Database together with the path and the disk.
   */
  onLateFailure: (error: unknown) => void;
  disk?: Disk;
}

/** The saved history. Texts are encrypted; ids, times and states stand in plain columns. */
export class SqliteConversationRepository implements ConversationRepository {
  readonly #crypto: ConversationCrypto;
  /**
   * Undefined once closed, which is how #open recognises a closed repository.
   */
  #database: Database | undefined;

  /**
   * The crypto is split off here, so the Database receives only the remaining settings.
   */
  constructor({ crypto, ...given }: SqliteConversationRepositoryGiven) {
    this.#crypto = crypto;
    this.#database = new Database({
      ...given,
      migrate: migrateConversationSchema,
      fail: (code, cause) => new ConversationRepositoryError(code, cause),
    });
  }

  /**
   * Stores a question and its reply at the next two ordinals. newConversation has to be given
   * exactly when the id is not stored yet: a known id with it fails as already-exists, an unknown
   * id without it as not-found.
   */
  appendTurn(input: AppendTurnInput): TurnOrdinals {
    const database = this.#open();
    const { conversationId: id, newConversation, user, assistant } = validateCompletedTurn(input);
    const title = newConversation && this.#crypto.encryptConversationTitle(id, newConversation.title);
    const question = this.#crypto.encryptMessageContent(id, user.id, 'user', user.content);
    const reply = this.#crypto.encryptMessageContent(id, assistant.id, 'assistant', assistant.content);
    const context =
      user.sourceContext && this.#crypto.encryptProactiveContext(id, user.id, JSON.stringify(user.sourceContext));

    return database.write(() => {
      const known = database.prepare('SELECT updated_at, message_count FROM conversations WHERE id = ?').get(id);
      if (known && newConversation) throw new ConversationRepositoryError('already-exists');
      if (!known && !newConversation) throw new ConversationRepositoryError('not-found');
      // Message ids must be new across all conversations, not just within this one, because
      // updateAssistantMessage finds a reply by its id alone.
      if (database.prepare('SELECT 1 FROM messages WHERE id IN (?, ?)').get(user.id, assistant.id)) {
        throw new ConversationRepositoryError('already-exists');
      }
      // The update at the end sets updated_at without comparing, so an older reply would move the
      // conversation back in the list. With a stored time of 200, a reply at 199 is refused and
      // one at 200 accepted.
      if (known && assistant.createdAt < Number(known.updated_at)) {
        throw new ConversationRepositoryError('invalid-input');
      }
      if (newConversation && title) {
        const { createdAt, source } = newConversation;
        // The times set here are provisional: the update at the end of the turn replaces
        // updated_at and last_message_at with the time of the reply.
        database
          .prepare(
            `INSERT INTO conversations (id, title_cipher, title_iv, title_tag, crypto_version,
              created_at, updated_at, last_message_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
          )
          .run(id, ...sealedColumns(title), createdAt, createdAt, createdAt);
        // Only this source gets a row of its own.
        if (source === 'wechat') {
          database.prepare('INSERT INTO conversation_sources (conversation_id, source) VALUES (?, ?)').run(id, source);
        }
      }
      // Ordinals start at 1 and continue from the message count. With 4 messages stored, the
      // question gets 5, the reply 6, and the count becomes 6; in a new conversation they get 1
      // and 2.
      const userOrdinal = Number(known?.message_count ?? 0) + 1;
      const insertMessage = database.prepare(
        `INSERT INTO messages (conversation_id, id, ordinal, role, origin, status,
          content_cipher, content_iv, content_tag, crypto_version,
          request_id, provider_id, model, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      );
      const asked = user.createdAt;
      // A question is complete at once and has no request, provider or model. The values must keep
      // the order of the columns above: six, then four sealed ones, then five.
      insertMessage.run(
        ...[id, user.id, userOrdinal, 'user', 'user', 'complete', ...sealedColumns(question)],
        ...[null, null, null, asked, asked],
      );
      if (context) {
        database
          .prepare(
            `INSERT INTO proactive_message_contexts (user_message_id, conversation_id,
              snapshot_cipher, snapshot_iv, snapshot_tag, crypto_version, created_at) VALUES (?, ?, ?, ?, ?, ?, ?)`,
          )
          .run(user.id, id, ...sealedColumns(context), asked);
      }
      const { requestId, providerId, model, createdAt } = assistant;
      insertMessage.run(
        ...[id, assistant.id, userOrdinal + 1, 'assistant', 'model', 'pending', ...sealedColumns(reply)],
        ...[requestId, providerId, model, createdAt, createdAt],
      );
      database
        .prepare('UPDATE conversations SET updated_at = ?, last_message_at = ?, message_count = ? WHERE id = ?')
        .run(createdAt, createdAt, userOrdinal + 1, id);
      return { userOrdinal, assistantOrdinal: userOrdinal + 1 };
    });
  }

  /**
   * Replaces the whole text and state of a reply, so the caller passes the full content so far and
   * not just the new part.
   */
  updateAssistantMessage(input: AssistantUpdateInput): void {
    const database = this.#open();
    const { messageId, content, status, updatedAt, errorCode } = validateAssistantUpdate(input);
    // Read ahead of the write because encrypting the text needs the conversation id, which the
    // input does not carry. The role in the condition keeps questions from being changed.
    const message = database
      .prepare("SELECT conversation_id, created_at FROM messages WHERE id = ? AND role = 'assistant'")
      .get(messageId);
    if (!message) throw new ConversationRepositoryError('not-found');
    if (updatedAt < Number(message.created_at)) throw new ConversationRepositoryError('invalid-input');
    const conversationId = String(message.conversation_id);
    const reply = this.#crypto.encryptMessageContent(conversationId, messageId, 'assistant', content);
    database.write(() => {
      const { changes } = database
        .prepare(
          `UPDATE messages SET content_cipher = ?, content_iv = ?, content_tag = ?, crypto_version = ?,
            status = ?, error_code = ?, updated_at = ? WHERE id = ? AND role = 'assistant'`,
        )
        .run(...sealedColumns(reply), status, errorCode, updatedAt, messageId);
      // The message was found before the write, so this catches one that is gone by now.
      if (changes !== 1) throw new ConversationRepositoryError('not-found');
      this.#touchConversation(database, conversationId, updatedAt);
    });
  }

  getConversation(id: string): StoredConversation | null {
    const row = this.#open().prepare(`${selectConversations} WHERE id = ?`).get(assertRecordId(id));
    return row ? readConversation(row, this.#crypto) : null;
  }

  isConversationWritable(id: string): boolean {
    return this.getConversation(id) !== null;
  }

  listConversations(request: ConversationListRequest = {}): StoredConversationPage {
    const database = this.#open();
    const limit = checkConversationLimit(request.limit);
    // Without a cursor the list starts at the most recently updated conversation.
    const after = request.cursor === undefined ? undefined : decodeConversationCursor(request.cursor);
    const order = 'ORDER BY updated_at DESC, id DESC LIMIT ?';
    // Time and id are compared as a pair, so conversations with equal times are neither skipped
    // nor repeated. After (200, 'b') comes (200, 'a'), then whatever is older than 200.
    const rows = after
      ? database
          .prepare(`${selectConversations} WHERE (updated_at, id) < (?, ?) ${order}`)
          .all(after.updatedAt, after.id, limit + 1)
      : database.prepare(`${selectConversations} ${order}`).all(limit + 1);
    // Cut before decrypting, so the extra row only signals a further page and is never read.
    const items = rows.slice(0, limit).map((row) => readConversation(row, this.#crypto));
    const last = items.at(-1);
    return { items, nextCursor: last && rows.length > limit ? encodeConversationCursor(last) : null };
  }

  getMessages(request: MessagePageRequest): StoredMessagePage {
    const database = this.#open();
    const conversationId = assertRecordId(request.conversationId);
    const limit = checkMessageLimit(request.limit);
    const before = checkBeforeOrdinal(request.beforeOrdinal);
    // Tells an unknown conversation apart from one that has no messages before the given ordinal.
    if (!database.prepare('SELECT 1 FROM conversations WHERE id = ?').get(conversationId)) {
      throw new ConversationRepositoryError('not-found');
    }
    // Descending order picks the messages nearest to the bound; they are reversed below so that a
    // page reads from old to new. With 120 messages and a limit of 20, the first page holds 101 to
    // 120 and the next request asks for ordinals below 101.
    const rows = database
      .prepare(`${selectMessages} WHERE conversation_id = ? AND ordinal < ? ORDER BY ordinal DESC LIMIT ?`)
      .all(conversationId, before, limit + 1);
    const items = rows
      .slice(0, limit)
      .map((row) => readMessage(row, this.#crypto, database))
      .reverse();
    return { items, nextBeforeOrdinal: rows.length > limit ? (items[0]?.ordinal ?? null) : null };
  }

  deleteConversation(id: string): boolean {
    const database = this.#open();
    assertRecordId(id);
    const { changes } = database.write(() => database.prepare('DELETE FROM conversations WHERE id = ?').run(id));
    // Runs after the write has returned, and only if a conversation was really removed.
    if (changes) database.checkpoint();
    return changes !== 0;
  }

  /**
   * Ends replies that were still pending or streaming and returns how many there were. The text
   * they had received so far is kept.
   */
  markIncompleteAsInterrupted(now: number): number {
    const database = this.#open();
    assertTimestamp(now);
    return database.write(() => {
      const incomplete = database
        .prepare("SELECT id, conversation_id, created_at FROM messages WHERE status IN ('pending', 'streaming')")
        .all();
      // Checked for all of them before the first is changed, since no message may be updated
      // earlier than it was created.
      if (incomplete.some(({ created_at }) => Number(created_at) > now)) {
        throw new ConversationRepositoryError('invalid-input');
      }
      for (const { id, conversation_id } of incomplete) {
        database.prepare("UPDATE messages SET status = 'interrupted', updated_at = ? WHERE id = ?").run(now, id!);
        this.#touchConversation(database, String(conversation_id), now);
      }
      return incomplete.length;
    });
  }

  getMetadata(key: string): string | null {
    // Metadata values are stored as given and do not pass through the crypto.
    const row = this.#open().prepare('SELECT value FROM metadata WHERE key = ?').get(assertMetadataKey(key));
    return row ? String(row.value) : null;
  }

  setMetadata(key: string, value: string | null): void {
    const database = this.#open();
    assertMetadataKey(key);
    if (value !== null) assertContentText(value);
    database.write(() => {
      // Null removes the key, so getMetadata returns null for it again.
      if (value === null) database.prepare('DELETE FROM metadata WHERE key = ?').run(key);
      else database.prepare('INSERT OR REPLACE INTO metadata (key, value) VALUES (?, ?)').run(key, value);
    });
  }

  quickCheck(): boolean {
    return this.#open().quickCheck();
  }

  close(): void {
    const database = this.#database;
    // Cleared before closing, so a second close does nothing and later calls fail with closed.
    this.#database = undefined;
    database?.close();
  }

  #open(): Database {
    if (!this.#database) throw new ConversationRepositoryError('closed');
    return this.#database;
  }

  /**
   * Moves a conversation's times forward, never back: with 300 stored, a late update at 250 leaves
   * 300. That also makes repeated calls for several replies of one conversation harmless.
   */
  #touchConversation(database: Database, id: string, now: number): void {
    const { changes } = database
      .prepare(
        'UPDATE conversations SET updated_at = max(updated_at, ?), last_message_at = max(last_message_at, ?) WHERE id = ?',
      )
      .run(now, now, id);
    // A message that names a conversation without a row means the stored data do not fit together.
    if (changes !== 1) throw new ConversationRepositoryError('integrity-failed');
  }
}
