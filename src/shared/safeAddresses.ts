/** Checks for addresses that receive an API key or are opened in the browser. */

import type { AppErrorCode } from './errors.ts';

declare const URL: {
  canParse(text: string): boolean;
  new (text: string): { protocol: string; hostname: string; username: string; password: string };
};

interface Address {
  protocol: string;
  hostname: string;
}

/** Plain HTTP to this machine. */
export const isLocal = ({ protocol, hostname }: Address): boolean =>
  protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(hostname);

/** HTTPS, or plain HTTP to this machine. */
export const isEncryptedOrLocal = (address: Address): boolean => address.protocol === 'https:' || isLocal(address);

/** The error code when the text cannot be a provider's base URL. */
export function baseUrlProblem(text: string): AppErrorCode | undefined {
  // Paths are appended to it, so it must not have a query or fragment.
  if (!URL.canParse(text) || /[?#]/.test(text)) return 'INVALID_BASE_URL';
  const url = new URL(text);
  if (url.username || url.password) return 'INVALID_BASE_URL';
  return isEncryptedOrLocal(url) ? undefined : 'INSECURE_BASE_URL';
}

/** Whether a link may be opened in the user's browser. */
export function isSafeExternalLink(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, username, password } = new URL(text);
  return protocol === 'https:' && !username && !password;
}
