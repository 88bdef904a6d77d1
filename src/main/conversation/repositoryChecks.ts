import { z } from 'zod';
import { conversationSources } from '../../shared/conversation.ts';
import { appErrorCodes } from '../../shared/errors.ts';
import {
  type ProactiveSourceContext,
  proactiveCategories,
  proactiveMoments,
  proactiveSourceKinds,
  proactiveSources,
} from '../../shared/proactive.ts';
import { recordId, trimmed } from '../../shared/schemas.ts';
import { supportedLanguages } from '../../shared/values.ts';
import {
  type AppendTurnInput,
  type AssistantUpdateInput,
  assistantStatuses,
  ConversationRepositoryError,
  type StoredConversation,
} from './conversationRepository.ts';

/** The rules that every repository applies to what it is given. */

const contentText = z.string().max(1_000_000);
const filledText = contentText.min(1);
const timestamp = z.int().min(0);
const endOrdinal = z.int().min(1).default(Number.MAX_SAFE_INTEGER);
const metadataKey = z.string().min(1).max(128);

export const proactiveSourceContext: z.ZodType<ProactiveSourceContext> = z.strictObject({
  contentId: z.string().regex(/^q_[\da-f]{16}$/),
  packId: z.string().regex(/^(fallback-)?\d{4}-\d{2}-\d{2}-[\da-f]{12}$/),
  source: z.enum(proactiveSources),
  kind: z.enum(proactiveSourceKinds),
  primaryCategory: z.enum(proactiveCategories),
  moment: z.enum(proactiveMoments),
  language: z.enum(supportedLanguages),
  text: trimmed(1, 280),
});

const turn = z
  .object({
    conversationId: recordId,
    newConversation: z
      .object({
        title: filledText,
        createdAt: timestamp,
        source: z.enum(conversationSources).default('desktop'),
      })
      .optional(),
    user: z.object({
      id: recordId,
      content: filledText,
      createdAt: timestamp,
      sourceContext: proactiveSourceContext.optional(),
    }),
    assistant: z.object({
      id: recordId,
      content: contentText.default(''),
      requestId: filledText,
      providerId: filledText,
      model: filledText,
      createdAt: timestamp,
    }),
  })
  .refine(({ user, assistant }) => user.id !== assistant.id && user.createdAt <= assistant.createdAt)
  .refine(({ newConversation, user }) => !newConversation || newConversation.createdAt <= user.createdAt);

const assistantUpdate = z.object({
  messageId: recordId,
  content: contentText,
  status: z.enum(assistantStatuses),
  updatedAt: timestamp,
  errorCode: z.enum(appErrorCodes).nullable().default(null),
});

function check<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const result = schema.safeParse(value);
  if (!result.success) throw new ConversationRepositoryError('invalid-input', result.error);
  return result.data;
}

/** The checks return the value with its defaults filled in. */
export const validateCompletedTurn = (value: AppendTurnInput) => check(turn, value);
export const validateAssistantUpdate = (value: AssistantUpdateInput) => check(assistantUpdate, value);
export const assertRecordId = (value: string) => check(recordId, value);
export const assertContentText = (value: string) => check(contentText, value);
export const assertMetadataKey = (value: string) => check(metadataKey, value);
export const assertTimestamp = (value: number) => check(timestamp, value);
/** The exclusive end of a page of messages. By default the newest page. */
export const checkBeforeOrdinal = (value: number | undefined) => check(endOrdinal, value);
const pageLimit = (fallback: number, maximum: number) => z.int().min(1).max(maximum).default(fallback);
const conversationLimit = pageLimit(30, 50);
const messageLimit = pageLimit(100, 100);
export const checkConversationLimit = (value: number | undefined) => check(conversationLimit, value);
export const checkMessageLimit = (value: number | undefined) => check(messageLimit, value);

// ------------------------------------------------------------------------ cursors

type Position = Pick<StoredConversation, 'updatedAt' | 'id'>;

const cursor = z.strictObject({ version: z.literal(1), updatedAt: z.int(), id: z.string().min(1) });

export function encodeConversationCursor({ updatedAt, id }: Position): string {
  return Buffer.from(JSON.stringify({ version: 1, updatedAt, id })).toString('base64url');
}

export function decodeConversationCursor(text: string): Position {
  try {
    if (text.length > 512) throw new Error('too long');
    return cursor.parse(JSON.parse(Buffer.from(text, 'base64url').toString('utf8')));
  } catch (error) {
    throw new ConversationRepositoryError('invalid-cursor', error);
  }
}

/** Sorts the newest conversation first. */
export function compareConversations(a: Position, b: Position): number {
  if (a.updatedAt !== b.updatedAt) return b.updatedAt - a.updatedAt;
  return a.id === b.id ? 0 : a.id < b.id ? 1 : -1;
}
