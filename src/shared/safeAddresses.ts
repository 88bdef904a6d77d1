/** Which addresses the application may send a key to or have opened. */

import type { AppErrorCode } from './errors.ts';

declare const URL: {
  canParse(text: string): boolean;
  new (text: string): { protocol: string; hostname: string; username: string; password: string };
};

interface Address {
  protocol: string;
  hostname: string;
}

/** HTTP to this machine. */
export const isLocal = ({ protocol, hostname }: Address): boolean =>
  protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(hostname);

/** HTTPS, or HTTP to this machine. */
export const isEncryptedOrLocal = (address: Address): boolean => address.protocol === 'https:' || isLocal(address);

/** What keeps an address from being the base URL of a model provider. */
export function baseUrlProblem(text: string): AppErrorCode | undefined {
  // A path is added to it later, so nothing may follow its own.
  if (!URL.canParse(text) || /[?#]/.test(text)) return 'INVALID_BASE_URL';
  const url = new URL(text);
  if (url.username || url.password) return 'INVALID_BASE_URL';
  return isEncryptedOrLocal(url) ? undefined : 'INSECURE_BASE_URL';
}

/** A link that the user's browser may be asked to open. */
export function isSafeExternalLink(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, username, password } = new URL(text);
  return protocol === 'https:' && !username && !password;
}
