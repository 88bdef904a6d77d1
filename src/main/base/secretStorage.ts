/*
 * Passes text to the system's encryption and back, and turns what goes wrong there into errors of
 * the caller's making. Calls to the storage go through `#ask`, which hands a failure to `#fail` as
 * the cause.
 */
import type { SafeStorage } from '../../shell/desktop.ts';

export type SecretStorage = Pick<
  SafeStorage,
  'isAsyncEncryptionAvailable' | 'encryptStringAsync' | 'decryptStringAsync'
>;

export type SecretStorageReason = 'safe-storage-unavailable' | 'safe-storage-failed';

/** The system's secret storage. Its errors are made by the store that uses it. */
export class Vault {
  readonly #storage: SecretStorage;
  readonly #fail: (reason: SecretStorageReason, cause?: unknown) => Error;

  constructor(storage: SecretStorage, fail: (reason: SecretStorageReason, cause?: unknown) => Error) {
    this.#storage = storage;
    this.#fail = fail;
  }

  async requireSafeStorage(): Promise<void> {
    // Thrown outside `#ask`, so a plain "no" keeps its own reason, while an error during the
    // question becomes 'safe-storage-failed'.
    if (!(await this.#ask(() => this.#storage.isAsyncEncryptionAvailable()))) {
      throw this.#fail('safe-storage-unavailable');
    }
  }

  protect(text: string): Promise<Uint8Array> {
    return this.#ask(() => this.#storage.encryptStringAsync(text));
  }

  /** `shouldReEncrypt`: the system wants the text protected anew. */
  async reveal(bytes: Uint8Array): Promise<{ text: string; shouldReEncrypt: boolean }> {
    const { result, shouldReEncrypt } = await this.#ask(() => this.#storage.decryptStringAsync(bytes));
    // The types do not hold at run time, so the answer is checked before it is passed on.
    if (typeof result !== 'string' || typeof shouldReEncrypt !== 'boolean') throw this.#fail('safe-storage-failed');
    return { text: result, shouldReEncrypt };
  }

  async #ask<Answer>(question: () => Promise<Answer>): Promise<Answer> {
    try {
      // Without `await` a rejection would leave the method without passing the `catch`.
      return await question();
    } catch (error) {
      throw this.#fail('safe-storage-failed', error);
    }
  }
}
