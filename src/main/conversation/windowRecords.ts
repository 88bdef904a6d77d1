import type { ConversationListItem, ConversationMessage } from '../../shared/conversation.ts';
import type { StoredConversation, StoredMessage } from './conversationRepository.ts';

/** What windows see of the stored records. */

export function toListItem(conversation: StoredConversation): ConversationListItem {
  const { id, title, titleUnreadable, source, updatedAt, messageCount } = conversation;
  return { id, title, titleUnreadable, source, updatedAt, messageCount };
}

export function toMessage(message: StoredMessage): ConversationMessage {
  const { id, ordinal, role, status, content, contentUnreadable, errorCode, createdAt, updatedAt } = message;
  const { sourceContext, sourceContextUnreadable } = message;
  return {
    ...{ id, ordinal, role, status, content, contentUnreadable, sourceContext, sourceContextUnreadable },
    ...{ errorCode, createdAt, updatedAt },
  };
}
