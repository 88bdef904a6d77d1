// A plugin's own process has no global of that name.
import { Buffer } from 'node:buffer';
import { isPlainRecord } from '../../../shared/json.ts';
import { CodedError } from '../../base/codedError.ts';

/** What crosses the border of a plugin is plain JSON, so that nothing in it can act by itself or be shared. */

export type PluginJsonCode = 'JSON_TOO_LARGE' | 'INVALID_JSON';

export class PluginJsonError extends CodedError<PluginJsonCode> {
  override readonly name = 'PluginJsonError';
}

const maxDepth = 24;
const unsafeKeys: readonly PropertyKey[] = ['__proto__', 'constructor', 'prototype'];

export function assertPlainJsonValue(value: unknown): void {
  checkValue(value, new Set(), 0);
}

/** `around` are the records and lists that the value lies in. */
function checkValue(value: unknown, around: Set<object>, depth: number): void {
  if (depth > maxDepth) throw new Error('JSON nesting too deep');
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return;
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new Error('non-finite number');
    return;
  }
  if (typeof value !== 'object') throw new Error('unsupported JSON value');
  if (around.has(value)) throw new Error('cyclic JSON value');
  around.add(value);
  if (Array.isArray(value)) {
    for (const element of value) checkValue(element, around, depth + 1);
  } else {
    for (const member of membersOf(value)) checkValue(member, around, depth + 1);
  }
  around.delete(value);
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

/** A copy that shares nothing with the value, and takes at most so many bytes as text. */
export function toBoundedJson<Value>(value: Value, maxBytes: number): Value {
  return copyBounded(value, maxBytes, assertPlainJsonValue);
}

/** For what comes from the application itself: a member that it leaves open is left out, as on its way to a page. */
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
