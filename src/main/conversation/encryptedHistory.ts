import type { Disk } from '../base/disk.ts';
import { Keyring, KeyringError, type KeyringReason } from '../base/keyring.ts';
import type { SecretStorage } from '../base/secretStorage.ts';
import { StoreFolder } from '../base/storeFolder.ts';
import { ConversationCrypto } from './conversationCrypto.ts';
import { SqliteConversationRepository } from './sqliteConversationRepository.ts';

const databaseName = 'conversations.sqlite3';
const maxKeys = 8;

/** The saved history while its key is in memory. */
export interface EncryptedHistoryHandle {
  repository: SqliteConversationRepository;
  /** The repository does not do it when it closes. */
  destroyKey(): void;
}

export interface EncryptedHistoryOptions {
  /** The history's own folder. */
  directory: string;
  storage: SecretStorage;
  now: () => number;
  /** Takes what goes wrong after a change has been stored. */
  onLateFailure: (error: unknown) => void;
  disk?: Disk;
}

const fail = (reason: KeyringReason, cause?: unknown) => new KeyringError('聊天密钥环错误：', reason, cause);

/** Two calls for the same folder must not overlap, nor one with a reset or a deletion. */
export async function openEncryptedHistory(options: EncryptedHistoryOptions): Promise<EncryptedHistoryHandle> {
  const folder = new StoreFolder(options.directory, databaseName, options.disk);
  const createCrypto = (key: Uint8Array) => new ConversationCrypto(key);
  const keyring = new Keyring({ ...options, folder, maxKeys, fail, createCrypto });
  const unlocked = await keyring.unlock();
  if (unlocked.status === 'locked') throw fail(unlocked.reason);
  const key = unlocked.status === 'ready' ? unlocked.keyring : await keyring.create();
  try {
    const { onLateFailure, disk } = options;
    const path = folder.databasePath;
    const repository = new SqliteConversationRepository({ path, crypto: key.crypto, onLateFailure, disk });
    return { repository, destroyKey: () => key.destroy() };
  } catch (error) {
    key.destroy();
    throw error;
  }
}

/** Everything goes, the old key with it; an empty history under a new key takes its place. */
export async function resetEncryptedHistory(options: EncryptedHistoryOptions): Promise<EncryptedHistoryHandle> {
  deleteEncryptedHistoryFiles(options);
  return openEncryptedHistory(options);
}

export function deleteEncryptedHistoryFiles(options: EncryptedHistoryOptions): void {
  new StoreFolder(options.directory, databaseName, options.disk).deleteAll(options.onLateFailure);
}

export const hasEncryptedHistoryFiles = (directory: string): boolean =>
  new StoreFolder(directory, databaseName).hasFiles();

export const measureEncryptedHistoryBytes = (directory: string): number =>
  new StoreFolder(directory, databaseName).measure();
