import type { HistoryModeRequest } from '../../shared/channels/conversation.ts';
import type {
  ConversationFailure,
  HistoryClearResult,
  HistoryDisableAndClearResult,
  HistoryModeResult,
  HistoryStorageState,
  HistoryStorageStatus,
  TemporaryFallbackResult,
} from '../../shared/conversation.ts';
import type { Off } from '../../shared/emitter.ts';
import type { AppErrorCode } from '../../shared/errors.ts';
import type { ChatHistoryMode } from '../../shared/values.ts';
import { KeyringError } from '../base/keyring.ts';
import type { Log } from '../base/log.ts';
import { SerialQueue } from '../base/serialQueue.ts';
import type { Port } from '../ports/table.ts';
import type { ConversationRepository } from './conversationRepository.ts';
import { walkConversations } from './copyConversation.ts';
import type { EncryptedHistoryHandle } from './encryptedHistory.ts';
import { MemoryConversationRepository } from './memoryConversationRepository.ts';
import type { ConversationService } from './service.ts';
import { SessionArchiveRepository } from './sessionArchiveRepository.ts';
import type { TemporaryConversations } from './temporaryConversations.ts';

export interface HistoryStorageControllerGiven {
  service: ConversationService;
  getMode: () => ChatHistoryMode;
  setMode: (mode: Exclude<ChatHistoryMode, 'unasked'>) => void;
  openEncrypted: () => Promise<EncryptedHistoryHandle>;
  resetEncrypted: () => Promise<EncryptedHistoryHandle>;
  deleteEncrypted: () => void;
  hasEncryptedFiles: () => boolean;
  /** Whether secrets can be read without asking the user. */
  isSecretStoreOpen: () => boolean;
  getEncryptedSize: () => number;
  initialState: HistoryStorageState;
  initialEncryptedHandle: EncryptedHistoryHandle | null;
  initialSessionArchive: SessionArchiveRepository | null;
  temporary: Pick<TemporaryConversations, 'leave'>;
  logError: Log['logError'];
}

/**
 * Switches between saved and temporary conversations. Its operations run one at a time, and no request to the model can
 * start meanwhile.
 */
export class HistoryStorageController implements Partial<Port<'conversation'>> {
  readonly #given: HistoryStorageControllerGiven;
  readonly #service: ConversationService;
  readonly #queue = new SerialQueue();
  #state: HistoryStorageState;
  /** Open while the saved history is in use; its key is in memory exactly as long. */
  #encryptedHandle: EncryptedHistoryHandle | null;
  #sessionArchive: SessionArchiveRepository | null;
  /** A history that was locked at the start gets one more try. Already resolved when none is needed. */
  #secondTry: Promise<unknown> | undefined;
  #isStopped = false;

  constructor(given: HistoryStorageControllerGiven) {
    this.#given = given;
    this.#service = given.service;
    this.#state = given.initialState;
    if (given.initialState !== 'locked') this.#secondTry = Promise.resolve();
    this.#encryptedHandle = given.initialEncryptedHandle;
    this.#sessionArchive = given.initialSessionArchive;
  }

  getStatus(): HistoryStorageStatus {
    const { getMode, hasEncryptedFiles, getEncryptedSize } = this.#given;
    const saved = this.#encryptedHandle?.repository;
    const hasFiles = saved !== undefined || hasEncryptedFiles();
    return {
      mode: getMode(),
      state: this.#state,
      archiveState: saved ? 'ready' : hasFiles ? 'locked' : 'none',
      hasSessionHistory:
        tell(() => this.#sessionArchive?.hasSessionConversations() ?? this.#service.hasConversations()) ?? false,
      savedConversationCount: saved ? tell(() => countConversations(saved)) : hasFiles ? null : 0,
      savedBytes: getEncryptedSize(),
    };
  }

  /**
   * Called before each message: the user may have unlocked the system's secret store for it, so that the history opens
   * too.
   */
  async openLate(): Promise<void> {
    if (!this.#secondTry && this.#given.isSecretStoreOpen()) {
      this.#secondTry = this.#inTurn('CHAT_FAILED', () => {
        const isUnused = !this.#service.hasConversations() && !this.#service.getSnapshot().draftConversationId;
        const isWanted = this.#state === 'locked' && this.#given.getMode() === 'encrypted';
        return isUnused && isWanted ? this.#save(false) : this.#success();
      });
    }
    await this.#secondTry;
  }

  setMode({ mode, importCurrentSession = false }: HistoryModeRequest): Promise<HistoryModeResult> {
    return this.#inTurn('CHAT_FAILED', () => {
      if (mode === 'encrypted') return this.#save(importCurrentSession);
      return this.#given.getMode() === 'encrypted'
        ? failure('HISTORY_DISABLED')
        : this.#keepForSession('conversation.historyModeWriteFailed');
    });
  }

  /** Stops saving. Saved conversations can still be read and deleted. */
  disablePreservingHistory(): Promise<HistoryModeResult> {
    return this.#inTurn('CHAT_FAILED', () => {
      const { getMode, setMode } = this.#given;
      if (getMode() !== 'encrypted') return this.#success();
      const saved = this.#state === 'ready' && this.#encryptedHandle?.repository;
      if (!saved) return this.#keepForSession('conversation.historyDisableFailed');
      const archive = new SessionArchiveRepository(new MemoryConversationRepository(), saved);
      try {
        setMode('session');
        this.#service.adoptRepository(archive, false, false);
      } catch (error) {
        this.#restoreMode('encrypted', 'conversation.historyDisableRollbackFailed');
        archive.releaseArchive();
        archive.close();
        return this.#fail('HISTORY_WRITE_FAILED', 'conversation.historyDisableFailed', error);
      }
      this.#sessionArchive = archive;
      this.#state = 'session';
      return this.#success();
    });
  }

  disableAndClear(): Promise<HistoryDisableAndClearResult> {
    return this.#inTurn('HISTORY_DELETE_FAILED', () => this.#disableAndClear());
  }

  clearAll(): Promise<HistoryClearResult> {
    return this.#inTurn('HISTORY_DELETE_FAILED', async () => {
      if (this.#given.getMode() === 'encrypted') return this.#startAfresh();
      const hasSaved = this.#encryptedHandle !== null || this.#given.hasEncryptedFiles();
      const result = hasSaved ? this.#disableAndClear() : this.#service.clearAllConversations();
      return result.ok ? { ...this.#success(), status: 'cleared' } : result;
    });
  }

  /** For a history that cannot be written: the chat goes on in memory, and the files stay. */
  useTemporaryFallback(): Promise<TemporaryFallbackResult> {
    return this.#inTurn('CHAT_FAILED', () => {
      if (this.#given.getMode() !== 'encrypted' || this.#state !== 'ready') return failure('HISTORY_LOCKED');
      try {
        this.#detach();
      } catch (error) {
        return this.#fail('HISTORY_WRITE_FAILED', 'conversation.historyTemporaryFallbackFailed', error);
      }
      this.#state = 'locked';
      return { ...this.#success(), status: 'enabled' };
    });
  }

  /** Does not wait for a running operation, which may hang in the system's secret storage and changes nothing more. */
  shutdown(): void {
    if (this.#isStopped) return;
    this.#isStopped = true;
    try {
      this.#service.shutdown((repository) => {
        this.#given.temporary.leave(repository);
        repository.close();
      });
    } finally {
      this.#forgetKey();
    }
  }

  async #save(importsSession: boolean): Promise<HistoryModeResult> {
    const { getMode, setMode, openEncrypted } = this.#given;
    const previousMode = getMode();
    if (previousMode === 'encrypted' && this.#state === 'ready') return this.#success();
    // After saving was stopped, the saved history may still be open for reading.
    const archive = previousMode === 'session' && this.#encryptedHandle ? this.#sessionArchive : null;
    let handle = archive && this.#encryptedHandle;
    if (!handle) {
      try {
        handle = await openEncrypted();
      } catch (error) {
        this.#state = 'locked';
        const isUnavailable = error instanceof KeyringError && error.reason === 'safe-storage-unavailable';
        const code = isUnavailable ? 'HISTORY_ENCRYPTION_UNAVAILABLE' : 'HISTORY_LOCKED';
        return this.#fail(code, 'conversation.historyUnlockFailed', error);
      }
    }
    let removeCopies: Off = () => {};
    try {
      if (this.#isStopped) throw new Error('The application went away meanwhile');
      if (importsSession) removeCopies = this.#service.copyHistoryTo(handle.repository, archive?.sessionRepository);
      if (previousMode !== 'encrypted') setMode('encrypted');
      this.#service.adoptRepository(handle.repository, importsSession, !archive);
    } catch (error) {
      this.#attempt('conversation.historyImportRollbackFailed', removeCopies);
      if (previousMode === 'session') this.#restoreMode('session', 'conversation.historyReenableRollbackFailed');
      // Nothing is saved now, and the windows must say so.
      if (getMode() === 'encrypted') this.#state = 'locked';
      if (!archive) this.#close(handle);
      const event = archive ? 'conversation.historyReenableFailed' : 'conversation.historyEnableFailed';
      return this.#fail('HISTORY_WRITE_FAILED', event, error);
    }
    if (archive) {
      archive.releaseArchive();
      archive.close();
    } else this.#encryptedHandle?.destroyKey();
    this.#use(handle);
    return this.#success();
  }

  /** Conversations last only as long as this run. */
  #keepForSession(event: string): HistoryModeResult {
    try {
      this.#given.setMode('session');
    } catch (error) {
      return this.#fail('HISTORY_WRITE_FAILED', event, error);
    }
    this.#state = 'session';
    this.#service.notifyModeChanged();
    return this.#success();
  }

  #disableAndClear(): HistoryDisableAndClearResult {
    const { getMode, setMode, deleteEncrypted } = this.#given;
    try {
      if (getMode() !== 'session') setMode('session');
    } catch (error) {
      return this.#fail('HISTORY_WRITE_FAILED', 'conversation.historyDisableModeWriteFailed', error);
    }
    this.#state = 'session';
    try {
      this.#detach();
      deleteEncrypted();
    } catch (error) {
      return this.#fail('HISTORY_DELETE_FAILED', 'conversation.historyDisableAndClearFailed', error);
    }
    return { ...this.#success(), status: 'disabled-and-cleared' };
  }

  /** Replaces the whole folder. Without the old key no remnant of the old history can be read. */
  async #startAfresh(): Promise<HistoryClearResult> {
    const previousState = this.#state;
    this.#state = 'locked';
    try {
      this.#detach();
    } catch (error) {
      this.#state = previousState;
      return this.#fail('HISTORY_DELETE_FAILED', 'conversation.historyClearDetachFailed', error);
    }
    let handle: EncryptedHistoryHandle;
    try {
      handle = await this.#given.resetEncrypted();
    } catch (error) {
      return this.#fail('HISTORY_DELETE_FAILED', 'conversation.historyClearFailed', error);
    }
    try {
      this.#service.adoptRepository(handle.repository, false);
    } catch (error) {
      this.#close(handle);
      return this.#fail('HISTORY_DELETE_FAILED', 'conversation.historyClearAdoptFailed', error);
    }
    this.#use(handle);
    return { ...this.#success(), status: 'cleared' };
  }

  #use(handle: EncryptedHistoryHandle): void {
    this.#encryptedHandle = handle;
    this.#sessionArchive = null;
    this.#state = 'ready';
    this.#secondTry = Promise.resolve();
  }

  /** Closes the saved history and goes on with an empty one in memory. */
  #detach(): void {
    this.#service.adoptRepository(new MemoryConversationRepository(), false);
    this.#forgetKey();
  }

  #forgetKey(): void {
    this.#encryptedHandle?.destroyKey();
    this.#encryptedHandle = null;
    this.#sessionArchive = null;
  }

  #close({ repository, destroyKey }: EncryptedHistoryHandle): void {
    this.#attempt('conversation.historyCloseFailed', () => repository.close());
    destroyKey();
  }

  #restoreMode(mode: Exclude<ChatHistoryMode, 'unasked'>, event: string): void {
    if (this.#given.getMode() !== mode) this.#attempt(event, () => this.#given.setMode(mode));
  }

  #attempt(event: string, step: () => void): void {
    try {
      step();
    } catch (error) {
      this.#given.logError(event, error);
    }
  }

  #inTurn<Result>(
    whenStopped: AppErrorCode,
    operation: () => Result | Promise<Result>,
  ): Promise<Result | ConversationFailure> {
    return this.#queue.run(async () => {
      if (this.#isStopped) return failure(whenStopped);
      if (this.#service.isBusy()) return failure('CHAT_BUSY');
      const release = this.#service.hold();
      try {
        return await operation();
      } finally {
        release();
      }
    });
  }

  #success() {
    return { ok: true, snapshot: this.#service.getSnapshot(), storage: this.getStatus() } as const;
  }

  #fail(code: AppErrorCode, event: string, error: unknown): ConversationFailure {
    this.#given.logError(event, error);
    return failure(code);
  }
}

const failure = (code: AppErrorCode): ConversationFailure => ({ ok: false, error: { code } });

const countConversations = (repository: ConversationRepository): number => [...walkConversations(repository)].length;

/** Returns null when a damaged history throws: the user must still be able to clear it. */
function tell<Answer>(ask: () => Answer): Answer | null {
  try {
    return ask();
  } catch {
    return null;
  }
}
