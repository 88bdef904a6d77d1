// Imported, since the process of a plugin has no such global.
import { Buffer } from 'node:buffer';
import { isPlainRecord } from '../../../shared/json.ts';
import { CodedError } from '../../base/codedError.ts';

/**
 * Plugins and the application exchange only plain JSON. It has no code that could run, and nothing that both sides
 * could change.
 */

export type PluginJsonCode = 'JSON_TOO_LARGE' | 'INVALID_JSON';

export class PluginJsonError extends CodedError<PluginJsonCode> {
  override readonly name = 'PluginJsonError';
}

const maxDepth = 24;
const unsafeKeys: readonly PropertyKey[] = ['__proto__', 'constructor', 'prototype'];

export function assertPlainJsonValue(value: unknown): void {
  checkValue(value, new Set(), 0);
}

/** `parents`: the records and lists around the value, to find a cycle. */
function checkValue(value: unknown, parents: Set<object>, depth: number): void {
  if (depth > maxDepth) throw new Error('JSON nesting too deep');
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return;
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new Error('non-finite number');
    return;
  }
  if (typeof value !== 'object') throw new Error('unsupported JSON value');
  if (parents.has(value)) throw new Error('cyclic JSON value');
  parents.add(value);
  if (Array.isArray(value)) {
    for (const element of value) checkValue(element, parents, depth + 1);
  } else {
    for (const member of membersOf(value)) checkValue(member, parents, depth + 1);
  }
  parents.delete(value);
}

function* membersOf(record: object): Generator<unknown> {
  if (!isPlainRecord(record)) throw new Error('non-plain JSON object');
  for (const key of Reflect.ownKeys(record)) {
    if (typeof key === 'symbol') throw new Error('symbol JSON key');
    if (unsafeKeys.includes(key)) throw new Error('unsafe JSON key');
    const member = Object.getOwnPropertyDescriptor(record, key);
    if (!member?.enumerable || !('value' in member)) throw new Error('non-data JSON property');
    yield member.value;
  }
}

/** Copies a plain JSON value. Throws when its text takes more than `maxBytes`. */
export function toBoundedJson<Value>(value: Value, maxBytes: number): Value {
  return copyBounded(value, maxBytes, assertPlainJsonValue);
}

/** For values of the application itself: undefined members are dropped, as on their way to a page. */
export function copyBounded<Value>(value: Value, maxBytes: number, check = (_: unknown) => {}): Value {
  let text: string;
  try {
    check(value);
    text = JSON.stringify(value);
  } catch (error) {
    throw new PluginJsonError('INVALID_JSON', '数据必须是有限、无循环且键名安全的 JSON 值', error);
  }
  if (Buffer.byteLength(text) > maxBytes) {
    throw new PluginJsonError('JSON_TOO_LARGE', `JSON 数据超过 ${maxBytes} 字节`);
  }
  return JSON.parse(text) as Value;
}
