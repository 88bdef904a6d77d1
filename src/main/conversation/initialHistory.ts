import type { HistoryStorageState } from '../../shared/conversation.ts';
import type { ChatHistoryMode } from '../../shared/values.ts';
import type { Log } from '../base/log.ts';
import type { ConversationRepository } from './conversationRepository.ts';
import type { EncryptedHistoryHandle } from './encryptedHistory.ts';
import { SessionArchiveRepository } from './sessionArchiveRepository.ts';
import type { TemporaryConversations } from './temporaryConversations.ts';

/** What the chat starts with. */
export interface InitialHistory {
  repository: ConversationRepository;
  state: HistoryStorageState;
  encryptedHandle: EncryptedHistoryHandle | null;
  sessionArchive: SessionArchiveRepository | null;
}

/** Never throws: a history that cannot be opened is locked, and the chat goes on in memory. */
export async function openInitialHistory(given: {
  mode: ChatHistoryMode;
  openEncrypted: () => Promise<EncryptedHistoryHandle>;
  hasEncryptedFiles: () => boolean;
  temporary: TemporaryConversations;
  logError: Log['logError'];
}): Promise<InitialHistory> {
  const { mode, openEncrypted, logError } = given;
  const session = given.temporary.take();
  const withoutHistory = { repository: session, encryptedHandle: null, sessionArchive: null };
  const isSession = mode === 'session';
  if (mode === 'unasked' || (isSession && !given.hasEncryptedFiles())) return { ...withoutHistory, state: mode };
  try {
    const encryptedHandle = await openEncrypted();
    if (!isSession) {
      return { repository: encryptedHandle.repository, state: 'ready', encryptedHandle, sessionArchive: null };
    }
    const sessionArchive = new SessionArchiveRepository(session, encryptedHandle.repository);
    return { repository: sessionArchive, state: 'session', encryptedHandle, sessionArchive };
  } catch (error) {
    logError(isSession ? 'conversation.historyArchiveUnlockFailed' : 'conversation.historyUnlockFailed', error);
    return { ...withoutHistory, state: isSession ? 'session' : 'locked' };
  }
}
