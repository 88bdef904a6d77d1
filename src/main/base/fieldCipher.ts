import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { z } from 'zod';

const cipherVersion = 1;
const keyBytes = 32;
const ivBytes = 12;
const tagBytes = 16;

/** One encrypted text, as a database keeps it. */
export const encryptedField = z.object({
  ciphertext: z.instanceof(Uint8Array),
  iv: z.instanceof(Uint8Array),
  tag: z.instanceof(Uint8Array),
  cryptoVersion: z.int(),
});
export type EncryptedField = z.infer<typeof encryptedField>;

export type FieldCipherReason = 'invalid-key' | 'unsupported-version' | 'invalid-payload' | 'decrypt-failed';

/** Lets callers tell one unreadable value from a failing store. */
export class FieldCipherError extends Error {
  override readonly name = 'FieldCipherError';
  readonly reason: FieldCipherReason;

  constructor(message: string, reason: FieldCipherReason, cause?: unknown) {
    super(message + reason, { cause });
    this.reason = reason;
  }
}

/** Names the row and column of a text. Copied to another one, the text does not decrypt. */
export type Place = (version: number) => readonly (string | number)[];

/** Seals single texts with AES-256-GCM, each bound to its place. */
export class FieldCipher {
  readonly #key: Buffer;
  readonly #fail: (reason: FieldCipherReason, cause?: unknown) => FieldCipherError;
  #isDestroyed = false;

  /** Keeps a copy of the key; the caller wipes its own. */
  constructor(key: Uint8Array, fail: (reason: FieldCipherReason, cause?: unknown) => FieldCipherError) {
    if (key.length !== keyBytes) throw fail('invalid-key');
    this.#key = Buffer.from(key);
    this.#fail = fail;
  }

  seal(text: string, place: Place): EncryptedField {
    this.#assertUsable();
    const iv = randomBytes(ivBytes);
    const cipher = createCipheriv('aes-256-gcm', this.#key, iv, { authTagLength: tagBytes });
    cipher.setAAD(placeBytes(place, cipherVersion));
    const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return { ciphertext, iv, tag: cipher.getAuthTag(), cryptoVersion: cipherVersion };
  }

  unseal(field: EncryptedField, place: Place): string {
    this.#assertUsable();
    if (field.cryptoVersion !== cipherVersion) throw this.#fail('unsupported-version');
    if (field.iv.length !== ivBytes || field.tag.length !== tagBytes) throw this.#fail('invalid-payload');
    try {
      const cipher = createDecipheriv('aes-256-gcm', this.#key, field.iv, { authTagLength: tagBytes });
      cipher.setAAD(placeBytes(place, field.cryptoVersion));
      cipher.setAuthTag(field.tag);
      return Buffer.concat([cipher.update(field.ciphertext), cipher.final()]).toString('utf8');
    } catch (error) {
      throw this.#fail('decrypt-failed', error);
    }
  }

  destroy(): void {
    this.#key.fill(0);
    this.#isDestroyed = true;
  }

  #assertUsable(): void {
    if (this.#isDestroyed) throw this.#fail('invalid-key');
  }
}

/** Returns null for a text that cannot be decrypted: it must not hide the others. */
export function orUnreadable(decrypt: () => string): string | null {
  try {
    return decrypt();
  } catch (error) {
    if (error instanceof FieldCipherError) return null;
    throw error;
  }
}

const placeBytes = (place: Place, version: number) => Buffer.from(JSON.stringify(place(version)));
