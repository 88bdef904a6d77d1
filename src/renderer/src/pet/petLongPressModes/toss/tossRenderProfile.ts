import { frozenCharacterCatalog } from '../../../../../shared/characterResources/catalog.ts';
import { clamp, clampShare } from '../../../../../shared/curves.ts';
import type { TossEntrySide } from '../../../../../shared/petWindow.ts';
import type { CharacterId } from '../../../../../shared/values.ts';
import { requireEachFinite } from '../finite.ts';

/** How the character is drawn at one moment of a toss. */
export interface TossRenderProfile {
  uniformScale: number;
  opacity: number;
  rotationDeg: number;
  /** Percent of the character's box that is cut off on each side. */
  clipInset: Record<TossEntrySide, number>;
  /** The point by which the pet is held. */
  transformOrigin: string;
}

export function resolveTossRenderProfile(
  characterId: CharacterId,
  scale: number,
  opacity: number,
  rotationDeg: number,
  visibleFraction = 1,
  entrySide: TossEntrySide | 'none' = 'none',
): TossRenderProfile {
  requireEachFinite({ scale, opacity, rotationDeg, visibleFraction });
  const hidden = (1 - clampShare(visibleFraction)) * 100;
  const hiddenOn = (side: TossEntrySide) => (side === entrySide ? hidden : 0);
  const { grabAnchor } = frozenCharacterCatalog.characters[characterId].toss;
  return {
    uniformScale: clamp(scale, 0.18, 1),
    opacity: clampShare(opacity),
    rotationDeg: clamp(rotationDeg, -90, 90),
    clipInset: { top: hiddenOn('top'), right: hiddenOn('right'), bottom: hiddenOn('bottom'), left: hiddenOn('left') },
    transformOrigin: `${grabAnchor.x * 100}% ${grabAnchor.y * 100}%`,
  };
}
