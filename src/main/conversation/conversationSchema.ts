/*
 * Creates the SQLite tables for saved conversations and refuses a database whose version it does
 * not know. The version is kept in user_version: 0 gets the main tables, 1 already has them, and
 * both then get the side tables if these are missing. Texts go into sealed column groups, while
 * ids, roles, states and times stay plain, so that SQL can check and sort them.
 */
import type { Database } from '../base/database.ts';
import { ConversationRepositoryError } from './conversationRepository.ts';

const schemaVersion = 1;

/**
 * Fits into a table only once, because crypto_version has the same name for every sealed field.
 * The text ends without a comma, which the place of use has to add.
 */
const sealed = (name: string) => `
  ${name}_cipher BLOB NOT NULL,
  ${name}_iv BLOB NOT NULL CHECK (length(${name}_iv) = 12),
  ${name}_tag BLOB NOT NULL CHECK (length(${name}_tag) = 16),
  crypto_version INTEGER NOT NULL CHECK (crypto_version > 0)`;

/**
 * Has no IF NOT EXISTS, so it must run only on a database at version 0. The cascades work only on
 * a connection with foreign keys enabled.
 */
const tables = `
CREATE TABLE conversations (
  id TEXT PRIMARY KEY NOT NULL CHECK (length(id) BETWEEN 1 AND 64),${sealed('title')},
  created_at INTEGER NOT NULL CHECK (created_at >= 0),
  updated_at INTEGER NOT NULL CHECK (updated_at >= created_at),
  last_message_at INTEGER NOT NULL CHECK (last_message_at >= created_at),
  message_count INTEGER NOT NULL DEFAULT 0 CHECK (message_count >= 0)
) STRICT;
CREATE INDEX conversations_updated_at_idx ON conversations (updated_at DESC, id DESC);

CREATE TABLE messages (
  id TEXT PRIMARY KEY NOT NULL CHECK (length(id) BETWEEN 1 AND 64),
  conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
  ordinal INTEGER NOT NULL CHECK (ordinal >= 1),
  role TEXT NOT NULL CHECK (role IN ('user', 'assistant')),
  origin TEXT NOT NULL CHECK (origin IN ('user', 'model')),
  status TEXT NOT NULL
    CHECK (status IN ('complete', 'pending', 'streaming', 'cancelled', 'failed', 'interrupted')),${sealed('content')},
  request_id TEXT,
  provider_id TEXT,
  model TEXT,
  error_code TEXT,
  created_at INTEGER NOT NULL CHECK (created_at >= 0),
  updated_at INTEGER NOT NULL CHECK (updated_at >= created_at),
  UNIQUE (conversation_id, ordinal)
) STRICT;
CREATE INDEX messages_conversation_ordinal_idx ON messages (conversation_id, ordinal DESC);
CREATE INDEX messages_request_id_idx ON messages (request_id) WHERE request_id IS NOT NULL;

CREATE TABLE metadata (
  key TEXT PRIMARY KEY NOT NULL CHECK (length(key) BETWEEN 1 AND 128),
  value TEXT NOT NULL
) STRICT;
`;

/** Created when missing, whatever the schema version. */
const sideTables = `
CREATE TABLE IF NOT EXISTS proactive_message_contexts (
  user_message_id TEXT PRIMARY KEY NOT NULL REFERENCES messages (id) ON DELETE CASCADE,
  conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,${sealed('snapshot')},
  created_at INTEGER NOT NULL CHECK (created_at >= 0)
) STRICT;
CREATE TABLE IF NOT EXISTS conversation_sources (
  conversation_id TEXT PRIMARY KEY NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
  source TEXT NOT NULL CHECK (source = 'wechat')
) STRICT;
`;

export function migrateConversationSchema(database: Database): void {
  const version = database.pragma('user_version');
  // Checked before the first write, so that a refused database is left unchanged.
  if (version !== 0 && version !== schemaVersion) throw new ConversationRepositoryError('unsupported-schema');
  database.write(() => {
    // The version is set along with the tables. Version 1 without them would keep later runs from
    // creating them.
    if (version === 0) database.exec(`${tables}PRAGMA user_version = ${schemaVersion};`);
    database.exec(sideTables);
  });
}
