import type { PetLayout } from '../../shared/petWindow.ts';
import type { DockEdge } from '../../shared/values.ts';
import type { Point, Rectangle, Size } from '../../shell/desktop.ts';
import { bottomOf, clampInto, flushWith } from './workAreas.ts';

export const petWindowWidth = 320;
export const petCompactHeight = 220;

export const layoutSizes: Readonly<Record<PetLayout, Size>> = {
  compact: { width: petWindowWidth, height: petCompactHeight },
  'expanded-above': { width: petWindowWidth, height: 440 },
  'expanded-below': { width: petWindowWidth, height: 440 },
  'expanded-left': { width: 440, height: petCompactHeight },
  'expanded-right': { width: 440, height: petCompactHeight },
};

const dockedExpansions = {
  top: 'expanded-below',
  right: 'expanded-left',
  bottom: 'expanded-above',
  left: 'expanded-right',
} as const;

/** From the window's corner to a point that stays with the character when the window changes its shape. */
const anchorOffsets: Readonly<Record<DockEdge, { compact: Point; expanded: Point }>> = {
  free: { compact: { x: 82.5, y: 10 }, expanded: { x: 82.5, y: 10 } },
  top: { compact: { x: 82.5, y: -82 }, expanded: { x: 82.5, y: -26 } },
  right: { compact: { x: 264, y: 10 }, expanded: { x: 295, y: 10 } },
  bottom: { compact: { x: 82.5, y: 145 }, expanded: { x: 82.5, y: 311 } },
  left: { compact: { x: -95, y: 10 }, expanded: { x: -10, y: 10 } },
};

/** A bubble above a free pet pushes it down in its window. */
const freeBelowBubble: Point = { x: 82.5, y: 229 };

function anchorOffset(edge: DockEdge, layout: PetLayout): Point {
  if (edge === 'free' && layout === 'expanded-above') return freeBelowBubble;
  return anchorOffsets[edge][layout === 'compact' ? 'compact' : 'expanded'];
}

export interface LayoutPlace {
  layout: PetLayout;
  bounds: Rectangle;
}

export function placeLayout(anchor: Point, layout: PetLayout, edge: DockEdge, workArea: Rectangle): LayoutPlace {
  const offset = anchorOffset(edge, layout);
  const corner = { x: Math.round(anchor.x - offset.x), y: Math.round(anchor.y - offset.y) };
  const inside = clampInto({ ...corner, ...layoutSizes[layout] }, workArea);
  return { layout, bounds: flushWith(inside, edge, workArea) };
}

export interface PetShape {
  bounds: Rectangle;
  layout: PetLayout;
  edge: DockEdge;
}

/** The window with or without room for a bubble, such that the character stays where it is. */
export function computeLayoutBounds({ bounds, layout, edge }: PetShape, expand: boolean, area: Rectangle): LayoutPlace {
  const offset = anchorOffset(edge, layout);
  const anchor = { x: bounds.x + offset.x, y: bounds.y + offset.y };
  if (!expand) return placeLayout(anchor, 'compact', edge, area);
  if (edge !== 'free') return placeLayout(anchor, dockedExpansions[edge], edge, area);

  const choices = ['expanded-above', 'expanded-below'] as const;
  const fitting = choices.find((choice) => {
    const top = anchor.y - anchorOffset(edge, choice).y;
    return top >= area.y && top + layoutSizes[choice].height <= bottomOf(area);
  });
  if (fitting) return placeLayout(anchor, fitting, edge, area);

  const shift = (place: LayoutPlace) => {
    const moved = anchorOffset(edge, place.layout);
    return Math.hypot(place.bounds.x + moved.x - anchor.x, place.bounds.y + moved.y - anchor.y);
  };
  const [above, below] = [placeLayout(anchor, choices[0], edge, area), placeLayout(anchor, choices[1], edge, area)];
  return shift(below) < shift(above) ? below : above;
}
