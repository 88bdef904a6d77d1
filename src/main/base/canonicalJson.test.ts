/*
 * Checks canonicalizeJcs from both sides: fixed samples and generated JSON must give one exact
 * text whatever the key order, and values that JSON cannot bring back must throw the message for
 * their kind.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { canonicalizeJcs } from './canonicalJson.ts';

test('a value has one text, whoever wrote it in whatever order', () => {
  const value = {
    b: [1, true, null, 'x'],
    a: { é: 1e21, e: 1e-7 },
    B: [-1.5, 0.000001, 100000000000000000000],
    '': {},
  };
  expect(canonicalizeJcs(value)).toBe(
    '{"":{},"B":[-1.5,0.000001,100000000000000000000],"a":{"e":1e-7,"é":1e+21},"b":[1,true,null,"x"]}',
  );
  // The emoji comes before U+FB33 by its code units, and after it by its number.
  expect(canonicalizeJcs({ '\uFB33': 1, '😀': 2 })).toBe('{"😀":2,"\uFB33":1}');
  expect(canonicalizeJcs('"\\/\b\t\n\f\r\u0000\u001F\u007F\u2028é')).toBe(
    '"\\"\\\\/\\b\\t\\n\\f\\r\\u0000\\u001f\u007F\u2028é"',
  );

  // As a reviver this runs on inner values first, so objects at each depth get their keys
  // reversed. Arrays stay as they are, because their order is part of the value.
  const turnRound = (_name: string, part: unknown) =>
    part && typeof part === 'object' && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).reverse())
      : part;
  fc.assert(
    fc.property(fc.jsonValue({ stringUnit: 'grapheme' }), (json) => {
      const text = canonicalizeJcs(json);
      expect(JSON.parse(text)).toEqual(json);
      expect(canonicalizeJcs(JSON.parse(JSON.stringify(json), turnRound))).toBe(text);
    }),
  );
});

test('what its text would not bring back is refused, however deep it lies', () => {
  const refused: [string, unknown[]][] = [
    ['JCS不接受未配对高代理项', ['\uD83D', '\uD83D\uD83D\uDE00', { '\uD83D': 1 }]],
    ['JCS不接受未配对低代理项', ['\uDE00', '😀\uDE00\uD83D']],
    ['JCS不接受非有限数字或负零', [Number.NaN, Number.POSITIVE_INFINITY, -0]],
    ['JCS不接受稀疏数组', [Array(1)]],
    [
      'JCS只接受I-JSON值',
      [undefined, 1n, Symbol(), () => {}, new Date(0), new Uint8Array(1), new Map(), new URL('a:b')],
    ],
  ];
  for (const [message, values] of refused) {
    for (const value of values) expect(() => canonicalizeJcs({ deep: [value] })).toThrow(message);
  }
});
