import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { SafeStorage } from '../desktop.ts';

const version = 1;
const nonceLength = 12;
const tagLength = 16;

/**
 * Resolves with the key from the system's secret store, where `fresh` is stored if there is none yet. Null when the store
 * is locked: the user is asked to unlock it only with `mayAskUser`.
 */
export type ReadKey = (fresh: string, mayAskUser: boolean) => Promise<string | null>;

/** Encrypts with one key, which lies in the system's secret store. */
export class LinuxSafeStorage implements SafeStorage {
  readonly #readKey: ReadKey;
  #key: Buffer | undefined;
  #reading: Promise<Buffer | undefined> | undefined;

  constructor(readKey: ReadKey) {
    this.#readKey = readKey;
  }

  /** Fetches the key without asking the user. Once it is there, the synchronous methods work. */
  async isOpen(): Promise<boolean> {
    return (await this.#fetch(false)) !== undefined;
  }

  isEncryptionAvailable(): boolean {
    return this.#key !== undefined;
  }

  encryptString(text: string): Uint8Array {
    const nonce = randomBytes(nonceLength);
    const cipher = createCipheriv('aes-256-gcm', this.#knownKey(), nonce);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([Buffer.of(version), nonce, cipher.getAuthTag(), sealed]);
  }

  decryptString(sealed: Uint8Array): string {
    const bytes = Buffer.from(sealed);
    if (bytes[0] !== version || bytes.length < 1 + nonceLength + tagLength) throw new Error('This is no sealed text');
    const text = 1 + nonceLength + tagLength;
    const decipher = createDecipheriv('aes-256-gcm', this.#knownKey(), bytes.subarray(1, 1 + nonceLength), {
      authTagLength: tagLength,
    });
    decipher.setAuthTag(bytes.subarray(1 + nonceLength, text));
    return Buffer.concat([decipher.update(bytes.subarray(text)), decipher.final()]).toString('utf8');
  }

  async isAsyncEncryptionAvailable(): Promise<boolean> {
    return (await this.#fetch(true)) !== undefined;
  }

  async encryptStringAsync(text: string): Promise<Uint8Array> {
    await this.#fetch(true);
    return this.encryptString(text);
  }

  async decryptStringAsync(sealed: Uint8Array): Promise<{ result: string; shouldReEncrypt: boolean }> {
    await this.#fetch(true);
    return { result: this.decryptString(sealed), shouldReEncrypt: false };
  }

  #knownKey(): Buffer {
    if (!this.#key) throw new Error("The system's secret store is not available");
    return this.#key;
  }

  async #fetch(mayAskUser: boolean): Promise<Buffer | undefined> {
    if (this.#key) return this.#key;
    // One request at a time: two could each store a key.
    await this.#reading;
    this.#reading ??= this.#read(mayAskUser).finally(() => (this.#reading = undefined));
    return this.#reading;
  }

  async #read(mayAskUser: boolean): Promise<Buffer | undefined> {
    if (this.#key) return this.#key;
    const text = await this.#readKey(randomBytes(32).toString('base64'), mayAskUser).catch(() => null);
    const key = Buffer.from(text ?? '', 'base64');
    if (key.length === 32) this.#key = key;
    return this.#key;
  }
}
