/*
 * Loads the built-in packs from the resources folder with their own loaders and checks them in two
 * ways. Packs made anew by `createPacks` must equal the stored files character for character, so a
 * text changed without writing the files again fails. Then the moments of the day must each offer
 * enough variety to choose from.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createPacks } from '../../../scripts/content.ts';
import { proactiveMoments } from '../../shared/proactive.ts';
import { loadRoutineFallbackPack } from './checkIns/routinePack.ts';
import { loadProactiveFallbackPack } from './lines/linePack.ts';
import { loadTapReplyFallbackPack } from './tapReplies/tapReplyPack.ts';

const pathsOf = (family: string) =>
  ['fallback-v1.json', 'fallback-v1.provenance.json'].map((name) =>
    join(import.meta.dirname, '../../../resources/content', family, name),
  ) as [string, string];

test.each([
  ['quotes', loadProactiveFallbackPack],
  ['tap-replies', loadTapReplyFallbackPack],
  ['routine-reminders', loadRoutineFallbackPack],
] as const)('The pack in %s can be loaded, and is the one that its texts give', (family, load) => {
  const [packPath, provenancePath] = pathsOf(family);
  const { generatedAt } = load(packPath, provenancePath).pack;
  // `createPacks` takes one commit for all families, and it is read from the routine pack even
  // when another family is under test.
  const { source } = JSON.parse(readFileSync(pathsOf('routine-reminders')[0], 'utf8'));
  const written = createPacks(generatedAt, source.commit).find((made) => made.family === family)!;
  expect(readFileSync(packPath, 'utf8')).toBe(written.pack);
  expect(readFileSync(provenancePath, 'utf8')).toBe(written.provenance);
});

test('Something fits at every moment, whatever was said just before', () => {
  const lines = loadProactiveFallbackPack(...pathsOf('quotes')).pack.items;
  const checkIns = loadRoutineFallbackPack(...pathsOf('routine-reminders')).pack.items;
  // More does not fit into a bubble at a glance.
  expect(lines.filter(({ text }) => text['zh-CN'].length > 48 || text.en.length > 160)).toEqual([]);
  for (const moment of proactiveMoments) {
    const isNow = ({ moments }: { moments: string[] }) => moments.includes(moment);
    expect(new Set(lines.filter(isNow).map(({ primaryCategory }) => primaryCategory)).size).toBe(6);
    // A check-in never has the type of the one before, so three types at a moment leave at least
    // two to choose from.
    expect(new Set(checkIns.filter(isNow).map(({ reminderType }) => reminderType)).size).toBe(3);
  }
});
