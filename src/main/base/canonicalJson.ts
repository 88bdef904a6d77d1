import { isPlainRecord } from '../../shared/json.ts';

/**
 * Serializes JSON canonically (RFC 8785), so that equal values have equal hashes and signatures. Throws for a value
 * that would not survive the round trip.
 */
export function canonicalizeJcs(value: unknown): string {
  if (value === null || typeof value === 'boolean') return String(value);
  if (typeof value === 'string') return writeText(value);
  if (typeof value === 'number') return writeNumber(value);
  if (Array.isArray(value)) return `[${Array.from(value.keys(), (index) => writeElement(value, index)).join()}]`;
  if (!isPlainRecord(value)) throw new Error('JCS只接受I-JSON值');
  const members = Object.keys(value).sort();
  return `{${members.map((name) => `${writeText(name)}:${canonicalizeJcs(value[name])}`).join()}}`;
}

function writeText(text: string): string {
  const [unpaired] = /[\uD800-\uDBFF](?![\uDC00-\uDFFF])|(?<![\uD800-\uDBFF])[\uDC00-\uDFFF]/.exec(text) ?? [];
  if (unpaired) throw new Error(`JCS不接受未配对${unpaired < '\uDC00' ? '高' : '低'}代理项`);
  return JSON.stringify(text);
}

function writeNumber(value: number): string {
  if (!Number.isFinite(value) || Object.is(value, -0)) throw new Error('JCS不接受非有限数字或负零');
  return JSON.stringify(value);
}

function writeElement(list: unknown[], index: number): string {
  if (!(index in list)) throw new Error('JCS不接受稀疏数组');
  return canonicalizeJcs(list[index]);
}

/** Parses canonical JSON. Throws `complaint` for any other spelling of the same value. */
export function parseCanonicalJson(text: string, complaint: string): unknown {
  const value: unknown = JSON.parse(text);
  if (canonicalizeJcs(value) !== text) throw new Error(complaint);
  return value;
}

const utf8 = new TextDecoder('utf-8', { fatal: true });

/** Throws for invalid UTF-8. Drops a byte order mark. */
export const decodeUtf8 = (bytes: Uint8Array): string => utf8.decode(bytes);
