/*
 * Joins a session repository in memory and an archive behind the interface of a single repository.
 * New turns, reply updates and metadata go to the session, while reading or deleting a
 * conversation goes to whichever side holds it, the session first. Listing asks both sides with
 * the same cursor and merges their answers into one page. Closing ends both sides unless the
 * archive was released before.
 */
import type { ConversationListRequest, MessagePageRequest } from '../../shared/channels/conversation.ts';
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
import type { MemoryConversationRepository } from './memoryConversationRepository.ts';
import { checkConversationLimit, compareConversations, encodeConversationCursor } from './repositoryChecks.ts';

/**
 * Upper bound for what one side is asked for. At a limit of 50 there is no room for the extra
 * item, and only the cursors of the sides can tell that more follows.
 */
const maxSidePage = 50;

/**
 * The running session in front of the saved history, for a user who stopped saving: what was saved can still be read
 * and deleted, but nothing is added to it.
 */
export class SessionArchiveRepository<Archive extends ConversationRepository = ConversationRepository>
  implements ConversationRepository
{
  /**
   * Public so that the session can be taken out and kept when the chat ends.
   */
  readonly sessionRepository: MemoryConversationRepository;
  readonly #archive: Archive;
  #isAttached = true;
  #isClosed = false;

  constructor(session: MemoryConversationRepository, archive: Archive) {
    this.sessionRepository = session;
    this.#archive = archive;
  }

  appendTurn(turn: AppendTurnInput): TurnOrdinals {
    this.#assertOpen();
    // Checked before the session is touched, so a refused turn leaves no trace on either side.
    if (this.#archive.getConversation(turn.conversationId)) throw new ConversationRepositoryError('storage-failed');
    return this.sessionRepository.appendTurn(turn);
  }

  updateAssistantMessage(update: AssistantUpdateInput): void {
    this.sessionRepository.updateAssistantMessage(update);
  }

  getConversation(id: string): StoredConversation | null {
    return this.#holderOf(id).getConversation(id);
  }

  isConversationWritable(id: string): boolean {
    return this.sessionRepository.isConversationWritable(id);
  }

  listConversations(request: ConversationListRequest = {}): StoredConversationPage {
    this.#assertOpen();
    const limit = checkConversationLimit(request.limit);
    // One item more than the page holds shows whether another page follows: for a limit of 7 each
    // side is asked for 8.
    const sideRequest = { ...request, limit: Math.min(limit + 1, maxSidePage) };
    const archived = this.#archive.listConversations(sideRequest);
    const session = this.sessionRepository.listConversations(sideRequest);
    // Asks the session for each id instead of comparing the two pages, because the session's entry
    // may stand on an earlier page than the archive's older copy.
    const onlyArchived = archived.items.filter(({ id }) => !this.sessionRepository.getConversation(id));
    const found = [...session.items, ...onlyArchived].sort(compareConversations);
    const items = found.slice(0, limit);
    const last = items.at(-1);
    const hasMore = found.length > limit || archived.nextCursor !== null || session.nextCursor !== null;
    return { items, nextCursor: last && hasMore ? encodeConversationCursor(last) : null };
  }

  getMessages(request: MessagePageRequest): StoredMessagePage {
    return this.#holderOf(request.conversationId).getMessages(request);
  }

  deleteConversation(id: string): boolean {
    return this.#holderOf(id).deleteConversation(id);
  }

  /**
   * Replies in the archive keep their status, since nothing is written there.
   */
  markIncompleteAsInterrupted(now: number): number {
    return this.sessionRepository.markIncompleteAsInterrupted(now);
  }

  getMetadata(key: string): string | null {
    return this.sessionRepository.getMetadata(key);
  }

  setMetadata(key: string, value: string | null): void {
    this.sessionRepository.setMetadata(key, value);
  }

  quickCheck(): boolean {
    this.#assertOpen();
    return this.sessionRepository.quickCheck() && this.#archive.quickCheck();
  }

  hasSessionConversations(): boolean {
    return this.sessionRepository.listConversations({ limit: 1 }).items.length > 0;
  }

  /** From now on closing leaves the archive open; it belongs to the caller. */
  releaseArchive(): Archive {
    this.#assertOpen();
    // Only close reads this flag. Reading and deleting through this object still reach the archive
    // after the release.
    this.#isAttached = false;
    return this.#archive;
  }

  close(): void {
    if (this.#isClosed) return;
    // Set before the sides are closed, so a repeated call returns at once.
    this.#isClosed = true;
    this.sessionRepository.close();
    if (this.#isAttached) this.#archive.close();
  }

  /**
   * The session wins when both sides know the id. An id that neither knows goes to the archive,
   * whose answer for a missing conversation is then passed on.
   */
  #holderOf(id: string): ConversationRepository {
    this.#assertOpen();
    return this.sessionRepository.getConversation(id) ? this.sessionRepository : this.#archive;
  }

  #assertOpen(): void {
    if (this.#isClosed) throw new ConversationRepositoryError('closed');
  }
}
