import type { ConversationChange, ConversationEvent } from '../../shared/conversation.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import type { Log } from '../base/log.ts';
import type { ConversationRepository } from './conversationRepository.ts';

const serviceRevisionKey = 'service_revision';
const activeConversationKey = 'active_conversation_id';

/** Publishes events with a rising revision. Stores the revision and the active conversation for the next run. */
export class ConversationJournal {
  readonly #log: Log;
  #listeners = new Emitter<{ event: [ConversationEvent] }>();
  #repository: ConversationRepository;
  #revision: number;
  #activeConversationId: string | null;

  constructor(repository: ConversationRepository, log: Log) {
    this.#log = log;
    this.#repository = repository;
    const revision = Number(repository.getMetadata(serviceRevisionKey) ?? 0);
    this.#revision = Number.isSafeInteger(revision) && revision > 0 ? revision : 0;
    this.#activeConversationId = readActiveConversation(repository);
  }

  get revision(): number {
    return this.#revision;
  }

  get activeConversationId(): string | null {
    return this.#activeConversationId;
  }

  subscribe(listener: (event: ConversationEvent) => void): Off {
    return this.#listeners.on('event', listener);
  }

  emit(change: ConversationChange): void {
    this.#revision += 1;
    this.#listeners.emit('event', { ...change, revision: this.#revision });
    // Pieces of a reply come too often to be stored each time.
    if (change.type !== 'request-chunk') this.persistRevision();
  }

  /** A draft is not stored as active, since the next run would not find it. */
  setActiveConversation(id: string | null, isDraft = false): void {
    const isChanged = id !== this.#activeConversationId;
    this.#activeConversationId = id;
    if (!isDraft) this.#persistMetadata(activeConversationKey, id);
    if (isChanged) this.emit({ type: 'active-conversation-changed', conversationId: id });
  }

  /** Which conversation will be active after a move to `repository`. */
  activeConversationIn(repository: ConversationRepository, keepsActive: boolean): string | null {
    const current = this.#activeConversationId;
    const isKept = keepsActive && current !== null && repository.getConversation(current) !== null;
    return isKept ? current : readActiveConversation(repository);
  }

  moveTo(repository: ConversationRepository, activeConversationId: string | null): void {
    this.#repository = repository;
    this.setActiveConversation(activeConversationId);
  }

  /** Lets a copy of the history open with the same active conversation. */
  noteActiveConversationIn(copy: ConversationRepository): void {
    const active = this.#activeConversationId;
    if (active && copy.getConversation(active)) copy.setMetadata(activeConversationKey, active);
  }

  persistRevision(): void {
    this.#persistMetadata(serviceRevisionKey, String(this.#revision));
  }

  close(): void {
    this.persistRevision();
    this.#listeners = new Emitter();
  }

  #persistMetadata(key: string, value: string | null): void {
    try {
      // Equal values are skipped, since each write waits for the disk.
      if (this.#repository.getMetadata(key) !== value) this.#repository.setMetadata(key, value);
    } catch (error) {
      this.#log.logError('conversation.metadataWriteFailed', error, { key });
    }
  }
}

function readActiveConversation(repository: ConversationRepository): string | null {
  const id = repository.getMetadata(activeConversationKey);
  return id && repository.getConversation(id) ? id : null;
}
