import type { Disk } from '../base/disk.ts';
import { Keyring, KeyringError, type KeyringReason, type OpenedStore } from '../base/keyring.ts';
import type { SecretStorage } from '../base/secretStorage.ts';
import { StoreFolder } from '../base/storeFolder.ts';
import { ConversationCrypto } from './conversationCrypto.ts';
import { SqliteConversationRepository } from './sqliteConversationRepository.ts';

const databaseName = 'conversations.sqlite3';
const maxKeys = 8;

/** The saved history while its key is in memory. */
export type EncryptedHistoryHandle = OpenedStore<SqliteConversationRepository>;

export interface EncryptedHistoryGiven {
  /** The history's own folder. */
  directory: string;
  storage: SecretStorage;
  now: () => number;
  /** Called with errors that come when a change is already stored. */
  onLateFailure: (error: unknown) => void;
  disk?: Disk;
}

const fail = (reason: KeyringReason, cause?: unknown) => new KeyringError('聊天密钥环错误：', reason, cause);

/** Must not overlap with another call, a reset or a deletion for the same folder. */
export async function openEncryptedHistory(given: EncryptedHistoryGiven): Promise<EncryptedHistoryHandle> {
  const folder = new StoreFolder(given.directory, databaseName, given.disk);
  const createCrypto = (key: Uint8Array) => new ConversationCrypto(key);
  const keyring = new Keyring({ ...given, folder, maxKeys, fail, createCrypto });
  const { onLateFailure, disk } = given;
  const path = folder.databasePath;
  return keyring.openStore((crypto) => new SqliteConversationRepository({ path, crypto, onLateFailure, disk }));
}

/** Deletes everything, the key included, and opens an empty history with a new key. */
export async function resetEncryptedHistory(given: EncryptedHistoryGiven): Promise<EncryptedHistoryHandle> {
  deleteEncryptedHistoryFiles(given);
  return openEncryptedHistory(given);
}

export function deleteEncryptedHistoryFiles(given: EncryptedHistoryGiven): void {
  new StoreFolder(given.directory, databaseName, given.disk).deleteAll(given.onLateFailure);
}

export const hasEncryptedHistoryFiles = (directory: string): boolean =>
  new StoreFolder(directory, databaseName).hasFiles();

export const measureEncryptedHistoryBytes = (directory: string): number =>
  new StoreFolder(directory, databaseName).measure();
