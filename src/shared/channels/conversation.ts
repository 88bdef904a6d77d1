/** Calls for free chat and its history. */

import { z } from 'zod';
import {
  type ChatSendResult,
  type ConversationDeleteResult,
  type ConversationDraftResult,
  type ConversationEvent,
  type ConversationExportResult,
  type ConversationListPage,
  type ConversationSnapshot,
  type HistoryClearResult,
  type HistoryDisableAndClearResult,
  type HistoryModeResult,
  type HistoryStorageStatus,
  type MessagePage,
  maxChatTextChars,
  type TemporaryFallbackResult,
} from '../conversation.ts';
import { trimmed, uuid } from '../schemas.ts';
import { push, request, type } from './row.ts';

/**
 * Only text is required, and its upper limit comes from the shared conversation module, so pages
 * can use the same constant. The ids are optional but not nullable: a page without a conversation
 * leaves conversationId out, because null fails.
 */
const chatSendRequest = z.strictObject({
  text: trimmed(1, maxChatTextChars),
  conversationId: uuid.optional(),
  proactivePromptId: uuid.optional(),
  /** Proves that the user chose to send this text as chat although it reads like a reminder. */
  reminderBypassToken: uuid.optional(),
});
export type ChatSendRequest = z.infer<typeof chatSendRequest>;

/**
 * The limit stops at 50, half of what a message page allows. The list row adds a default of {}, so
 * listConversations() is valid and the handler still gets an object.
 */
const conversationListRequest = z.strictObject({
  cursor: z.string().min(1).max(512).optional(),
  limit: z.int().min(1).max(50).optional(),
});
export type ConversationListRequest = z.infer<typeof conversationListRequest>;

/**
 * conversationId is required, so this request has no default and a page must always pass an
 * object. Ordinals start at 1, which makes beforeOrdinal: 0 an error and not a way to ask for the
 * start.
 */
const messagePageRequest = z.strictObject({
  conversationId: uuid,
  beforeOrdinal: z.int().min(1).optional(),
  limit: z.int().min(1).max(100).optional(),
});
export type MessagePageRequest = z.infer<typeof messagePageRequest>;

/**
 * Delete and export take this object. Cancel takes a bare uuid instead, so its page call passes a
 * string.
 */
const conversationRef = z.strictObject({ conversationId: uuid });

/**
 * The refinement ties the two keys together: the import option may only accompany encrypted. It
 * compares with undefined and not with false, so { mode: 'session' } passes but { mode: 'session',
 * importCurrentSession: false } fails. Pages must therefore drop the key when they switch to
 * session.
 */
const historyModeRequest = z
  .strictObject({ mode: z.enum(['encrypted', 'session']), importCurrentSession: z.boolean().optional() })
  .refine(
    ({ mode, importCurrentSession }) => mode === 'encrypted' || importCurrentSession === undefined,
    'session 模式不能携带导入选项',
  );
/**
 * The type cannot express the refinement: it still allows session together with an import option.
 * Code that builds such a value compiles and fails only when it is validated.
 */
export type HistoryModeRequest = z.infer<typeof historyModeRequest>;

/**
 * Availability comes in two parts: isConversationAvailable answers with the present value, and the
 * push reports later ones, so the pet page needs both. Sending is open to pet and chat, while
 * browsing, deleting and exporting are for chat alone. Settings can change the mode, disable
 * history, or disable and clear it, but clearing without disabling is offered only to chat. The
 * event push reaches all three windows and has no bridges key, so each of their APIs has the
 * listener.
 */
export const conversationChannels = {
  'conversation:isAvailable': request({
    roles: ['pet'],
    method: 'isConversationAvailable',
    answers: type<boolean>(),
  }),
  'conversation:availability': push({
    roles: ['pet'],
    method: 'onConversationAvailabilityChanged',
    carries: type<boolean>(),
  }),
  'conversation:getSnapshot': request({
    roles: ['pet', 'chat'],
    method: 'getConversationSnapshot',
    answers: type<ConversationSnapshot>(),
  }),
  'conversation:event': push({
    roles: ['pet', 'chat', 'settings'],
    method: 'onConversationEvent',
    carries: type<ConversationEvent>(),
  }),

  'conversation:send': request({
    roles: ['pet', 'chat'],
    method: 'sendConversation',
    takes: [chatSendRequest],
    answers: type<ChatSendResult>(),
  }),
  'conversation:introduce': request({
    roles: ['pet'],
    method: 'introduceConversation',
    answers: type<ChatSendResult>(),
  }),
  'conversation:cancel': request({
    roles: ['pet', 'chat'],
    method: 'cancelConversation',
    takes: [uuid],
    answers: type<boolean>(),
  }),

  'conversation:list': request({
    roles: ['chat'],
    method: 'listConversations',
    takes: [conversationListRequest.default({})],
    answers: type<ConversationListPage>(),
  }),
  'conversation:getMessages': request({
    roles: ['chat'],
    method: 'getConversationMessages',
    takes: [messagePageRequest],
    answers: type<MessagePage>(),
  }),
  'conversation:create': request({
    roles: ['chat'],
    method: 'createConversation',
    answers: type<ConversationDraftResult>(),
  }),
  'conversation:delete': request({
    roles: ['chat'],
    method: 'deleteConversation',
    takes: [conversationRef],
    answers: type<ConversationDeleteResult>(),
  }),
  'conversation:exportMarkdown': request({
    roles: ['chat'],
    method: 'exportConversationMarkdown',
    takes: [conversationRef],
    answers: type<ConversationExportResult>(),
  }),

  'conversation:getStorageStatus': request({
    roles: ['chat', 'settings'],
    method: 'getConversationStorageStatus',
    answers: type<HistoryStorageStatus>(),
  }),
  'conversation:setMode': request({
    roles: ['chat', 'settings'],
    method: 'setConversationMode',
    takes: [historyModeRequest],
    answers: type<HistoryModeResult>(),
  }),
  'conversation:clearAll': request({
    roles: ['chat'],
    method: 'clearConversationHistory',
    answers: type<HistoryClearResult>(),
  }),
  'conversation:useTemporaryFallback': request({
    roles: ['chat'],
    method: 'useTemporaryConversationFallback',
    answers: type<TemporaryFallbackResult>(),
  }),
  'conversation:disable': request({
    roles: ['settings'],
    method: 'disableConversationHistory',
    answers: type<HistoryModeResult>(),
  }),
  'conversation:disableAndClear': request({
    roles: ['settings'],
    method: 'disableAndClearConversationHistory',
    answers: type<HistoryDisableAndClearResult>(),
  }),
};
