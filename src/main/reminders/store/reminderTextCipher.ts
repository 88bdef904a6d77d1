import { type EncryptedField, FieldCipher, FieldCipherError, type Place } from '../../base/fieldCipher.ts';

/** Authenticated with every text. If it changes, no stored reminder can be decrypted any more. */
const reminderTextAad =
  (reminderId: string): Place =>
  (version) => ['vantrel-reminder', version, reminderId, 'text'];

/** Encrypts the texts of reminders. Copied to another reminder, a text does not decrypt. */
export class ReminderTextCipher {
  readonly #cipher: FieldCipher;

  constructor(key: Uint8Array) {
    this.#cipher = new FieldCipher(key, (reason, cause) => new FieldCipherError('提醒内容加密错误：', reason, cause));
  }

  encryptText(reminderId: string, text: string): EncryptedField {
    return this.#cipher.seal(text, reminderTextAad(reminderId));
  }

  decryptText(reminderId: string, encrypted: EncryptedField): string {
    return this.#cipher.unseal(encrypted, reminderTextAad(reminderId));
  }

  destroy(): void {
    this.#cipher.destroy();
  }
}
