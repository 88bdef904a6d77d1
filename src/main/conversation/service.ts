import { randomUUID } from 'node:crypto';
import type { ConversationListRequest, MessagePageRequest } from '../../shared/channels/conversation.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import {
  type ChatSendResult,
  type ConversationDeleteResult,
  type ConversationDraftResult,
  type ConversationEvent,
  type ConversationFailure,
  type ConversationListPage,
  type ConversationSnapshot,
  type ConversationSource,
  type MessagePage,
  maxChatTextChars,
} from '../../shared/conversation.ts';
import type { Off } from '../../shared/emitter.ts';
import type { AppErrorCode } from '../../shared/errors.ts';
import { type ProactivePrompt, type ProactiveSourceContext, toSourceContext } from '../../shared/proactive.ts';
import type { ChatHistoryMode, Language } from '../../shared/values.ts';
import type { Log } from '../base/log.ts';
import type { ActiveProvider } from '../base/providerRequest.ts';
import type { Port } from '../ports/table.ts';
import { ChatRequest, type ChatRequestGiven } from './chatRequest.ts';
import { buildContextWindow, deriveConversationTitle, type HeardMessage } from './contextWindow.ts';
import { ConversationJournal } from './conversationJournal.ts';
import { type ConversationRepository, ConversationRepositoryError } from './conversationRepository.ts';
import { copyHistory, walkConversations } from './copyConversation.ts';
import { buildMarkdownExport, type MarkdownExport } from './markdownExport.ts';
import { buildProviderMessages } from './prompt.ts';
import type { StreamChat } from './providerStream.ts';
import { toListItem, toMessage } from './windowRecords.ts';

export interface ConversationServiceGiven {
  repository: ConversationRepository;
  getMode: () => ChatHistoryMode;
  resolveProvider: () => ActiveProvider | null;
  getLanguage: () => Language;
  getPersona: (language: Language) => string;
  getPetName: () => string;
  stream: StreamChat;
  /** Called for each message, so that the pet does not start a conversation of its own meanwhile. */
  recordUserChat: (promptId?: string) => void;
  peekProactivePrompt: (promptId: string) => ProactivePrompt | null;
  consumeProactivePrompt: (promptId: string) => void;
  log: Log;
  clock?: Clock;
  createId?: () => string;
  /** Runs something on the next turn of the event loop. */
  defer?: (run: () => void) => void;
}

/** Where a message belongs, and which line of the pet it answers. */
interface SendTarget {
  source: ConversationSource;
  conversationId?: string;
  proactivePromptId?: string;
}

/**
 * The one owner of free chat: it knows the active conversation, runs one request at a time and tells every change as an
 * event with a rising revision.
 */
export class ConversationService implements Partial<Port<'conversation'>> {
  readonly #given: ConversationServiceGiven;
  readonly #clock: Clock;
  readonly #createId: () => string;
  readonly #journal: ConversationJournal;
  #repository: ConversationRepository;
  #draftConversationId: string | null = null;
  #activeRequest: ChatRequest | undefined;
  #isHeld = false;
  #isStopped = false;

  constructor(given: ConversationServiceGiven) {
    this.#given = given;
    this.#clock = given.clock ?? systemClock;
    this.#createId = given.createId ?? randomUUID;
    this.#repository = given.repository;
    this.#journal = new ConversationJournal(this.#repository, given.log);
    this.#markInterrupted(this.#repository);
  }

  getSnapshot(): ConversationSnapshot {
    return {
      revision: this.#journal.revision,
      mode: this.#given.getMode(),
      activeConversationId: this.#journal.activeConversationId,
      draftConversationId: this.#draftConversationId,
      activeRequest: this.#activeRequest?.summary ?? null,
    };
  }

  subscribe(listener: (event: ConversationEvent) => void): Off {
    return this.#journal.subscribe(listener);
  }

  /** Whether sending is refused now. */
  isBusy(): boolean {
    return this.#isHeld || this.#activeRequest !== undefined;
  }

  hasActiveProvider(): boolean {
    return this.#given.resolveProvider() !== null;
  }

  // ---------------------------------------------------------------- the history

  hasConversations(): boolean {
    return this.#repository.listConversations({ limit: 1 }).items.length > 0;
  }

  listConversations(request: ConversationListRequest = {}): ConversationListPage {
    const { items, nextCursor } = this.#repository.listConversations(request);
    return { items: items.map(toListItem), nextCursor };
  }

  getMessages(request: MessagePageRequest): MessagePage {
    const { items, nextBeforeOrdinal } = this.#repository.getMessages(request);
    const growingId = this.#activeRequest?.messageId;
    return { items: items.map((message) => toMessage(message, growingId)), nextBeforeOrdinal };
  }

  getConversationTitle(id: string): string | null {
    const conversation = this.#repository.getConversation(id);
    if (!conversation) throw new ConversationRepositoryError('not-found');
    return conversation.title;
  }

  prepareMarkdownExport(id: string): MarkdownExport {
    return buildMarkdownExport(this.#repository, id, this.#given.getLanguage(), this.#clock.now());
  }

  deleteConversation(id: string): ConversationDeleteResult {
    if (this.#isStopped) return failure('HISTORY_DELETE_FAILED');
    if (this.#activeRequest?.conversationId === id) return failure('CHAT_BUSY');
    if (id === this.#draftConversationId) return failure('CONVERSATION_NOT_FOUND');
    try {
      if (!this.#repository.deleteConversation(id)) return failure('CONVERSATION_NOT_FOUND');
    } catch (error) {
      this.#given.log.logError('conversation.deleteFailed', error);
      const isMissing = error instanceof ConversationRepositoryError && error.code === 'not-found';
      return failure(isMissing ? 'CONVERSATION_NOT_FOUND' : 'HISTORY_DELETE_FAILED');
    }
    if (id === this.#journal.activeConversationId) this.#journal.setActiveConversation(null);
    this.#journal.emit({ type: 'history-changed' });
    this.#given.log.logInfo('conversation.deleted');
    return { ok: true, status: 'deleted', snapshot: this.getSnapshot() };
  }

  clearAllConversations(): ConversationDeleteResult {
    if (this.#isStopped) return failure('HISTORY_DELETE_FAILED');
    if (this.#activeRequest) return failure('CHAT_BUSY');
    try {
      for (const { id } of [...walkConversations(this.#repository)]) {
        if (!this.#repository.deleteConversation(id)) throw new ConversationRepositoryError('storage-failed');
      }
    } catch (error) {
      this.#given.log.logError('conversation.clearFailed', error);
      return failure('HISTORY_DELETE_FAILED');
    }
    this.#draftConversationId = null;
    this.#journal.setActiveConversation(null);
    this.#journal.emit({ type: 'history-changed' });
    return { ok: true, status: 'deleted', snapshot: this.getSnapshot() };
  }

  // -------------------------------------------------- another place for the history

  /** No request can start until the returned function is called. */
  hold(): Off {
    this.#isHeld = true;
    return () => {
      this.#isHeld = false;
    };
  }

  /**
   * Copies the conversations that the target lacks. Returns a function that removes them again; a failed copy does so
   * itself.
   */
  copyHistoryTo(target: ConversationRepository, source = this.#repository): Off {
    if (this.#activeRequest) throw new ConversationRepositoryError('storage-failed');
    const undo = copyHistory(source, target);
    this.#journal.noteActiveConversationIn(target);
    return undo;
  }

  adoptRepository(repository: ConversationRepository, keepActive: boolean, closePrevious = true): void {
    if (this.#activeRequest || this.#isStopped || this.#given.getMode() === 'unasked') {
      throw new ConversationRepositoryError('storage-failed');
    }
    this.#markInterrupted(repository);
    const active = this.#journal.activeConversationIn(repository, keepActive);
    const previous = this.#repository;
    this.#repository = repository;
    this.#draftConversationId = null;
    if (closePrevious) {
      try {
        previous.close();
      } catch (error) {
        this.#given.log.logError('conversation.previousRepositoryCloseFailed', error);
      }
    }
    this.#journal.moveTo(repository, active);
    this.notifyModeChanged();
  }

  notifyModeChanged(): void {
    const mode = this.#given.getMode();
    if (mode !== 'unasked') this.#journal.emit({ type: 'mode-changed', mode });
  }

  // ------------------------------------------------------------------------ chat

  createDraft(): ConversationDraftResult {
    const refusal = this.#refuseStart();
    if (refusal) return failure(refusal);
    const conversationId = this.#createId();
    this.#draftConversationId = conversationId;
    this.#journal.setActiveConversation(conversationId, true);
    return { ok: true, conversationId };
  }

  send(text: string, options: Omit<SendTarget, 'source'> = {}): ChatSendResult {
    return this.#send(text, { ...options, source: 'desktop' });
  }

  sendFromChannel(text: string, options: Omit<SendTarget, 'proactivePromptId'>): ChatSendResult {
    return this.#send(text, options);
  }

  /** Lets the pet introduce itself. Neither prompt nor reply is stored. */
  introduce(prompt: string): ChatSendResult {
    const content = prompt.trim();
    const refusal = this.#refuseStart(content);
    if (refusal) return failure(refusal);
    const provider = this.#given.resolveProvider();
    if (!provider) return failure('NO_ACTIVE_PROVIDER');
    const messages = this.#buildPrompt([spoken(content)], provider, null, 'desktop');
    return this.#start({ id: this.#createId(), kind: 'introduction', source: 'desktop', provider, messages });
  }

  cancel(requestId: string): boolean {
    return this.#activeRequest?.id === requestId && this.#activeRequest.cancel();
  }

  /** `close` decides what happens to the repository. */
  shutdown(close = (repository: ConversationRepository) => repository.close()): void {
    if (this.#isStopped) return;
    this.#isStopped = true;
    this.#activeRequest?.interrupt();
    this.#draftConversationId = null;
    this.#journal.close();
    close(this.#repository);
  }

  #send(input: string, { source, conversationId, proactivePromptId }: SendTarget): ChatSendResult {
    const text = input.trim();
    const refusal = this.#refuseStart(text);
    if (refusal) return failure(refusal);
    const known = conversationId ?? (source === 'desktop' ? this.#journal.activeConversationId : null);
    const id = known ?? this.#createId();
    const requestId = this.#createId();
    let request: Pick<ChatRequestGiven, 'target' | 'provider' | 'messages'>;
    try {
      const conversation = this.#repository.getConversation(id);
      if (!conversation && known !== null && id !== this.#draftConversationId) return failure('CONVERSATION_NOT_FOUND');
      if (conversation && source === 'wechat' && conversation.source !== source) {
        return failure('CONVERSATION_NOT_FOUND');
      }
      if (conversation && !this.#repository.isConversationWritable(id)) return failure('HISTORY_DISABLED');
      const provider = this.#given.resolveProvider();
      if (!provider) return failure('NO_ACTIVE_PROVIDER');

      this.#given.recordUserChat(proactivePromptId);
      const answered = proactivePromptId === undefined ? null : this.#given.peekProactivePrompt(proactivePromptId);
      const sourceContext = answered ? toSourceContext(answered) : undefined;
      const history = conversation ? this.#repository.getMessages({ conversationId: id }).items : [];
      const messages = this.#buildPrompt([...history, spoken(text, sourceContext)], provider, answered, source);
      // The clock may have been set back since the last message.
      const createdAt = Math.max(this.#clock.now(), conversation?.updatedAt ?? 0);
      const messageId = this.#createId();
      this.#repository.appendTurn({
        conversationId: id,
        newConversation: conversation ? undefined : { title: deriveConversationTitle(text), createdAt, source },
        user: { id: this.#createId(), content: text, createdAt, sourceContext },
        assistant: { id: messageId, requestId, providerId: provider.id, model: provider.model, createdAt },
      });
      if (answered) this.#given.consumeProactivePrompt(answered.id);
      request = { target: { conversationId: id, messageId, createdAt }, provider, messages };
    } catch (error) {
      this.#given.log.logError('conversation.sendFailed', error);
      return failure(mapRepositoryErrorToChatCode(error));
    }
    if (source === 'desktop') {
      this.#draftConversationId = null;
      this.#journal.setActiveConversation(id);
    } else this.#journal.emit({ type: 'history-changed' });
    return this.#start({ ...request, id: requestId, kind: 'chat', source });
  }

  /** Returns why a request cannot start, or undefined. */
  #refuseStart(text?: string): AppErrorCode | undefined {
    if (this.#isStopped) return 'CHAT_FAILED';
    if (this.isBusy()) return 'CHAT_BUSY';
    if (text !== undefined && (!text || text.length > maxChatTextChars)) return 'INVALID_CHAT_REQUEST';
    return undefined;
  }

  #buildPrompt(
    messages: HeardMessage[],
    asked: ActiveProvider,
    answered: ProactivePrompt | null,
    source: ConversationSource,
  ) {
    const { getLanguage, getPersona, getPetName } = this.#given;
    const language = getLanguage();
    const character = { language, persona: getPersona(language), name: getPetName() };
    return buildProviderMessages(character, buildContextWindow(messages, asked), answered, source);
  }

  #start(given: Pick<ChatRequestGiven, 'id' | 'kind' | 'source' | 'target' | 'provider' | 'messages'>): ChatSendResult {
    const { stream, log, defer = setImmediate } = this.#given;
    const request = new ChatRequest({
      ...given,
      stream,
      updateMessage: (update) => this.#repository.updateAssistantMessage(update),
      emit: (change) => this.#journal.emit(change),
      persistRevision: () => this.#journal.persistRevision(),
      release: () => {
        this.#activeRequest = undefined;
      },
      clock: this.#clock,
      log,
    });
    this.#activeRequest = request;
    this.#journal.emit({ type: 'request-started', request: request.summary });
    const messageCount = given.messages.length - 1;
    log.logInfo('chat.started', { providerId: given.provider.id, messageCount, requestKind: given.kind });
    // Deferred, so that the caller has the request's id before the first piece of the reply comes.
    defer(() => void request.run());
    return { ok: true, requestId: request.id, conversationId: request.conversationId };
  }

  /** Replies that an earlier run left unfinished will not go on. */
  #markInterrupted(repository: ConversationRepository): void {
    try {
      const newest = repository.listConversations({ limit: 1 }).items[0]?.updatedAt ?? 0;
      repository.markIncompleteAsInterrupted(Math.max(this.#clock.now(), newest));
    } catch (error) {
      this.#given.log.logError('conversation.markInterruptedFailed', error);
    }
  }
}

const failure = (code: AppErrorCode): ConversationFailure => ({ ok: false, error: { code } });

function mapRepositoryErrorToChatCode(error: unknown): AppErrorCode {
  const code = error instanceof ConversationRepositoryError ? error.code : undefined;
  if (code === 'not-found') return 'CONVERSATION_NOT_FOUND';
  return code === 'invalid-input' ? 'INVALID_CHAT_REQUEST' : 'HISTORY_WRITE_FAILED';
}

const spoken = (content: string, sourceContext: ProactiveSourceContext | null = null): HeardMessage => ({
  ...{ role: 'user', origin: 'user', status: 'complete' },
  ...{ content, sourceContext },
});
