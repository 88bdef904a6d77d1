import type { ReminderStorageStatus } from '../../../shared/reminders.ts';
import type { SafeStorage } from '../../../shell/desktop.ts';
import type { Disk } from '../../base/disk.ts';
import { Keyring, KeyringError, type KeyringReason } from '../../base/keyring.ts';
import type { SecretStorage } from '../../base/secretStorage.ts';
import { StoreFolder } from '../../base/storeFolder.ts';
import type { RepositoryOptions } from './occurrenceRepository.ts';
import { ReminderRepositoryError } from './records.ts';
import { ReminderRepository } from './reminderRepository.ts';
import { ReminderTextCipher } from './reminderTextCipher.ts';

class ReminderKeyringError extends KeyringError {
  override readonly name = 'ReminderKeyringError';

  constructor(reason: KeyringReason, cause?: unknown) {
    super('提醒密钥环错误：', reason, cause);
  }
}

interface ReminderStoreHandle {
  repository: ReminderRepository;
  /** The repository does not do it when it closes. */
  destroyKey(): void;
}

export interface ReminderStoreOptions extends Omit<RepositoryOptions, 'path'> {
  /** The reminders' own folder. */
  directory: string;
  secrets: SecretStorage & Pick<SafeStorage, 'isOpen'>;
  now: () => number;
  /** Takes why the store stays shut. */
  onLocked: (error: unknown) => void;
  /** The store was locked at the start and is open now. */
  onUnlocked: () => void;
  disk?: Disk | undefined;
}

/** The store, made on the way where there is none. Two calls for the same folder must not overlap. */
async function openReminderStore(folder: StoreFolder, options: ReminderStoreOptions): Promise<ReminderStoreHandle> {
  const keyring = new Keyring({
    ...options,
    folder,
    storage: options.secrets,
    maxKeys: 1,
    createCrypto: (key) => new ReminderTextCipher(key),
    fail: (reason, cause) => new ReminderKeyringError(reason, cause),
  });
  const unlocked = await keyring.unlock();
  if (unlocked.status === 'locked') throw new ReminderKeyringError(unlocked.reason);
  const key = unlocked.status === 'ready' ? unlocked.keyring : await keyring.create();
  try {
    const repository = new ReminderRepository({ ...options, path: folder.databasePath, cipher: key.crypto });
    return { repository, destroyKey: () => key.destroy() };
  } catch (error) {
    key.destroy();
    throw error;
  }
}

/** The store of the running feature. Who never made a reminder has none, and is asked for no password. */
export class ReminderStorage {
  readonly #options: ReminderStoreOptions;
  readonly #folder: StoreFolder;
  #state: ReminderStorageStatus['state'] = 'missing';
  #handle: ReminderStoreHandle | undefined;
  #creation: Promise<ReminderRepository> | undefined;
  #late: Promise<void> | undefined;
  #isOver = false;

  private constructor(options: ReminderStoreOptions) {
    this.#options = options;
    this.#folder = new StoreFolder(options.directory, 'reminders.sqlite3', options.disk);
  }

  static async initialize(options: ReminderStoreOptions): Promise<ReminderStorage> {
    const storage = new ReminderStorage(options);
    if (storage.#folder.hasStore()) {
      try {
        await storage.#open();
      } catch (error) {
        storage.#state = 'locked';
        options.onLocked(error);
      }
    }
    return storage;
  }

  getStatus(): ReminderStorageStatus {
    return { state: this.#state };
  }

  /** Never makes one. */
  getRepository(): ReminderRepository | null {
    return this.#handle?.repository ?? null;
  }

  /** Opens a store that was locked at the start, if that is possible now without asking the user. */
  async openLate(): Promise<void> {
    if (this.#state !== 'locked') return;
    this.#late ??= this.#tryAgain().finally(() => {
      this.#late = undefined;
    });
    await this.#late;
  }

  /** Makes the store with the first reminder. */
  async ensureRepository(): Promise<ReminderRepository> {
    await this.openLate();
    if (this.#handle) return this.#handle.repository;
    if (this.#state === 'locked') throw new Error('REMINDER_STORAGE_LOCKED');
    this.#creation ??= this.#create().finally(() => {
      this.#creation = undefined;
    });
    return this.#creation;
  }

  shutdown(): void {
    this.#isOver = true;
    const handle = this.#handle;
    this.#handle = undefined;
    try {
      handle?.repository.close();
    } finally {
      handle?.destroyKey();
    }
  }

  async #tryAgain(): Promise<void> {
    const { secrets, onUnlocked } = this.#options;
    if (!(await secrets.isOpen()) || this.#isOver) return;
    try {
      await this.#open();
    } catch {
      // Why it stays shut was told at the start.
      return;
    }
    onUnlocked();
  }

  async #create(): Promise<ReminderRepository> {
    const isNew = !this.#folder.hasStore();
    try {
      return await this.#open();
    } catch (error) {
      if (isNew) this.#takeBack();
      throw error;
    }
  }

  /** Nothing stays of a store that did not come about. */
  #takeBack(): void {
    const { onLateFailure } = this.#options;
    try {
      this.#folder.deleteAll(onLateFailure);
    } catch (error) {
      onLateFailure(error);
    }
  }

  async #open(): Promise<ReminderRepository> {
    const handle = await openReminderStore(this.#folder, this.#options);
    this.#handle = handle;
    this.#state = 'ready';
    // The user may take long to open the secret store, and quit instead.
    if (this.#isOver) {
      this.shutdown();
      throw new ReminderRepositoryError('closed');
    }
    return handle.repository;
  }
}
