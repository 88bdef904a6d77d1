import { createHash } from 'node:crypto';

/** A hash that stands for an agent's own ids, since those must not leave the agent. */
export const deriveOpaqueId = (...parts: readonly string[]): string =>
  createHash('sha256').update(parts.join('\0')).digest('hex').slice(0, 32);

export const isOpaqueId = (value: string): boolean => /^[0-9a-f]{32}$/.test(value);
