import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { packages, sourcesOf } from './links.ts';
import { root } from './setup.mjs';

test.each(packages)('$archive was packed from its sources as they are: else npm run links', (link) => {
  const archive = readFileSync(join(root, link.archive));
  expect(archive.toString('latin1').endsWith(sourcesOf(link))).toBe(true);
});
