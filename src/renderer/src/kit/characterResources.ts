/*
 * Turns character ids and bundled picture paths into what the page can load. Paths go through
 * resolveBundledAssetUrl, which checks them and chooses between a plugin address and one beside
 * the page. The renderer profiles are built from the catalog once, when the module loads, so a
 * path refused there already fails the import.
 */
import { assertBundledAssetPath } from '../../../shared/characterResources/assets.ts';
import {
  type CharacterEntry,
  type CharacterReactionId,
  type CharacterRendererSpec,
  frozenCharacterCatalog,
} from '../../../shared/characterResources/catalog.ts';
import { type CharacterId, knownCharacterIds } from '../../../shared/values.ts';

/** Pictures that come with a plugin. All others lie beside the page. */
const pluginPictures: [RegExp, pluginId: string][] = [
  [/^assets\/characters\/(mossbell|brindel)\/(rest-screen|football)\/[a-z0-9-]+\.png$/, 'builtin.rest-screen'],
  [/^assets\/pet-(dizzy|shake|shot-put)\/[a-z0-9-]+\.png$/, 'builtin.interaction-packs'],
];

export function resolveBundledAssetUrl(
  path: string,
  mode: 'document-relative' | 'root-relative' = 'document-relative',
): string {
  // Comes first so that a malformed path throws before it becomes part of an address.
  assertBundledAssetPath(path);
  // Without a match the empty array leaves pluginId undefined, and the path is taken as lying
  // beside the page.
  const [, pluginId] = pluginPictures.find(([pattern]) => pattern.test(path)) ?? [];
  if (pluginId) return `vantrel-plugin-asset://${pluginId}/${path}`;
  return mode === 'document-relative' ? `./${path}` : `/${path}`;
}

const isCharacter = (id: string): id is CharacterId => knownCharacterIds.some((known) => known === id);

/**
 * A known id type gives an entry without a check; a plain string may give undefined, which the
 * caller has to handle.
 */
export function getCharacterResources(characterId: CharacterId): CharacterEntry;
export function getCharacterResources(characterId: string): CharacterEntry | undefined;
export function getCharacterResources(characterId: string) {
  return isCharacter(characterId) ? frozenCharacterCatalog.characters[characterId] : undefined;
}

/** The still picture of a pose. */
export const poseUrl = (characterId: CharacterId, pose: CharacterReactionId): string =>
  resolveBundledAssetUrl(getCharacterResources(characterId).reactions[pose].staticPath);

/**
 * Renames keys only: avatarPath becomes avatarUrl, and a key without the ending Path keeps its
 * name. The value types stay the same.
 */
type PathsAsUrls<Spec> = {
  [Name in keyof Spec as Name extends `${infer Picture}Path` ? `${Picture}Url` : Name]: Spec[Name];
};

/** The catalog's renderer entry with URLs in place of paths. */
export type CharacterRendererProfile = Readonly<Omit<PathsAsUrls<CharacterRendererSpec>, 'compactAvatarUrl'>>;

/**
 * Fields that are not paths pass through in how. The compact avatar is taken out by name, since it
 * would otherwise slip in with them.
 */
function rendererProfile(characterId: CharacterId): CharacterRendererProfile {
  const {
    neutralPath,
    sleepingPath,
    dizzyRestPath,
    feignClosedPath,
    feignPeekPath,
    avatarPath,
    compactAvatarPath: _,
    ...how
  } = frozenCharacterCatalog.characters[characterId].renderer;
  // Frozen because all callers share the one profile of a character.
  return Object.freeze({
    ...how,
    neutralUrl: resolveBundledAssetUrl(neutralPath),
    sleepingUrl: resolveBundledAssetUrl(sleepingPath),
    dizzyRestUrl: resolveBundledAssetUrl(dizzyRestPath),
    feignClosedUrl: resolveBundledAssetUrl(feignClosedPath),
    feignPeekUrl: resolveBundledAssetUrl(feignPeekPath),
    avatarUrl: resolveBundledAssetUrl(avatarPath),
  });
}

const profiles: Readonly<Record<CharacterId, CharacterRendererProfile>> = {
  mossbell: rendererProfile('mossbell'),
  brindel: rendererProfile('brindel'),
};

export function getCharacterRendererProfile(characterId: CharacterId): CharacterRendererProfile;
export function getCharacterRendererProfile(characterId: string): CharacterRendererProfile | undefined;
export function getCharacterRendererProfile(characterId: string) {
  return isCharacter(characterId) ? profiles[characterId] : undefined;
}

/** The character's box without its margin: files dropped in there are taken. */
export function dropTargetInnerRect({ left, top, width, height }: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>) {
  // The margin is 16 percent of the shorter side, at most 24 pixels, a limit reached at 150. A box
  // of 200 x 100 gets 16 and leaves 168 x 68.
  const inset = Math.min(24, 0.16 * width, 0.16 * height);
  return {
    x: Math.round(left + inset),
    y: Math.round(top + inset),
    width: Math.round(width - 2 * inset),
    height: Math.round(height - 2 * inset),
  };
}
