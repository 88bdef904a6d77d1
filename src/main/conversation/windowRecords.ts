import type { ConversationListItem, ConversationMessage } from '../../shared/conversation.ts';
import type { StoredConversation, StoredMessage } from './conversationRepository.ts';

/** What windows see of the stored records. */

export function toListItem(conversation: StoredConversation): ConversationListItem {
  const { id, title, titleUnreadable, source, updatedAt, messageCount } = conversation;
  return { id, title, titleUnreadable, source, updatedAt, messageCount };
}

/**
 * An unfinished reply without a running request counts as interrupted, also when a full disk kept that from being
 * stored.
 */
export function toMessage(message: StoredMessage, growingId?: string): ConversationMessage {
  const { id, ordinal, role, content, contentUnreadable, errorCode, createdAt, updatedAt } = message;
  const { sourceContext, sourceContextUnreadable } = message;
  const isLeft = (message.status === 'pending' || message.status === 'streaming') && id !== growingId;
  const status = isLeft ? 'interrupted' : message.status;
  return {
    ...{ id, ordinal, role, status, content, contentUnreadable, sourceContext, sourceContextUnreadable },
    ...{ errorCode, createdAt, updatedAt },
  };
}
