/*
 * Walks a catalog to collect and check its picture paths, then assigns some of them to plugins by
 * folder. The plugin lists are worked out once, when the module loads, from the frozen catalog.
 * Both lookups at the end read those lists.
 */
import { knownCharacterIds } from '../values.ts';
import { type CharacterCatalog, frozenCharacterCatalog } from './catalog.ts';

/** The pictures that the catalog names, and the plugins that some of them come with. */

const assetPath = /^assets\/[a-z0-9][a-z0-9./-]*\.(?:gif|png|webp)$/;

export function assertBundledAssetPath(value: unknown): asserts value is string {
  // The pattern allows dots and slashes inside a path, so `assets/a/../b.png` matches it; the
  // search for `..` is what refuses it.
  if (typeof value !== 'string' || !assetPath.test(value) || value.includes('..')) {
    throw new TypeError('invalid bundled character asset path');
  }
}

/**
 * Keys below these names do not end in `Path`, so every string under them counts as a path.
 */
const frameGroups = ['restScreen', 'football', 'shotPut'];

/** All picture paths without duplicates, sorted by character code, not by locale. */
export function listCharacterAssetPaths(catalog: CharacterCatalog = frozenCharacterCatalog): readonly string[] {
  const found = new Set<string>();
  const visit = (value: unknown, key: string, inFrames: boolean) => {
    // A frame that points elsewhere reaches the check and throws, where a test of the prefix alone
    // would skip it. Labels and ids fall through.
    if (typeof value === 'string' && (inFrames || key.endsWith('Path') || value.startsWith('assets/'))) {
      assertBundledAssetPath(value);
      found.add(value);
    } else if (typeof value === 'object' && value !== null) {
      for (const [name, part] of Object.entries(value)) visit(part, name, inFrames || frameGroups.includes(name));
    }
  };
  visit(catalog, '', false);
  return Object.freeze([...found].sort());
}

/** Plugins that contain pictures of the characters. */
export const characterImagePluginIds = ['builtin.rest-screen', 'builtin.interaction-packs'] as const;
export type CharacterImagePluginId = (typeof characterImagePluginIds)[number];

export const isCharacterImagePlugin = (pluginId: string): pluginId is CharacterImagePluginId =>
  characterImagePluginIds.some((id) => id === pluginId);

/**
 * Matched as prefixes. The cheer-up picture that mossbell uses for `returnRight` lies in
 * `assets/reactions/`, so no plugin carries it.
 */
const folders: Record<CharacterImagePluginId, string[]> = {
  'builtin.rest-screen': knownCharacterIds.flatMap((id) => [
    `assets/characters/${id}/rest-screen/`,
    `assets/characters/${id}/football/`,
  ]),
  'builtin.interaction-packs': ['assets/pet-dizzy/', 'assets/pet-shake/', 'assets/pet-shot-put/'],
};

const carriedBy = (pluginId: CharacterImagePluginId) =>
  Object.freeze(
    listCharacterAssetPaths().filter((path) => folders[pluginId].some((folder) => path.startsWith(folder))),
  );

const carried: Record<CharacterImagePluginId, readonly string[]> = {
  'builtin.rest-screen': carriedBy('builtin.rest-screen'),
  'builtin.interaction-packs': carriedBy('builtin.interaction-packs'),
};

export const characterImageResourcePaths = (pluginId: CharacterImagePluginId): readonly string[] => carried[pluginId];

/**
 * Looks for the exact path, so a file in a plugin's folder that the catalog does not name gives
 * null.
 */
export const characterImagePluginForPath = (path: string): CharacterImagePluginId | null =>
  characterImagePluginIds.find((id) => carried[id].includes(path)) ?? null;
