import { z } from 'zod';
import {
  type ChatSendResult,
  type ConversationDeleteResult,
  type ConversationDraftResult,
  type ConversationEvent,
  type ConversationListPage,
  type ConversationSnapshot,
  conversationSources,
  type HistoryClearResult,
  type HistoryDisableAndClearResult,
  type HistoryModeResult,
  type HistoryStorageStatus,
  type MessagePage,
  messageRoles,
  messageStatuses,
  type TemporaryFallbackResult,
} from '../../../shared/conversation.ts';
import { appErrorCodes } from '../../../shared/errors.ts';
import {
  proactiveCategories,
  proactiveMoments,
  proactiveSourceKinds,
  proactiveSources,
} from '../../../shared/proactive.ts';
import { recordId } from '../../../shared/schemas.ts';
import { chatHistoryModes, supportedLanguages } from '../../../shared/values.ts';
import { checks, count, errorPayload, failure, longText, ok, revision } from './check.ts';

export const conversationTitle = longText.nullable();

const activeRequest = z.strictObject({
  id: recordId,
  conversationId: recordId.nullable(),
  kind: z.enum(['chat', 'introduction']),
  source: z.enum(conversationSources),
  phase: z.enum(['thinking', 'streaming']),
  content: longText,
});

export const conversationSnapshot = checks<ConversationSnapshot>()(
  z.strictObject({
    revision: count,
    mode: z.enum(chatHistoryModes),
    activeConversationId: recordId.nullable(),
    draftConversationId: recordId.nullable(),
    activeRequest: activeRequest.nullable(),
  }),
);

export const conversationListPage = checks<ConversationListPage>()(
  z.strictObject({
    items: z.array(
      z.strictObject({
        id: recordId,
        title: conversationTitle,
        titleUnreadable: z.boolean(),
        source: z.enum(conversationSources),
        updatedAt: count,
        messageCount: count,
      }),
    ),
    nextCursor: z.string().min(1).max(512).nullable(),
  }),
);

const sourceContext = z.strictObject({
  contentId: z.string(),
  packId: z.string(),
  source: z.enum(proactiveSources),
  kind: z.enum(proactiveSourceKinds),
  primaryCategory: z.enum(proactiveCategories),
  moment: z.enum(proactiveMoments),
  language: z.enum(supportedLanguages),
  text: z.string(),
});

export const messagePage = checks<MessagePage>()(
  z.strictObject({
    items: z.array(
      z.strictObject({
        id: recordId,
        ordinal: z.int().min(1),
        role: z.enum(messageRoles),
        status: z.enum(messageStatuses),
        content: z.string().max(1_000_000).nullable(),
        contentUnreadable: z.boolean(),
        sourceContext: sourceContext.nullable(),
        sourceContextUnreadable: z.boolean(),
        errorCode: z.enum(appErrorCodes).nullable(),
        createdAt: count,
        updatedAt: count,
      }),
    ),
    nextBeforeOrdinal: z.int().min(1).nullable(),
  }),
);

export const historyStorageStatus = checks<HistoryStorageStatus>()(
  z.strictObject({
    mode: z.enum(chatHistoryModes),
    state: z.enum(['unasked', 'session', 'ready', 'locked']),
    archiveState: z.enum(['none', 'ready', 'locked']),
    hasSessionHistory: z.boolean(),
    savedConversationCount: count.nullable(),
    savedBytes: count,
  }),
);

const switched = { ok, snapshot: conversationSnapshot, storage: historyStorageStatus };

export const historyModeResult = checks<HistoryModeResult>()(z.union([z.strictObject(switched), failure]));

export const historyClearResult = checks<HistoryClearResult>()(
  z.union([z.strictObject({ ...switched, status: z.enum(['cleared', 'cancelled']) }), failure]),
);

export const historyDisableAndClearResult = checks<HistoryDisableAndClearResult>()(
  z.union([z.strictObject({ ...switched, status: z.enum(['disabled-and-cleared', 'cancelled']) }), failure]),
);

export const temporaryFallbackResult = checks<TemporaryFallbackResult>()(
  z.union([
    z.strictObject({ ...switched, status: z.literal('enabled') }),
    z.strictObject({ ok, status: z.literal('cancelled') }),
    failure,
  ]),
);

export const chatSendResult = checks<ChatSendResult>()(
  z.union([z.strictObject({ ok, requestId: recordId, conversationId: recordId.nullable() }), failure]),
);

export const conversationDraftResult = checks<ConversationDraftResult>()(
  z.union([z.strictObject({ ok, conversationId: recordId }), failure]),
);

export const conversationDeleteResult = checks<ConversationDeleteResult>()(
  z.union([z.strictObject({ ok, status: z.enum(['deleted', 'cancelled']), snapshot: conversationSnapshot }), failure]),
);

export const exportMetadata = z.strictObject({
  suggestedFileName: z
    .string()
    .max(255)
    .regex(/^[^/\\]*\.md$/i),
});

const requestEnd = {
  revision,
  requestId: recordId,
  conversationId: recordId.nullable(),
  kind: z.enum(['chat', 'introduction']),
  content: longText,
};

export const conversationEvent = checks<ConversationEvent>()(
  z.discriminatedUnion('type', [
    z.strictObject({ type: z.literal('active-conversation-changed'), revision, conversationId: recordId.nullable() }),
    z.strictObject({ type: z.literal('mode-changed'), revision, mode: z.enum(chatHistoryModes) }),
    z.strictObject({ type: z.literal('history-changed'), revision }),
    z.strictObject({ type: z.literal('request-started'), revision, request: activeRequest }),
    z.strictObject({
      type: z.literal('request-chunk'),
      revision,
      requestId: recordId,
      delta: longText.min(1),
    }),
    z.strictObject({ type: z.literal('request-completed'), ...requestEnd }),
    z.strictObject({ type: z.literal('request-cancelled'), ...requestEnd }),
    z.strictObject({ type: z.literal('request-failed'), ...requestEnd, error: errorPayload }),
  ]),
);
