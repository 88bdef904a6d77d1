import { AppError } from '../../../shared/errors.ts';
import type { ReminderStorageStatus } from '../../../shared/reminders.ts';
import type { SafeStorage } from '../../../shell/desktop.ts';
import type { Disk } from '../../base/disk.ts';
import { Keyring, KeyringError, type OpenedStore } from '../../base/keyring.ts';
import type { SecretStorage } from '../../base/secretStorage.ts';
import { StoreFolder } from '../../base/storeFolder.ts';
import type { OccurrenceRepositoryGiven } from './occurrenceRepository.ts';
import { ReminderRepositoryError } from './records.ts';
import { ReminderRepository } from './reminderRepository.ts';
import { ReminderTextCipher } from './reminderTextCipher.ts';

export interface ReminderStorageGiven extends Omit<OccurrenceRepositoryGiven, 'path'> {
  /** The reminders' own folder. */
  directory: string;
  secrets: SecretStorage & Pick<SafeStorage, 'isOpen'>;
  now: () => number;
  /** Called with the reason when the store cannot be opened at the start. */
  onLocked: (error: unknown) => void;
  /** Called when a store that was locked at the start has been opened. */
  onUnlocked: () => void;
  disk?: Disk | undefined;
}

/**
 * Opens the reminders' store. It is created with the first reminder, so that users without reminders are never asked
 * for the password of the system's secret store.
 */
export class ReminderStorage {
  readonly #given: ReminderStorageGiven;
  readonly #folder: StoreFolder;
  #state: ReminderStorageStatus['state'] = 'missing';
  #handle: OpenedStore<ReminderRepository> | undefined;
  #creation: Promise<ReminderRepository> | undefined;
  #late: Promise<void> | undefined;
  #isOver = false;

  private constructor(given: ReminderStorageGiven) {
    this.#given = given;
    this.#folder = new StoreFolder(given.directory, 'reminders.sqlite3', given.disk);
  }

  static async initialize(given: ReminderStorageGiven): Promise<ReminderStorage> {
    const storage = new ReminderStorage(given);
    if (storage.#folder.hasStore()) {
      try {
        await storage.#open();
      } catch (error) {
        storage.#state = 'locked';
        given.onLocked(error);
      }
    }
    return storage;
  }

  getStatus(): ReminderStorageStatus {
    return { state: this.#state };
  }

  /** Null while no store is open. Does not create one. */
  getRepository(): ReminderRepository | null {
    return this.#handle?.repository ?? null;
  }

  /** Throws the error that the windows show when no store is open. */
  requireRepository(): ReminderRepository {
    const repository = this.getRepository();
    if (repository) return repository;
    throw new AppError(this.#state === 'locked' ? 'REMINDER_STORAGE_LOCKED' : 'REMINDER_NOT_FOUND');
  }

  /** Opens a store that was locked at the start, if that is possible now without asking the user. */
  async openLate(): Promise<void> {
    if (this.#state !== 'locked') return;
    this.#late ??= this.#tryAgain().finally(() => {
      this.#late = undefined;
    });
    await this.#late;
  }

  /** Creates the store with the first reminder. */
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
    const { secrets, onUnlocked } = this.#given;
    if (!(await secrets.isOpen()) || this.#isOver) return;
    try {
      await this.#open();
    } catch {
      // `onLocked` has reported the reason at the start.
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

  /** Deletes the files of a store whose creation failed. */
  #takeBack(): void {
    const { onLateFailure } = this.#given;
    try {
      this.#folder.deleteAll(onLateFailure);
    } catch (error) {
      onLateFailure(error);
    }
  }

  async #open(): Promise<ReminderRepository> {
    const folder = this.#folder;
    const keyring = new Keyring({
      ...this.#given,
      folder,
      storage: this.#given.secrets,
      maxKeys: 1,
      createCrypto: (key) => new ReminderTextCipher(key),
      fail: (reason, cause) => new KeyringError('提醒密钥环错误：', reason, cause),
    });
    const handle = await keyring.openStore(
      (cipher) => new ReminderRepository({ ...this.#given, path: folder.databasePath, cipher }),
    );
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
