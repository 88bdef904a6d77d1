import {
  type CharacterAmbientMotionId,
  type CharacterReactionId,
  characterAmbientMotionIds,
  frozenCharacterCatalog,
} from '../../../../shared/characterResources/catalog.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import { resolveBundledAssetUrl } from '../../kit/characterResources.ts';

export const isAmbientMotionId = (behavior: string): behavior is CharacterAmbientMotionId =>
  characterAmbientMotionIds.some((id) => id === behavior);

export function ambientMotionFor(characterId: CharacterId, clipId: CharacterAmbientMotionId) {
  const { animatedPath, ...clip } = frozenCharacterCatalog.characters[characterId].ambientMotions[clipId];
  return { ...clip, animatedUrl: resolveBundledAssetUrl(animatedPath) };
}

export function reactionStickerFor(characterId: CharacterId, reactionId: CharacterReactionId) {
  const { animatedPath, staticPath, ...sticker } = frozenCharacterCatalog.characters[characterId].reactions[reactionId];
  return {
    ...sticker,
    animatedUrl: resolveBundledAssetUrl(animatedPath),
    staticUrl: resolveBundledAssetUrl(staticPath),
  };
}
