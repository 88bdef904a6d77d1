/** Where the character is in its window. The page draws it there, and main moves and shapes the window around it. */

import type { PetLayout, ScreenPoint } from './petWindow.ts';
import type { CharacterId, DockEdge } from './values.ts';

export const petWindowSizes: Readonly<Record<PetLayout, { width: number; height: number }>> = {
  compact: { width: 320, height: 220 },
  'expanded-above': { width: 320, height: 440 },
  'expanded-below': { width: 320, height: 440 },
  'expanded-left': { width: 440, height: 220 },
  'expanded-right': { width: 440, height: 220 },
};

/** The side of the character's picture. */
export const petSizePx = 155;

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

/** The rest of the way along an edge, and the place of a pet that sits at none. */
const standing = { left: 82.5, top: 10 };
/** The words are above a free pet, and push it down in its window. */
const belowWords = 229;

export type Insets = Partial<Record<Exclude<DockEdge, 'free'>, number>>;

/** From two sides of the window to the character. */
export function characterInsets(
  edge: DockEdge,
  layout: PetLayout,
  reveal: Reveal = 'revealed',
  characterId: CharacterId = 'mossbell',
): Insets {
  if (edge === 'free') return layout === 'expanded-above' ? { ...standing, top: belowWords } : standing;
  const { peeking, ...shown } = docked[edge];
  const offset = layout !== 'compact' ? shown.revealed : reveal === 'peeking' ? peeking[characterId] : shown[reveal];
  const along = edge === 'left' || edge === 'right' ? { top: standing.top } : { left: standing.left };
  return { ...along, [edge]: offset };
}

/** From the window's top left corner to that of a character which has come out of its edge. */
export function characterCorner(edge: DockEdge, layout: PetLayout): ScreenPoint {
  const { width, height } = petWindowSizes[layout];
  const { left, top, right = 0, bottom = 0 } = characterInsets(edge, layout);
  return { x: left ?? width - petSizePx - right, y: top ?? height - petSizePx - bottom };
}
