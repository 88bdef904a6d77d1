/*
 * Pins how versions are ordered, which texts are refused as versions, and how the two ends of a
 * range differ.
 */
import { expect, test } from 'vitest';
import { compareSemver, isSemver, isVersionInRange, parseSemver } from './semver.ts';

test('versions have one order', () => {
  const inOrder = [
    '0.9.10',
    '1.0.0-2',
    '1.0.0-10',
    '1.0.0-B',
    '1.0.0-a',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-rc.1',
    '1.0.0',
    '1.99.99',
    '2.0.0',
  ];
  // Reversed first, so that a comparison which found everything equal would fail.
  expect([...inOrder].reverse().sort(compareSemver)).toEqual(inOrder);
  expect(compareSemver('1.0.0-01.b', '1.0.0-1.a')).toBe(0);
  expect(parseSemver('1.2.3-a-b.4')).toEqual({ core: [1, 2, 3], prerelease: ['a-b', '4'] });
});

test('what is no version', () => {
  // The long one has 6 + 59 = 65 characters, one over the limit.
  for (const text of ['1.0', 'v1.0.0', '1.0.0+build.1', `1.0.0-${'a'.repeat(59)}`, '1.0.0\n', 100]) {
    expect(isSemver(text), String(text)).toBe(false);
  }
  expect(() => compareSemver('1.0.0', 'new')).toThrow('无效语义版本：new');
});

test('the end of a range lies outside it', () => {
  const range = { minInclusive: '0.4.2', maxExclusive: '0.6.0' };
  // 0.6.0-rc.1 fits, since it comes before 0.6.0.
  const fits = ['0.4.1', '0.4.2', '0.6.0-rc.1', '0.6.0'].map((version) => isVersionInRange(version, range));
  expect(fits).toEqual([false, true, true, false]);
  expect(isVersionInRange('7.0.0', {})).toBe(true);
});
