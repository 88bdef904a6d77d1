/*
 * Filters one mixed list with the file name check and expects exactly the valid names back, in
 * order.
 */
import { expect, test } from 'vitest';
import { isSafeFileName } from './schemas.ts';

test('a name that is safe for a file on every system', () => {
  const safe = ['notes', 'a.b', '资料', 'con-notes', 'a'.repeat(64)];
  const unsafe = [
    '',
    ' notes',
    'notes ',
    'notes.',
    '.',
    '..',
    'a/b',
    'a\\b',
    'CON',
    'com1.txt',
    'a\tb',
    'a'.repeat(65),
  ];
  // 33 emoji have a `length` of 66, above the limit of 64, and 7 is no string.
  expect([...safe, ...unsafe, '😀'.repeat(33), 7].filter(isSafeFileName)).toEqual(safe);
});
