/*
 * Feeds both retry helpers an action that fails with the listed codes and then succeeds; an
 * emptied list proves that each failure was retried.
 */
import { expect, test } from 'vitest';
import { insist, insistPatiently } from './disk.ts';

test('a file that another program holds for a moment is waited for, a missing one is not', async () => {
  const failures = ['EPERM', 'EBUSY'];
  const tries = (list: string[]) => () => {
    const code = list.shift();
    if (code) throw Object.assign(new Error(code), { code });
  };
  insist(tries(failures));
  expect(failures).toEqual([]);
  const more = ['EBUSY', 'EACCES'];
  await insistPatiently(tries(more));
  expect(more).toEqual([]);
  await expect(insistPatiently(tries(['ENOENT']))).rejects.toThrow('ENOENT');
  expect(() => insist(tries(['ENOENT']))).toThrow('ENOENT');
  // Pauses double from 5 ms; the seventh failure finds 320, above 200, and is thrown.
  expect(() => insist(tries(Array(99).fill('EACCES')))).toThrow('EACCES');
});
