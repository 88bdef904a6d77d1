import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createPacks } from '../../../scripts/content.ts';
import { loadRoutineFallbackPack } from './checkIns/routinePack.ts';
import { loadProactiveFallbackPack } from './lines/linePack.ts';
import { loadTapReplyFallbackPack } from './tapReplies/tapReplyPack.ts';

const content = join(import.meta.dirname, '../../../resources/content');

test.each([
  ['quotes', loadProactiveFallbackPack, 48],
  ['tap-replies', loadTapReplyFallbackPack, 24],
  ['routine-reminders', loadRoutineFallbackPack, 24],
] as const)('The pack in %s is whole, and the one that its texts give', (family, load, length) => {
  const [packPath, provenancePath] = ['fallback-v1.json', 'fallback-v1.provenance.json'].map((name) =>
    join(content, family, name),
  ) as [string, string];
  const { pack } = load(packPath, provenancePath);
  expect(pack.items).toHaveLength(length);
  const { source } = JSON.parse(readFileSync(join(content, 'routine-reminders/fallback-v1.json'), 'utf8'));
  const written = createPacks(pack.generatedAt, source.commit).find((made) => made.family === family)!;
  expect(readFileSync(packPath, 'utf8')).toBe(written.pack);
  expect(readFileSync(provenancePath, 'utf8')).toBe(written.provenance);
});
