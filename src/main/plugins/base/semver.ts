/** Compares versions of plugins and of the application. */

export const semverPattern = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?$/;
/**
 * Counted over the whole text; `parseSemver` itself checks just the pattern.
 */
export const maxSemverLength = 64;

export interface VersionRange {
  readonly minInclusive?: string | undefined;
  readonly maxExclusive?: string | undefined;
}

export interface Semver {
  core: [major: number, minor: number, patch: number];
  /** Empty for a release. */
  prerelease: string[];
}

export function isSemver(text: unknown): text is string {
  return typeof text === 'string' && text.length <= maxSemverLength && semverPattern.test(text);
}

export function parseSemver(text: string): Semver {
  if (!semverPattern.test(text)) throw new Error(`无效语义版本：${text}`);
  // Just the first hyphen separates, as a pre-release may contain more: '1.2.3-a-b.4' leaves 'a'
  // and 'b.4', which are joined to 'a-b.4' and split into 'a-b' and '4'.
  const [core = '', ...rest] = text.split('-');
  const [major = 0, minor = 0, patch = 0] = core.split('.').map(Number);
  return { core: [major, minor, patch], prerelease: rest.length ? rest.join('-').split('.') : [] };
}

export function compareSemver(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [parseSemver(a), parseSemver(b)];
  for (const [index, number] of left.core.entries()) {
    // The parts are numbers here, so 1.0.10 is newer than 1.0.9.
    if (number !== right.core[index]) return number < right.core[index]! ? -1 : 1;
  }
  return comparePrereleases(left.prerelease, right.prerelease);
}

const sign = (difference: number) => Math.sign(difference) as -1 | 0 | 1;

/**
 * Gives 1 when `left` is newer. For a release against 'rc.1' the lengths are 0 and 2, and the sign
 * of 2 - 0 is 1.
 */
function comparePrereleases(left: readonly string[], right: readonly string[]): -1 | 0 | 1 {
  // A release is newer than all that led up to it.
  if (!left.length || !right.length) return sign(right.length - left.length);
  for (const [index, a] of left.entries()) {
    const b = right[index];
    // After equal parts the longer list is newer: 'alpha.1' follows 'alpha'.
    if (b === undefined) return 1;
    if (a === b) continue;
    const [aIsNumber, bIsNumber] = [/^\d+$/.test(a), /^\d+$/.test(b)];
    // As text, '10' would come before '2'.
    if (aIsNumber && bIsNumber) return sign(Number(a) - Number(b));
    if (aIsNumber !== bIsNumber) return aIsNumber ? -1 : 1;
    // Goes by character codes, so capitals come first: 'B' is older than 'a'.
    return a < b ? -1 : 1;
  }
  return left.length < right.length ? -1 : 0;
}

/**
 * A missing bound leaves its side open. A pre-release of the lower bound lies outside the range,
 * one of the upper bound inside.
 */
export function isVersionInRange(version: string, { minInclusive, maxExclusive }: VersionRange): boolean {
  if (minInclusive !== undefined && compareSemver(version, minInclusive) < 0) return false;
  return maxExclusive === undefined || compareSemver(version, maxExclusive) < 0;
}
