/*
 * Checks an unknown value against the catalog's contract and counts what a catalog holds. The
 * checks go from the outside in, and later ones rely on earlier ones. The summary runs them before
 * it counts.
 */
import { asRecord } from '../json.ts';
import { type CharacterId, knownCharacterIds } from '../values.ts';
import { listCharacterAssetPaths } from './assets.ts';
import {
  type CharacterCatalog,
  characterAmbientMotionIds,
  characterCatalogSchemaVersion,
  characterReactionIds,
  frozenCharacterCatalog,
} from './catalog.ts';

export interface CharacterCatalogSummary {
  schemaVersion: typeof characterCatalogSchemaVersion;
  source: 'bundled';
  characterIds: readonly CharacterId[];
  assetCount: number;
  reactionCount: number;
  ambientMotionCount: number;
}

/** Throws at the first problem. */
export function assertCharacterCatalog(value: unknown): asserts value is CharacterCatalog {
  const require = (right: boolean, message: string) => {
    if (!right) throw new TypeError(message);
  };
  const catalog = asRecord(value);
  // Thrown here and not through `require`, because only a direct throw tells the compiler that
  // `catalog` is a record from now on.
  if (!catalog) throw new TypeError('character catalog is required');
  require(catalog.schemaVersion === characterCatalogSchemaVersion, 'unsupported character catalog schema');
  require(catalog.source === 'bundled', 'unsupported character catalog source');
  const characters = asRecord(catalog.characters);
  if (!characters) throw new TypeError('character catalog entries are required');
  // Sorts a copy, so the order of keys does not matter, but a missing or an extra character does.
  const names = (ids: readonly string[]) => [...ids].sort().join();
  require(names(Object.keys(characters)) ===
    names(knownCharacterIds), 'character catalog ids do not match the application contract');
  for (const id of knownCharacterIds) {
    const entry = asRecord(characters[id]);
    require(entry?.id === id, `invalid ${id} catalog entry`);
    // Asks only that each id has some value. Extra keys pass, and the fields inside a sticker or
    // clip are not compared.
    const holds = (part: unknown, ids: readonly string[]) => ids.every((each) => asRecord(part)?.[each]);
    require(holds(entry?.reactions, characterReactionIds) &&
      holds(entry?.ambientMotions, characterAmbientMotionIds), `incomplete ${id} action catalog`);
  }
  // The listing also throws on any malformed path it meets, so this line checks the pictures as
  // well as their number.
  require(listCharacterAssetPaths(value as CharacterCatalog).length > 0, 'character catalog has no assets');
}

export function summarizeCharacterCatalog(catalog: CharacterCatalog = frozenCharacterCatalog): CharacterCatalogSummary {
  assertCharacterCatalog(catalog);
  const entries = Object.values(catalog.characters);
  // Adds up over the characters: six reactions each give 12.
  const count = (size: (entry: (typeof entries)[number]) => number) =>
    entries.reduce((sum, entry) => sum + size(entry), 0);
  // The ids are copied before freezing, which leaves the shared list itself untouched.
  return Object.freeze({
    schemaVersion: catalog.schemaVersion,
    source: catalog.source,
    characterIds: Object.freeze([...knownCharacterIds]),
    assetCount: listCharacterAssetPaths(catalog).length,
    reactionCount: count(({ reactions }) => Object.keys(reactions).length),
    ambientMotionCount: count(({ ambientMotions }) => Object.keys(ambientMotions).length),
  });
}
