/*
 * Checks the bundled catalog as a whole, how its pictures are split between plugins, and what the
 * checks refuse. The counts are exact, so adding or removing a picture means changing them here
 * too.
 */
import { expect, test } from 'vitest';
import { assertBundledAssetPath, characterImagePluginForPath, characterImageResourcePaths } from './assets.ts';
import { bundledCharacterCatalog } from './catalog.ts';
import { assertCharacterCatalog, summarizeCharacterCatalog } from './checks.ts';

test('the catalog is whole and cannot be changed', () => {
  // 33 different pictures for mossbell and 35 for brindel make 68; paths used twice count once.
  expect(summarizeCharacterCatalog()).toEqual({
    schemaVersion: 1,
    source: 'bundled',
    characterIds: ['mossbell', 'brindel'],
    assetCount: 68,
    reactionCount: 12,
    ambientMotionCount: 8,
  });
  // Writes through the name that was exported before freezing, so it throws only if that very
  // object was frozen, nested records included.
  expect(() => Object.assign(bundledCharacterCatalog.characters.mossbell.reactions.received, { cycleMs: 1 })).toThrow();
});

test('each plugin carries its own pictures', () => {
  // Five rest screen pictures and 17 football frames.
  expect(characterImageResourcePaths('builtin.rest-screen')).toHaveLength(22);
  // Two dizzy, four shake and one shot put picture.
  expect(characterImageResourcePaths('builtin.interaction-packs')).toHaveLength(7);
  for (const [path, owner] of [
    ['assets/characters/brindel/rest-screen/side-right-v02.png', 'builtin.rest-screen'],
    ['assets/pet-shot-put/mossbell-return-left-v01.png', 'builtin.interaction-packs'],
    ['assets/characters/brindel/rest-screen/front-v01.png', null],
    ['assets/vantrel-pet-neutral.png', null],
  ]) {
    expect(characterImagePluginForPath(path ?? '')).toBe(owner);
  }
});

test('a broken catalog is refused with the first thing that is wrong', () => {
  type Draft = { [key: string]: unknown; characters: Record<string, Record<string, Record<string, unknown>>> };
  // The first case spoils the source as well, which proves that the schema version is checked
  // before it.
  for (const [message, spoil] of [
    ['unsupported character catalog schema', (draft) => Object.assign(draft, { schemaVersion: 2, source: 'web' })],
    ['unsupported character catalog source', (draft) => Object.assign(draft, { source: 'web' })],
    ['character catalog entries are required', (draft) => Object.assign(draft, { characters: 2 })],
    ['character catalog ids do not match the application contract', (draft) => delete draft.characters.brindel],
    ['invalid brindel catalog entry', (draft) => Object.assign(draft.characters.brindel ?? {}, { id: 'mossbell' })],
    ['incomplete mossbell action catalog', (draft) => delete draft.characters.mossbell?.reactions?.received],
    [
      'invalid bundled character asset path',
      (draft) => Object.assign(draft.characters.mossbell?.football ?? {}, { moveLeft: 'https://elsewhere/a.png' }),
    ],
  ] as [string, (draft: Draft) => void][]) {
    // The bundled catalog is frozen, so each case spoils a fresh copy.
    const draft: Draft = JSON.parse(JSON.stringify(bundledCharacterCatalog));
    spoil(draft);
    // An error object compares the whole message; a string would accept any message that contains
    // it.
    expect(() => assertCharacterCatalog(draft)).toThrow(new TypeError(message));
  }
  expect(() => assertCharacterCatalog(null)).toThrow('character catalog is required');
});

test('an asset path stays among the assets', () => {
  expect(() => assertBundledAssetPath('assets/reactions/17-cheer-up.gif')).not.toThrow();
  // Each entry breaks one rule: type, lowercase, no `..`, file type, a letter or digit first,
  // forward slashes, and the start at `assets/`.
  for (const path of [
    7,
    'assets/A.png',
    'assets/a/../b.png',
    'assets/a.jpg',
    'assets/.png',
    'assets\\a.png',
    '/assets/a.png',
  ]) {
    expect(() => assertBundledAssetPath(path)).toThrow('invalid bundled character asset path');
  }
});
