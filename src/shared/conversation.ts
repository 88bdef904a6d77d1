/** Types of the chat and its history, as pages get them. */

import type { AppErrorCode, AppErrorPayload } from './errors.ts';
import type { ProactiveSourceContext } from './proactive.ts';
import type { ChatHistoryMode } from './values.ts';

/** The longest text that can be sent, trimmed, in UTF-16 units. */
export const maxChatTextChars = 32_000;

export const conversationSources = ['desktop', 'wechat'] as const;
export type ConversationSource = (typeof conversationSources)[number];

export const messageRoles = ['user', 'assistant'] as const;
export type MessageRole = (typeof messageRoles)[number];

export const messageStatuses = ['complete', 'pending', 'streaming', 'cancelled', 'failed', 'interrupted'] as const;
export type MessageStatus = (typeof messageStatuses)[number];

/** An introduction is the pet's first greeting, which is never stored. */
export type RequestKind = 'chat' | 'introduction';

// ------------------------------------------------------------- what is going on

export interface ActiveRequestSummary {
  id: string;
  /** Null for an introduction. */
  conversationId: string | null;
  kind: RequestKind;
  source: ConversationSource;
  phase: 'thinking' | 'streaming';
  /** The reply so far. */
  content: string;
}

export interface ConversationSnapshot {
  revision: number;
  mode: ChatHistoryMode;
  activeConversationId: string | null;
  /** A new conversation without messages. It is stored with its first message. */
  draftConversationId: string | null;
  activeRequest: ActiveRequestSummary | null;
}

interface RequestEnd {
  requestId: string;
  conversationId: string | null;
  kind: RequestKind;
  content: string;
}

export type ConversationChange =
  | { type: 'mode-changed'; mode: ChatHistoryMode }
  | { type: 'active-conversation-changed'; conversationId: string | null }
  | { type: 'history-changed' }
  | { type: 'request-started'; request: ActiveRequestSummary }
  | { type: 'request-chunk'; requestId: string; delta: string }
  | ({ type: 'request-completed' } & RequestEnd)
  | ({ type: 'request-cancelled' } & RequestEnd)
  | ({ type: 'request-failed'; error: AppErrorPayload } & RequestEnd);

/** The revision grows by one with each event. A page that misses one reads the snapshot again. */
export type ConversationEvent = ConversationChange & { revision: number };

/** Contains the whole reply. */
export type RequestEndEvent = Extract<ConversationEvent, RequestEnd>;

// -------------------------------------------------------------------- the history

export interface ConversationListItem {
  id: string;
  /** Null when it cannot be decrypted. */
  title: string | null;
  titleUnreadable: boolean;
  source: ConversationSource;
  updatedAt: number;
  messageCount: number;
}

export interface ConversationListPage {
  /** Newest first. */
  items: ConversationListItem[];
  nextCursor: string | null;
}

export interface ConversationMessage {
  id: string;
  ordinal: number;
  role: MessageRole;
  status: MessageStatus;
  /** Null when it cannot be decrypted. */
  content: string | null;
  contentUnreadable: boolean;
  /** The companion line that this message answers. */
  sourceContext: ProactiveSourceContext | null;
  sourceContextUnreadable: boolean;
  errorCode: AppErrorCode | null;
  createdAt: number;
  updatedAt: number;
}

export interface MessagePage {
  /** Oldest first. */
  items: ConversationMessage[];
  /** Cursor for the previous page; null at the beginning. */
  nextBeforeOrdinal: number | null;
}

export type HistoryStorageState = 'unasked' | 'session' | 'ready' | 'locked';

export interface HistoryStorageStatus {
  mode: ChatHistoryMode;
  state: HistoryStorageState;
  /** The history saved on this device. */
  archiveState: 'ready' | 'locked' | 'none';
  hasSessionHistory: boolean;
  /** Null while the saved history is locked. */
  savedConversationCount: number | null;
  savedBytes: number;
}

// ------------------------------------------------------------------------ answers

export interface ConversationFailure {
  ok: false;
  error: AppErrorPayload;
}

interface Switched {
  ok: true;
  snapshot: ConversationSnapshot;
  storage: HistoryStorageStatus;
}

/** `conversationId` is null for an introduction. */
export type ChatSendResult = { ok: true; requestId: string; conversationId: string | null } | ConversationFailure;

export type ConversationDraftResult = { ok: true; conversationId: string } | ConversationFailure;

export type ConversationDeleteResult =
  { ok: true; status: 'deleted' | 'cancelled'; snapshot: ConversationSnapshot } | ConversationFailure;

export type HistoryModeResult = Switched | ConversationFailure;

export type HistoryClearResult = (Switched & { status: 'cleared' | 'cancelled' }) | ConversationFailure;

export type HistoryDisableAndClearResult =
  (Switched & { status: 'disabled-and-cleared' | 'cancelled' }) | ConversationFailure;

export type TemporaryFallbackResult =
  (Switched & { status: 'enabled' }) | { ok: true; status: 'cancelled' } | ConversationFailure;

export type ConversationExportResult = { ok: true; status: 'exported' | 'cancelled' } | ConversationFailure;
