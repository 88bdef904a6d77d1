/** The character's place in its window. The page draws it there, and main places the window accordingly. */

import type { PetLayout, ScreenPoint } from './petWindow.ts';
import type { CharacterId, DockEdge } from './values.ts';

export const petWindowSizes: Readonly<Record<PetLayout, { width: number; height: number }>> = {
  compact: { width: 320, height: 220 },
  'expanded-above': { width: 320, height: 440 },
  'expanded-below': { width: 320, height: 440 },
  'expanded-left': { width: 440, height: 220 },
  'expanded-right': { width: 440, height: 220 },
};

/** Width and height of the character's picture. */
export const petSizePx = 155;

/** How much of a pet that sits at a screen edge is visible. */
export type Reveal = 'peeking' | 'noticing' | 'revealed';

interface EdgePlace {
  /** Mostly hidden. It depends on the character's shape. */
  peeking: Record<CharacterId, number>;
  noticing: number;
  revealed: number;
}

/** Pixels from the screen edge at which the pet sits, so that it stays in place when the window grows for a bubble. */
const docked: Readonly<Record<Exclude<DockEdge, 'free'>, EdgePlace>> = {
  left: { peeking: { mossbell: -95, brindel: -88 }, noticing: -65, revealed: -10 },
  right: { peeking: { mossbell: -99, brindel: -88 }, noticing: -65, revealed: -10 },
  top: { peeking: { mossbell: -82, brindel: -74 }, noticing: -55, revealed: -26 },
  bottom: { peeking: { mossbell: -80, brindel: -74 }, noticing: -55, revealed: -26 },
};

/** The offset along the edge. Also the place of a pet that sits at no edge. */
const standing = { left: 82.5, top: 10 };
/** `top` of a free pet that has its bubble above. */
const belowWords = 229;

export type Insets = Partial<Record<Exclude<DockEdge, 'free'>, number>>;

/** The character's distances from two sides of its window. */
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

/** The character's top left corner in the window, when it is fully visible. */
export function characterCorner(edge: DockEdge, layout: PetLayout): ScreenPoint {
  const { width, height } = petWindowSizes[layout];
  const { left, top, right = 0, bottom = 0 } = characterInsets(edge, layout);
  return { x: left ?? width - petSizePx - right, y: top ?? height - petSizePx - bottom };
}
