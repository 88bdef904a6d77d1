import { characterCorner, petWindowSizes } from '../../shared/characterPlace.ts';
import type { PetLayout } from '../../shared/petWindow.ts';
import type { DockEdge } from '../../shared/values.ts';
import type { Point, Rectangle } from '../../shell/desktop.ts';
import { bottomOf, clampInto, flushWith } from './workAreas.ts';

const dockedExpansions = {
  top: 'expanded-below',
  right: 'expanded-left',
  bottom: 'expanded-above',
  left: 'expanded-right',
} as const;

export interface LayoutPlace {
  layout: PetLayout;
  bounds: Rectangle;
}

export function placeLayout(anchor: Point, layout: PetLayout, edge: DockEdge, workArea: Rectangle): LayoutPlace {
  const offset = characterCorner(edge, layout);
  const corner = { x: Math.round(anchor.x - offset.x), y: Math.round(anchor.y - offset.y) };
  const inside = clampInto({ ...corner, ...petWindowSizes[layout] }, workArea);
  return { layout, bounds: flushWith(inside, edge, workArea) };
}

export interface PetShape {
  bounds: Rectangle;
  layout: PetLayout;
  edge: DockEdge;
}

/** The window with or without room for a bubble, such that the character stays where it is. */
export function computeLayoutBounds({ bounds, layout, edge }: PetShape, expand: boolean, area: Rectangle): LayoutPlace {
  const offset = characterCorner(edge, layout);
  const anchor = { x: bounds.x + offset.x, y: bounds.y + offset.y };
  if (!expand) return placeLayout(anchor, 'compact', edge, area);
  if (edge !== 'free') return placeLayout(anchor, dockedExpansions[edge], edge, area);

  const choices = ['expanded-above', 'expanded-below'] as const;
  const fitting = choices.find((choice) => {
    const top = anchor.y - characterCorner(edge, choice).y;
    return top >= area.y && top + petWindowSizes[choice].height <= bottomOf(area);
  });
  if (fitting) return placeLayout(anchor, fitting, edge, area);

  const shift = (place: LayoutPlace) => {
    const moved = characterCorner(edge, place.layout);
    return Math.hypot(place.bounds.x + moved.x - anchor.x, place.bounds.y + moved.y - anchor.y);
  };
  const [above, below] = [placeLayout(anchor, choices[0], edge, area), placeLayout(anchor, choices[1], edge, area)];
  return shift(below) < shift(above) ? below : above;
}
