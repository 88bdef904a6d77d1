import type { PetLayout } from '../../../shared/petWindow.ts';
import type { CharacterId, DockEdge } from '../../../shared/values.ts';

/** How far a docked pet has come out of its edge. */
export type Reveal = 'peeking' | 'noticing' | 'revealed';

interface EdgePlace {
  axis: 'left' | 'top';
  /** At rest only a part of the character shows; their shapes differ. */
  peeking: Record<CharacterId, number>;
  noticing: number;
  revealed: number;
  /** In the larger window, which has room for words. */
  expanded: number;
}

const docked: Readonly<Record<Exclude<DockEdge, 'free'>, EdgePlace>> = {
  left: { axis: 'left', peeking: { mossbell: -95, brindel: -88 }, noticing: -65, revealed: -10, expanded: -10 },
  right: { axis: 'left', peeking: { mossbell: 264, brindel: 253 }, noticing: 230, revealed: 175, expanded: 295 },
  top: { axis: 'top', peeking: { mossbell: -82, brindel: -74 }, noticing: -55, revealed: -26, expanded: -26 },
  bottom: { axis: 'top', peeking: { mossbell: 145, brindel: 139 }, noticing: 120, revealed: 91, expanded: 311 },
};

export interface CharacterPlaceInput {
  edge: DockEdge;
  layout: PetLayout;
  characterId: CharacterId;
  reveal: Reveal;
  isHeld: boolean;
}

/** Where the character stands in its window, in pixels, and how it is turned to look into the screen. */
export function characterPlace({ edge, layout, characterId, reveal, isHeld }: CharacterPlaceInput) {
  const place = { left: 82.5, top: 10, transform: 'none' };
  if (edge === 'free') return layout === 'expanded-above' ? { ...place, top: 229 } : place;
  const { axis, peeking, expanded, ...shown } = docked[edge];
  const offset = layout !== 'compact' ? expanded : reveal === 'peeking' ? peeking[characterId] : shown[reveal];
  const turns = { top: 'rotate(180deg)', right: 'scaleX(-1)', bottom: 'none', left: 'none' };
  return { ...place, [axis]: offset, transform: isHeld ? 'none' : turns[edge] };
}
