import type { MessageRole } from '../../shared/conversation.ts';
import { type EncryptedField, FieldCipher, FieldCipherError, type Place } from '../base/fieldCipher.ts';

/** Authenticated with every text. If it changes, no stored history can be decrypted any more. */
const label = 'vantrel-chat-log';

const place =
  (purpose: string, ...ids: string[]): Place =>
  (version) => [label, purpose, version, ...ids];

/** Encrypts titles and messages. A value copied to another row or column does not decrypt. */
export class ConversationCrypto {
  readonly #cipher: FieldCipher;

  constructor(key: Uint8Array) {
    this.#cipher = new FieldCipher(key, (reason, cause) => new FieldCipherError('聊天内容加密错误：', reason, cause));
  }

  encryptConversationTitle(conversationId: string, title: string): EncryptedField {
    return this.#cipher.seal(title, place('conversation-title', conversationId));
  }

  decryptConversationTitle(conversationId: string, field: EncryptedField): string {
    return this.#cipher.unseal(field, place('conversation-title', conversationId));
  }

  encryptMessageContent(conversationId: string, messageId: string, role: MessageRole, content: string): EncryptedField {
    return this.#cipher.seal(content, place('message-content', conversationId, messageId, role));
  }

  decryptMessageContent(conversationId: string, messageId: string, role: MessageRole, field: EncryptedField): string {
    return this.#cipher.unseal(field, place('message-content', conversationId, messageId, role));
  }

  /** The companion line that a user message answers, as JSON. */
  encryptProactiveContext(conversationId: string, userMessageId: string, json: string): EncryptedField {
    return this.#cipher.seal(json, place('proactive-context', conversationId, userMessageId));
  }

  decryptProactiveContext(conversationId: string, userMessageId: string, field: EncryptedField): string {
    return this.#cipher.unseal(field, place('proactive-context', conversationId, userMessageId));
  }

  destroy(): void {
    this.#cipher.destroy();
  }
}
