import { failures } from '../../shared/i18n/failures.ts';
import type { SafeStorage } from '../../shell/desktop.ts';
import type { ProviderRecord } from './appConfig.ts';

export type KeyStorage = Pick<
  SafeStorage,
  'isEncryptionAvailable' | 'isAsyncEncryptionAvailable' | 'encryptString' | 'decryptString'
>;

const sealedMark = 'enc:';

/** Scheme, host and port. Undefined when the text names no host. */
export function urlOrigin(url: string): string | undefined {
  const origin = URL.parse(url)?.origin;
  return origin === 'null' ? undefined : origin;
}

/** A key counts only for the host that it was stored for. */
export function hasUsableApiKey({ apiKeyEnc, apiKeyOrigin, baseURL }: ProviderRecord): boolean {
  const origin = urlOrigin(baseURL);
  return apiKeyEnc?.startsWith(sealedMark) === true && origin !== undefined && apiKeyOrigin === origin;
}

export function encryptApiKey(storage: KeyStorage, apiKey: string): string {
  if (!storage.isEncryptionAvailable()) throw new Error(failures.noSecretStore.said);
  return sealedMark + Buffer.from(storage.encryptString(apiKey)).toString('base64');
}

/** Empty when there is no key or it cannot be decrypted. */
export function decryptApiKey(storage: KeyStorage, stored = ''): string {
  if (!stored.startsWith(sealedMark) || !storage.isEncryptionAvailable()) return '';
  try {
    return storage.decryptString(Buffer.from(stored.slice(sealedMark.length), 'base64'));
  } catch {
    return '';
  }
}

/**
 * Returns false when the system can no longer decrypt the key. While its secret store is locked, the key counts as
 * kept.
 */
export const isApiKeyKept = (storage: KeyStorage, stored?: string): boolean =>
  !storage.isEncryptionAvailable() || decryptApiKey(storage, stored) !== '';
