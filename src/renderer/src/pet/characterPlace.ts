import type { PetLayout } from '../../../shared/petWindow.ts';
import type { CharacterId, DockEdge } from '../../../shared/values.ts';

/** How far a docked pet has come out of its edge. */
export type Reveal = 'peeking' | 'noticing' | 'revealed';

interface EdgePlace {
  /** At rest only a part of the character shows; their shapes differ. */
  peeking: Record<CharacterId, number>;
  noticing: number;
  revealed: number;
}

/** Counted from the edge at which the pet sits: so it stays where it is when its window makes room for words. */
const docked: Readonly<Record<Exclude<DockEdge, 'free'>, EdgePlace>> = {
  left: { peeking: { mossbell: -95, brindel: -88 }, noticing: -65, revealed: -10 },
  right: { peeking: { mossbell: -99, brindel: -88 }, noticing: -65, revealed: -10 },
  top: { peeking: { mossbell: -82, brindel: -74 }, noticing: -55, revealed: -26 },
  bottom: { peeking: { mossbell: -80, brindel: -74 }, noticing: -55, revealed: -26 },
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
  const transform = { free: 'none', top: 'rotate(180deg)', right: 'scaleX(-1)', bottom: 'none', left: 'none' }[edge];
  if (edge === 'free') return { left: 82.5, top: layout === 'expanded-above' ? 229 : 10, transform };
  const { peeking, ...shown } = docked[edge];
  const offset = layout !== 'compact' ? shown.revealed : reveal === 'peeking' ? peeking[characterId] : shown[reveal];
  const along = edge === 'left' || edge === 'right' ? { top: 10 } : { left: 82.5 };
  return { ...along, [edge]: offset, transform: isHeld ? 'none' : transform };
}
