/*
 * Builds the chat service together with the controller that manages where its conversations are
 * kept. Everything that opens, resets, deletes or measures the encrypted history is bound here to
 * one folder below the user data directory. The initial history has to be opened first: the
 * service takes its repository, the controller its state, encrypted handle and session archive.
 * Both share the same store for temporary conversations. If either constructor throws, the opened
 * history is released before the error goes on.
 */
import { join } from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { ChatHistoryMode } from '../../shared/values.ts';
import type { SafeStorage } from '../../shell/desktop.ts';
import type { SecretStorage } from '../base/secretStorage.ts';
import type { ConversationRuntimeBundle } from './conversationAdapter.ts';
import {
  deleteEncryptedHistoryFiles,
  hasEncryptedHistoryFiles,
  measureEncryptedHistoryBytes,
  openEncryptedHistory,
  resetEncryptedHistory,
} from './encryptedHistory.ts';
import { HistoryStorageController } from './historyStorageController.ts';
import { openInitialHistory } from './initialHistory.ts';
import { ConversationService, type ConversationServiceGiven } from './service.ts';
import { TemporaryConversations } from './temporaryConversations.ts';

/**
 * The repository is left out because the stored mode decides it here, and the clock becomes
 * optional.
 */
export interface ConversationRuntimeGiven extends Omit<ConversationServiceGiven, 'repository' | 'clock'> {
  userDataDirectory: string;
  /** The system's secret storage. */
  storage: SecretStorage & Pick<SafeStorage, 'isEncryptionAvailable'>;
  /**
   * The type rules out 'unasked', so the mode cannot be put back to that value through this
   * callback.
   */
  setMode: (mode: Exclude<ChatHistoryMode, 'unasked'>) => void;
  /** Keeps unsaved conversations while the chat is switched off and on. */
  temporary?: TemporaryConversations;
  clock?: Clock;
}

/** Opens the history that the user chose and puts the chat on it. */
export async function createConversationRuntime(given: ConversationRuntimeGiven): Promise<ConversationRuntimeBundle> {
  const { getMode, setMode, log, clock = systemClock, temporary = new TemporaryConversations() } = given;
  // Calls through the log object, so that the function can be handed on without losing its `this`.
  const logError: typeof log.logError = (event, error, details) => log.logError(event, error, details);
  const directory = join(given.userDataDirectory, 'chat');
  const history = {
    directory,
    storage: given.storage,
    now: () => clock.now(),
    onLateFailure: (error: unknown) => logError('conversation.historyUpkeepFailed', error),
  };
  const openEncrypted = () => openEncryptedHistory(history);
  const hasEncryptedFiles = () => hasEncryptedHistoryFiles(directory);
  // Stands before the try: when this rejects, there is no repository here to close.
  const initial = await openInitialHistory({ mode: getMode(), openEncrypted, hasEncryptedFiles, temporary, logError });
  try {
    // The two later properties override the spread, which may carry an undefined clock.
    const service = new ConversationService({ ...given, repository: initial.repository, clock });
    const storage = new HistoryStorageController({
      service,
      getMode,
      setMode,
      openEncrypted,
      resetEncrypted: () => resetEncryptedHistory(history),
      deleteEncrypted: () => deleteEncryptedHistoryFiles(history),
      hasEncryptedFiles,
      isSecretStoreOpen: () => given.storage.isEncryptionAvailable(),
      getEncryptedSize: () => measureEncryptedHistoryBytes(directory),
      initialState: initial.state,
      initialEncryptedHandle: initial.encryptedHandle,
      initialSessionArchive: initial.sessionArchive,
      temporary,
      logError,
    });
    return { service, storage };
  } catch (error) {
    try {
      initial.repository.close();
    } finally {
      // In a finally, so that the key is destroyed even when closing the repository throws.
      initial.encryptedHandle?.destroyKey();
    }
    throw error;
  }
}
