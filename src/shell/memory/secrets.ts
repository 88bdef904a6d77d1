/*
 * Encrypts strings with AES-256-GCM under a key held in memory. The asynchronous methods wrap the
 * synchronous ones, and both throw or reject while `available` is false.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { SafeStorage } from '../desktop.ts';

/** Really encrypts. The key is lost with this object unless the test passes one. */
export class MemorySecrets implements SafeStorage {
  available = true;
  /** What `decryptStringAsync` reports. */
  shouldReEncrypt = false;
  readonly #key: Uint8Array;

  constructor(key: Uint8Array = randomBytes(32)) {
    this.#key = key;
  }

  isEncryptionAvailable(): boolean {
    return this.available;
  }

  async isOpen(): Promise<boolean> {
    return this.available;
  }

  encryptString(text: string): Uint8Array {
    this.#require();
    // A new nonce for each text, because GCM must not use one twice under the same key.
    const start = randomBytes(12);
    const cipher = createCipheriv('aes-256-gcm', this.#key, start);
    const sealed = [cipher.update(text, 'utf8'), cipher.final()];
    // Layout: 12 bytes nonce, 16 bytes tag, then the ciphertext. A text of 5 bytes gives 33.
    // `decryptString` cuts at the same offsets, 12 and 28.
    return new Uint8Array(Buffer.concat([start, cipher.getAuthTag(), ...sealed]));
  }

  decryptString(sealed: Uint8Array): string {
    this.#require();
    const decipher = createDecipheriv('aes-256-gcm', this.#key, sealed.subarray(0, 12));
    decipher.setAuthTag(sealed.subarray(12, 28));
    // `final` throws when the tag does not match, as with another key or changed bytes.
    return Buffer.concat([decipher.update(sealed.subarray(28)), decipher.final()]).toString('utf8');
  }

  async isAsyncEncryptionAvailable(): Promise<boolean> {
    return this.available;
  }

  async encryptStringAsync(text: string): Promise<Uint8Array> {
    return this.encryptString(text);
  }

  async decryptStringAsync(sealed: Uint8Array): Promise<{ result: string; shouldReEncrypt: boolean }> {
    return { result: this.decryptString(sealed), shouldReEncrypt: this.shouldReEncrypt };
  }

  #require(): void {
    if (!this.available) throw new Error('The secret store is not available');
  }
}
