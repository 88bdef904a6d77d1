import { createHash } from 'node:crypto';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';

const hash = (content: string | Uint8Array) => createHash('sha256').update(content);

export const sha256 = (content: string | Uint8Array) => hash(content).digest('hex');

/** A short hash of the content, which serves as its id. */
export const nameOf = (content: unknown, digits: number) => sha256(canonicalizeJcs(content)).slice(0, digits);

/** A number below `limit` that looks random and is the same for the same words on every machine. */
export function drawNumber(limit: number, ...words: readonly (string | number)[]): number {
  return Number(hash(words.join('\0')).digest().readBigUInt64BE() % BigInt(limit));
}
