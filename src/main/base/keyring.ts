/*
 * Creates, stores and unlocks the random key of a store. On the way out the key is wrapped by the
 * system's secret storage and saved as a JSON document; on the way back the document is checked,
 * the active key unwrapped and handed to a cipher, and the raw bytes are overwritten. Callers get
 * a handle and must destroy it. Unlocking tries the stored versions in turn and reports failures
 * as a status, while creating and opening a store throw.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { z } from 'zod';
import { uuid } from '../../shared/schemas.ts';
import { base64Text, decodeBase64 } from './base64.ts';
import { type Disk, systemDisk } from './disk.ts';
import { type SecretStorage, type SecretStorageReason, Vault } from './secretStorage.ts';
import { StateFile } from './stateFile.ts';
import type { StoreFolder } from './storeFolder.ts';

/**
 * Checked again after unwrapping, so a key of any other length never reaches the cipher.
 */
const keyBytes = 32;
const fileLimitBytes = 1_048_576;
const wrappedKeyLimit = 131_072;

/**
 * The reason decides how unlocking goes on: 'write-failed' and 'safe-storage-unavailable' end the
 * search through the versions, while any other lets the next version be tried.
 */
export type KeyringReason =
  SecretStorageReason | 'existing-data' | 'missing-keyring' | 'corrupt-keyring' | 'write-failed';

export class KeyringError extends Error {
  override readonly name = 'KeyringError';
  readonly reason: KeyringReason;

  constructor(message: string, reason: KeyringReason, cause?: unknown) {
    // The reason follows the message with nothing in between, so a message has to bring its own
    // separator.
    super(message + reason, { cause });
    this.reason = reason;
  }
}

interface Cipher {
  destroy(): void;
}

/** An unwrapped key, in memory until it is destroyed. */
export interface KeyringHandle<Crypto extends Cipher> {
  keyId: string;
  crypto: Crypto;
  destroy(): void;
}

/** A repository that can read its texts until the key is destroyed. */
export interface OpenedStore<Repository> {
  repository: Repository;
  /** Closing the repository does not do it. */
  destroyKey(): void;
}

/**
 * The two flags are independent: a key from the backup may also have been wrapped anew.
 */
export type KeyringUnlockResult<Crypto extends Cipher> =
  | { status: 'ready'; keyring: KeyringHandle<Crypto>; recoveredFromBackup: boolean; rewrapped: boolean }
  /** There is nothing yet: a store can be created. */
  | { status: 'missing' }
  | { status: 'locked'; reason: KeyringReason };

export interface KeyringGiven<Crypto extends Cipher> {
  folder: StoreFolder;
  storage: SecretStorage;
  /**
   * The bytes are overwritten with zeros soon after this returns, so the cipher must take its own
   * copy before then.
   */
  createCrypto: (key: Uint8Array) => Crypto;
  /**
   * Only makes the error; the caller throws it. It must be a KeyringError, or its reason is lost
   * and unlock reports 'corrupt-keyring'.
   */
  fail: (reason: KeyringReason, cause?: unknown) => KeyringError;
  /** Keys that the file may hold. Only the active one is ever unwrapped. */
  maxKeys: number;
  /**
   * Milliseconds since 1970, as Date takes them: 1700 is stored as 1970-01-01T00:00:01.700Z.
   */
  now: () => number;
  /** Called with errors that come when the keyring is already written. */
  onLateFailure: (error: unknown) => void;
  disk?: Disk;
}

/**
 * Unknown fields are refused. The two refinements guarantee that the active id names exactly one
 * entry, which #decryptDocument relies on when it looks the entry up.
 */
const createSchema = (maxKeys: number) =>
  z
    .strictObject({
      schemaVersion: z.literal(1),
      activeKeyId: uuid,
      keys: z
        .array(
          z.strictObject({
            id: uuid,
            wrappedKey: base64Text(wrappedKeyLimit),
            createdAt: z.iso.datetime({ offset: true }),
          }),
        )
        .min(1)
        .max(maxKeys),
    })
    .refine(({ keys }) => new Set(keys.map(({ id }) => id)).size === keys.length, 'key ids repeat')
    .refine(({ keys, activeKeyId }) => keys.some(({ id }) => id === activeKeyId), 'activeKeyId 不存在');

type KeyringDocument = z.infer<ReturnType<typeof createSchema>>;

/**
 * The document is what should be on the disk afterwards: if the key was wrapped anew, its active
 * entry already has the new wrapping.
 */
interface OpenedDocument<Crypto extends Cipher> {
  document: KeyringDocument;
  keyring: KeyringHandle<Crypto>;
  rewrapped: boolean;
}

/**
 * The one file that holds a store's key, wrapped by the system's secret storage. Two calls for the same folder must
 * not overlap.
 */
export class Keyring<Crypto extends Cipher> {
  readonly #given: KeyringGiven<Crypto>;
  readonly #disk: Disk;
  readonly #vault: Vault;
  readonly #file: StateFile<KeyringDocument>;

  constructor(given: KeyringGiven<Crypto>) {
    this.#given = given;
    this.#disk = given.disk ?? systemDisk;
    this.#vault = new Vault(given.storage, given.fail);
    const { folder, fail, now, onLateFailure } = given;
    const schema = createSchema(given.maxKeys);
    this.#file = new StateFile({
      path: folder.keyringPath,
      // A syntax or schema error is no KeyringError, so #reasonOf turns it into 'corrupt-keyring'.
      parse: (text) => schema.parse(JSON.parse(text)),
      maxBytes: fileLimitBytes,
      outlivesDeletion: true,
      folder: 'close',
      report(trouble, error) {
        // Throwing makes the save fail. A missing flush is the exception: the file is already in
        // place, so the error is only passed on and the key stays usable.
        if (trouble !== 'not flushed') throw fail('write-failed', error);
        onLateFailure(error);
      },
      clock: { now },
      disk: given.disk,
    });
  }

  /** Opens the repository with the stored key, or with a new one when there is no store yet. */
  async openStore<Repository>(open: (crypto: Crypto) => Repository): Promise<OpenedStore<Repository>> {
    const unlocked = await this.unlock();
    // A locked store must not fall through to create: only 'missing' means that no data depends on
    // an older key.
    if (unlocked.status === 'locked') throw this.#given.fail(unlocked.reason);
    const key = unlocked.status === 'ready' ? unlocked.keyring : await this.create();
    try {
      return { repository: open(key.crypto), destroyKey: () => key.destroy() };
    } catch (error) {
      // The caller never gets the handle in this case, so nobody else could destroy the key. This
      // covers only what open throws at once, not a promise that it returns and that rejects
      // later.
      key.destroy();
      throw error;
    }
  }

  async create(): Promise<KeyringHandle<Crypto>> {
    const { folder, fail, now } = this.#given;
    // A database without a keyring counts as well, since its contents may need a key that this one
    // would not replace.
    if (this.#file.exists() || this.#disk.exists(folder.databasePath)) throw fail('existing-data');
    await this.#vault.requireSafeStorage();
    const key = randomBytes(keyBytes);
    try {
      const id = randomUUID();
      const wrappedKey = await this.#wrap(key);
      const createdAt = new Date(now()).toISOString();
      // Saved before the handle exists, so nothing can be sealed with a key that was not stored.
      this.#file.save({ schemaVersion: 1, activeKeyId: id, keys: [{ id, wrappedKey, createdAt }] });
      return this.#createHandle(id, key);
    } finally {
      // Runs after success and failure alike. By now the cipher has been made and no longer needs
      // this buffer.
      key.fill(0);
    }
  }

  /** Never throws. A damaged keyring is kept under another name, and its backup is used. */
  async unlock(): Promise<KeyringUnlockResult<Crypto>> {
    try {
      // Comes before any file is read, so an unavailable storage leaves the folder untouched and
      // is not mistaken for a damaged keyring.
      await this.#vault.requireSafeStorage();
      // The await matters: without it a rejection would bypass the catch below and reach the
      // caller.
      return await this.#unlockStored();
    } catch (error) {
      return { status: 'locked', reason: this.#reasonOf(error) };
    }
  }

  async #unlockStored(): Promise<KeyringUnlockResult<Crypto>> {
    let failure: unknown;
    // Reading happens inside the try, so a damaged version only leads to the next one. With a
    // damaged file and a good backup, the first turn records a failure and the second returns
    // 'ready' in spite of it.
    for (const { read, isBackup } of this.#file.versions()) {
      try {
        const { document, keyring, rewrapped } = await this.#decryptDocument(read());
        // Saving after a recovery makes the backup's content the current keyring again. An
        // unchanged current file is not written.
        if (isBackup || rewrapped) this.#saveOrDestroy(document, keyring);
        return { status: 'ready', keyring, recoveredFromBackup: isBackup, rewrapped };
      } catch (error) {
        failure = error;
        // Another version would not help when the storage is gone or the disk refuses to write.
        if (['safe-storage-unavailable', 'write-failed'].includes(this.#reasonOf(error))) break;
      }
    }
    // A version was there but did not open, so the store is locked, not missing. If several
    // failed, the last error counts.
    if (failure) throw failure;
    if (this.#disk.exists(this.#given.folder.databasePath)) throw this.#given.fail('missing-keyring');
    return { status: 'missing' };
  }

  async #decryptDocument(stored: KeyringDocument): Promise<OpenedDocument<Crypto>> {
    const active = stored.keys.find(({ id }) => id === stored.activeKeyId)!;
    const { text, shouldReEncrypt } = await this.#vault.reveal(Buffer.from(active.wrappedKey, 'base64'));
    const key = decodeBase64(text);
    // Covers text that does not decode as well as a wrong length.
    if (key?.length !== keyBytes) throw this.#given.fail('corrupt-keyring');
    try {
      // Wrapping comes before the cipher is made, so if it fails there is no cipher left to
      // destroy.
      const wrappedKey = shouldReEncrypt ? await this.#wrap(key) : active.wrappedKey;
      // Only the active entry changes, and in a copy; other keys keep their wrapping.
      const keys = stored.keys.map((entry) => (entry === active ? { ...entry, wrappedKey } : entry));
      const keyring = this.#createHandle(active.id, key);
      return { document: { ...stored, keys }, keyring, rewrapped: shouldReEncrypt };
    } finally {
      key.fill(0);
    }
  }

  /** The system's storage keeps text, so the key goes in as Base64. */
  async #wrap(key: Buffer): Promise<string> {
    // Base64 is used twice: inside, the 32 bytes become 44 characters for the storage; outside,
    // the wrapped bytes become text for the JSON file.
    return Buffer.from(await this.#vault.protect(key.toString('base64'))).toString('base64');
  }

  #createHandle(keyId: string, key: Uint8Array): KeyringHandle<Crypto> {
    const crypto = this.#given.createCrypto(key);
    return { keyId, crypto, destroy: () => crypto.destroy() };
  }

  #saveOrDestroy(document: KeyringDocument, keyring: KeyringHandle<Crypto>): void {
    try {
      this.#file.save(document);
    } catch (error) {
      // The caller sees only the error and gets no handle, so the key has to be destroyed here.
      keyring.destroy();
      throw error;
    }
  }

  #reasonOf(error: unknown): KeyringReason {
    // Errors from parsing and others without a reason count as damage, which lets the search go on
    // to the backup.
    return error instanceof KeyringError ? error.reason : 'corrupt-keyring';
  }
}
