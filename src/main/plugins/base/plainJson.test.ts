/*
 * Checks that toBoundedJson returns an independent copy, refuses what plain JSON cannot hold, and
 * treats both limits as inclusive.
 */
import { expect, test } from 'vitest';
import { toBoundedJson } from './plainJson.ts';

/** Lists in lists, with `inside` in the innermost one. */
const nested = (lists: number, ...inside: unknown[]): unknown =>
  lists === 1 ? inside : [nested(lists - 1, ...inside)];

// The same leaf under two keys is no cycle, because checkValue forgets a record once its members
// are done. Parsing the text then yields two separate objects.
test('a copy shares nothing with the value', () => {
  const leaf = { deep: [1, null, '叶'] };
  const copy = toBoundedJson({ left: leaf, right: leaf }, 100);
  expect(copy).toEqual({ left: leaf, right: leaf });
  expect(copy.left).not.toBe(leaf);
  expect(copy.left).not.toBe(copy.right);
});

/**
 * The cycle runs through a list, so records and lists must both be tracked.
 */
const circle: Record<string, unknown> = {};
circle.self = [circle];

test.each<[string, unknown]>([
  ['a circle', circle],
  ['a missing value', { a: undefined }],
  ['a missing element', new Array(1)],
  ['NaN', [Number.NaN]],
  ['an infinity', Number.POSITIVE_INFINITY],
  ['a date', new Date(0)],
  ['bytes', Buffer.from('a')],
  ['an object of a class', new (class Person {})()],
  ['a function', { toJSON: () => 1 }],
  ['a computed entry', Object.defineProperty({}, 'a', { get: () => 1, enumerable: true })],
  ['a hidden entry', Object.defineProperty({}, 'a', { value: 1 })],
  ['a symbol', { [Symbol('a')]: 1 }],
  ['the key "constructor"', { constructor: 1 }],
  ['the key "__proto__"', JSON.parse('{"__proto__":{}}')],
  ['a number 25 lists down', nested(25, 1)],
])('refuses %s', (_, value) => {
  expect(() => toBoundedJson(value, 1000)).toThrow(expect.objectContaining({ code: 'INVALID_JSON' }));
});

// The innermost of 25 lists has depth 24, which is still allowed. The character takes three bytes
// and its quotes two, so five bytes suffice until "a" is added.
test('the limits themselves are allowed', () => {
  expect(toBoundedJson(nested(25), 1000)).toEqual(nested(25));
  expect(toBoundedJson('字', 5)).toBe('字');
  expect(() => toBoundedJson('字a', 5)).toThrow(expect.objectContaining({ code: 'JSON_TOO_LARGE' }));
});
