import type { SQLOutputValue } from 'node:sqlite';
import { z } from 'zod';
import { conversationSources, messageRoles, messageStatuses } from '../../shared/conversation.ts';
import { appErrorCodes } from '../../shared/errors.ts';
import type { ProactiveSourceContext } from '../../shared/proactive.ts';
import type { Database } from '../base/database.ts';
import { type EncryptedField, encryptedField, orUnreadable } from '../base/fieldCipher.ts';
import type { ConversationCrypto } from './conversationCrypto.ts';
import { ConversationRepositoryError, type StoredConversation, type StoredMessage } from './conversationRepository.ts';
import { proactiveSourceContext } from './repositoryChecks.ts';

/** How stored rows become records. Each select names its columns as the record does. */

type Row = Record<string, SQLOutputValue>;

const selectSealed = (name: string) =>
  `${name}_cipher AS ciphertext, ${name}_iv AS iv, ${name}_tag AS tag, crypto_version AS cryptoVersion`;

export const selectConversations = `
  SELECT id, coalesce(source, 'desktop') AS source, created_at AS createdAt, updated_at AS updatedAt,
    last_message_at AS lastMessageAt, message_count AS messageCount, ${selectSealed('title')}
  FROM conversations LEFT JOIN conversation_sources ON conversation_id = id`;

export const selectMessages = `
  SELECT id, conversation_id AS conversationId, ordinal, role, origin, status, request_id AS requestId,
    provider_id AS providerId, model, error_code AS errorCode, created_at AS createdAt, updated_at AS updatedAt,
    ${selectSealed('content')}
  FROM messages`;

const selectContext = `
  SELECT ${selectSealed('snapshot')} FROM proactive_message_contexts WHERE user_message_id = ? AND conversation_id = ?`;

const time = z.int().min(0);
const text = z.string().nullable();
const conversationRow = encryptedField.extend({
  id: z.string(),
  source: z.enum(conversationSources),
  createdAt: time,
  updatedAt: time,
  lastMessageAt: time,
  messageCount: z.int(),
});

const messageRow = encryptedField.extend({
  id: z.string(),
  conversationId: z.string(),
  ordinal: z.int(),
  role: z.enum(messageRoles),
  origin: z.enum(['user', 'model']),
  status: z.enum(messageStatuses),
  requestId: text,
  providerId: text,
  model: text,
  errorCode: z.enum(appErrorCodes).nullable(),
  createdAt: time,
  updatedAt: time,
});

export function readConversation(raw: Row, crypto: ConversationCrypto): StoredConversation {
  const { ciphertext, iv, tag, cryptoVersion, ...record } = readRow(conversationRow, raw);
  const field = { ciphertext, iv, tag, cryptoVersion };
  const title = orUnreadable(() => crypto.decryptConversationTitle(record.id, field));
  return { ...record, title, titleUnreadable: title === null };
}

export function readMessage(raw: Row, crypto: ConversationCrypto, database: Database): StoredMessage {
  const { ciphertext, iv, tag, cryptoVersion, ...record } = readRow(messageRow, raw);
  const field = { ciphertext, iv, tag, cryptoVersion };
  const content = orUnreadable(() =>
    crypto.decryptMessageContent(record.conversationId, record.id, record.role, field),
  );
  return { ...record, content, contentUnreadable: content === null, ...readContext(record, crypto, database) };
}

function readContext(
  { id, conversationId, role }: Pick<StoredMessage, 'id' | 'conversationId' | 'role'>,
  crypto: ConversationCrypto,
  database: Database,
): { sourceContext: ProactiveSourceContext | null; sourceContextUnreadable: boolean } {
  try {
    const row = role === 'user' && database.prepare(selectContext).get(id, conversationId);
    if (!row) return { sourceContext: null, sourceContextUnreadable: false };
    const json = crypto.decryptProactiveContext(conversationId, id, readRow(encryptedField, row));
    return { sourceContext: proactiveSourceContext.parse(JSON.parse(json)), sourceContextUnreadable: false };
  } catch {
    return { sourceContext: null, sourceContextUnreadable: true };
  }
}

function readRow<Schema extends z.ZodType>(schema: Schema, raw: Row): z.output<Schema> {
  const result = schema.safeParse(raw);
  if (!result.success) throw new ConversationRepositoryError('integrity-failed', result.error);
  return result.data;
}

/** The four columns of a sealed value, in the order in which every table has them. */
export const sealedColumns = ({ ciphertext, iv, tag, cryptoVersion }: EncryptedField) =>
  [ciphertext, iv, tag, cryptoVersion] as const;
