import { createHash } from 'node:crypto';

/** An id that tells nothing about what it was made of: the ids of an agent's own sessions never leave it. */
export const deriveOpaqueId = (...parts: readonly string[]): string =>
  createHash('sha256').update(parts.join('\0')).digest('hex').slice(0, 32);

export const isOpaqueId = (value: string): boolean => /^[0-9a-f]{32}$/.test(value);
