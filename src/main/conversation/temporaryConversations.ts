import type { ConversationRepository } from './conversationRepository.ts';
import { MemoryConversationRepository } from './memoryConversationRepository.ts';
import { SessionArchiveRepository } from './sessionArchiveRepository.ts';

/** Conversations that are not saved: they end with the application, not with a chat that is switched off and on. */
export class TemporaryConversations {
  #left: MemoryConversationRepository | undefined;

  /** Returns what the last chat left, or an empty repository. */
  take(): MemoryConversationRepository {
    const left = this.#left ?? new MemoryConversationRepository();
    this.#left = undefined;
    return left;
  }

  /** Keeps the unsaved conversations when the chat ends. */
  leave(repository: ConversationRepository): void {
    const session = repository instanceof SessionArchiveRepository ? repository.sessionRepository : repository;
    if (session instanceof MemoryConversationRepository) this.#left = session.moveOut();
  }
}
