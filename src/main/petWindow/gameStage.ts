import { clamp } from '../../shared/curves.ts';
import type { PetStage } from '../../shared/petWindow.ts';
import type { DockEdge } from '../../shared/values.ts';
import type { Point, Rectangle } from '../../shell/desktop.ts';
import type { WorkArea } from './workAreas.ts';

/** The character's middle in its compact window, which differs as it leans out of an edge. */
const homeAnchorOffsets: Readonly<Record<DockEdge, Point>> = {
  free: { x: 160, y: 88 },
  left: { x: 67.5, y: 87.5 },
  right: { x: 252.5, y: 87.5 },
  top: { x: 160, y: 51.5 },
  bottom: { x: 160, y: 168.5 },
};

export interface GameStage {
  stageBounds: Rectangle;
  presentation: PetStage;
}

/** The stage of every game that needs the whole screen. */
export function createGameStage({ id, ...stageBounds }: WorkArea, home: Point, homeEdge: DockEdge): GameStage {
  const { x, y, width, height } = stageBounds;
  if (![id, x, y, width, height, home.x, home.y].every(Number.isFinite) || width <= 0 || height <= 0) {
    throw new RangeError('shot-put stage bounds must be finite and positive');
  }
  const offset = homeAnchorOffsets[homeEdge];
  const homeAnchor = {
    x: clamp((home.x - x + offset.x) / width, 0.02, 0.98),
    y: clamp((home.y - y + offset.y) / height, 0.02, 0.98),
  };
  return { stageBounds, presentation: { displayId: id, width, height, homeAnchor } };
}
