import { characterCorner, petSizePx } from '../../shared/characterPlace.ts';
import { clamp } from '../../shared/curves.ts';
import type { PetStage } from '../../shared/petWindow.ts';
import type { DockEdge } from '../../shared/values.ts';
import type { Point, Rectangle } from '../../shell/desktop.ts';
import type { WorkArea } from './workAreas.ts';

export interface GameStage {
  stageBounds: Rectangle;
  presentation: PetStage;
}

/** The stage of games that need the whole screen, and where the pet's home is on it. */
export function createGameStage({ id, ...stageBounds }: WorkArea, home: Point, homeEdge: DockEdge): GameStage {
  const { x, y, width, height } = stageBounds;
  if (![id, x, y, width, height, home.x, home.y].every(Number.isFinite) || width <= 0 || height <= 0) {
    throw new RangeError('shot-put stage bounds must be finite and positive');
  }
  const corner = characterCorner(homeEdge, 'compact');
  const middle = { x: corner.x + petSizePx / 2, y: corner.y + petSizePx / 2 };
  // The pet's feet are on a whole pixel, except where it leans out of an edge.
  if (homeEdge === 'free') middle.y = Math.round(middle.y);
  const homeAnchor = {
    x: clamp((home.x - x + middle.x) / width, 0.02, 0.98),
    y: clamp((home.y - y + middle.y) / height, 0.02, 0.98),
  };
  return { stageBounds, presentation: { displayId: id, width, height, homeAnchor } };
}
