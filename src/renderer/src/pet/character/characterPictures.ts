import {
  type CharacterAmbientMotionId,
  type CharacterReactionId,
  characterAmbientMotionIds,
  frozenCharacterCatalog,
} from '../../../../shared/characterResources/catalog.ts';
import { filmPath, filmScales, filmTimesOf } from '../../../../shared/characterResources/films.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import { resolveBundledAssetUrl } from '../../kit/characterResources.ts';

export const isAmbientMotionId = (behavior: string): behavior is CharacterAmbientMotionId =>
  characterAmbientMotionIds.some((id) => id === behavior);

/** An animation: one picture with all its frames, and the duration of each in milliseconds. */
export interface FilmStrip {
  animatedUrl: string;
  times: readonly number[];
}

/** In the resolution of this display. */
export function filmStripFor(animatedPath: string): FilmStrip {
  const scale = filmScales.find((each) => each >= devicePixelRatio) ?? 2;
  return { animatedUrl: resolveBundledAssetUrl(filmPath(animatedPath, scale)), times: filmTimesOf(animatedPath) };
}

export function ambientMotionFor(characterId: CharacterId, clipId: CharacterAmbientMotionId) {
  const { animatedPath, ...clip } = frozenCharacterCatalog.characters[characterId].ambientMotions[clipId];
  return { ...clip, ...filmStripFor(animatedPath) };
}

export function reactionStickerFor(characterId: CharacterId, reactionId: CharacterReactionId) {
  const { animatedPath, staticPath, ...sticker } = frozenCharacterCatalog.characters[characterId].reactions[reactionId];
  return { ...sticker, ...filmStripFor(animatedPath), staticUrl: resolveBundledAssetUrl(staticPath) };
}
