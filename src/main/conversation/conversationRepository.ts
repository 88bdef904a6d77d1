import type { ConversationListRequest, MessagePageRequest } from '../../shared/channels/conversation.ts';
import type { ConversationListItem, ConversationMessage, ConversationSource } from '../../shared/conversation.ts';
import type { AppErrorCode } from '../../shared/errors.ts';
import type { ProactiveSourceContext } from '../../shared/proactive.ts';
import { StoreError } from '../base/database.ts';

/** One message of the user with the reply that is about to come. */
export interface AppendTurnInput {
  conversationId: string;
  /** Set for the first turn, which creates the conversation. */
  newConversation?: { title: string; createdAt: number; source?: ConversationSource };
  user: { id: string; content: string; createdAt: number; sourceContext?: ProactiveSourceContext };
  assistant: {
    id: string;
    content?: string;
    requestId: string;
    providerId: string;
    model: string;
    createdAt: number;
  };
}

export interface TurnOrdinals {
  userOrdinal: number;
  assistantOrdinal: number;
}

export const assistantStatuses = ['complete', 'streaming', 'cancelled', 'failed', 'interrupted'] as const;

export interface AssistantUpdateInput {
  messageId: string;
  content: string;
  status: (typeof assistantStatuses)[number];
  updatedAt: number;
  errorCode?: AppErrorCode | null;
}

export interface StoredConversation extends ConversationListItem {
  createdAt: number;
  lastMessageAt: number;
}

export interface StoredMessage extends ConversationMessage {
  conversationId: string;
  origin: 'user' | 'model';
  /** This and the next two are null for messages of the user. */
  requestId: string | null;
  providerId: string | null;
  model: string | null;
}

export interface StoredConversationPage {
  items: StoredConversation[];
  nextCursor: string | null;
}

export interface StoredMessagePage {
  items: StoredMessage[];
  nextBeforeOrdinal: number | null;
}

export type ConversationRepositoryCode =
  | 'invalid-input'
  | 'invalid-cursor'
  | 'not-found'
  | 'already-exists'
  | 'integrity-failed'
  | 'storage-failed'
  | 'unsupported-schema'
  | 'closed';

export class ConversationRepositoryError extends StoreError<ConversationRepositoryCode> {
  override readonly name = 'ConversationRepositoryError';

  constructor(code: ConversationRepositoryCode, cause?: unknown) {
    super('会话存储错误：', code, cause);
  }
}

/** Stores conversations. Returned records are copies. */
export interface ConversationRepository {
  appendTurn(turn: AppendTurnInput): TurnOrdinals;
  updateAssistantMessage(update: AssistantUpdateInput): void;
  getConversation(id: string): StoredConversation | null;
  /** Whether a turn may be appended. */
  isConversationWritable(id: string): boolean;
  /** Newest first. */
  listConversations(request?: ConversationListRequest): StoredConversationPage;
  /** The newest messages, or those before an ordinal; oldest first. */
  getMessages(request: MessagePageRequest): StoredMessagePage;
  /** Returns false when there was none. */
  deleteConversation(id: string): boolean;
  /** Marks unfinished replies as interrupted and returns their number. */
  markIncompleteAsInterrupted(now: number): number;
  getMetadata(key: string): string | null;
  /** Null deletes the key. */
  setMetadata(key: string, value: string | null): void;
  quickCheck(): boolean;
  close(): void;
}
