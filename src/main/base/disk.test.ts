import { expect, test } from 'vitest';
import { insist } from './disk.ts';

test('a file that another program holds for a moment is waited for, a missing one is not', () => {
  const failures = ['EPERM', 'EBUSY'];
  const tries = (list: string[]) => () => {
    const code = list.shift();
    if (code) throw Object.assign(new Error(code), { code });
  };
  insist(tries(failures));
  expect(failures).toEqual([]);
  expect(() => insist(tries(['ENOENT']))).toThrow('ENOENT');
  expect(() => insist(tries(Array(99).fill('EACCES')))).toThrow('EACCES');
});
