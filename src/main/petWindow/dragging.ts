import type { DockEdge } from '../../shared/values.ts';
import type { Point, Rectangle, Size } from '../../shell/desktop.ts';
import {
  centreOf,
  clampToOuterEdges,
  contains,
  distanceToSide,
  flushWith,
  isOuterEdge,
  isSide,
  nearestWorkArea,
  rightOf,
  type Side,
  sides,
  type WorkArea,
} from './workAreas.ts';

/** A docked pet comes off its edge when it is pulled this far. */
const stickyPull = 36;
/** A free pet that is let go nearer than this to an edge jumps onto it. */
const snapDistance = 24;

export interface SnapCandidate {
  edge: Side;
  displayId: number;
}

export interface DragRequest {
  requested: Point;
  size: Size;
  startEdge: DockEdge;
  startPosition: Point;
  startDisplayId: number;
  workAreas: readonly WorkArea[];
}

export interface DragPlace {
  position: Point;
  edge: DockEdge;
  candidate: SnapCandidate | null;
}

/** How far the pet has been pulled off its edge; negative when it is pushed against it. */
function pullFrom(edge: Side, start: Point, requested: Point): number {
  return {
    top: requested.y - start.y,
    right: start.x - requested.x,
    bottom: start.y - requested.y,
    left: requested.x - start.x,
  }[edge];
}

/**
 * Pulled off the screen upwards or downwards, the pet stays on the display where the drag began, unless there is
 * another one beyond.
 */
function isHeldBy(area: WorkArea, rectangle: Rectangle, workAreas: readonly WorkArea[]): boolean {
  const { x, y } = centreOf(rectangle);
  const isInColumn = (other: WorkArea) => other.x <= x && x <= rightOf(other);
  const isFurther = (other: WorkArea) => (y < area.y ? other.y < area.y : other.y > area.y);
  return isInColumn(area) && !workAreas.some((other) => isInColumn(other) && isFurther(other));
}

/** Where a dragged window may go, given where the pointer wants it. */
export function resolveDragPosition(request: DragRequest): DragPlace {
  const { requested, size, startEdge, startPosition, startDisplayId, workAreas } = request;
  const wanted = { ...size, ...requested };
  const nearest = nearestWorkArea(wanted, workAreas);
  const startArea = workAreas.find(({ id }) => id === startDisplayId) ?? nearest;

  if (isSide(startEdge) && pullFrom(startEdge, startPosition, requested) < stickyPull) {
    const flush = flushWith(wanted, startEdge, startArea);
    return { position: clampToOuterEdges(flush, startArea, workAreas), edge: startEdge, candidate: null };
  }

  const area = contains(nearest, centreOf(wanted)) || !isHeldBy(startArea, wanted, workAreas) ? nearest : startArea;
  const distance = (side: Side) => distanceToSide(wanted, side, area);
  const [snap] = sides
    .filter((side) => distance(side) < snapDistance && isOuterEdge(area, side, wanted, workAreas))
    .sort((one, other) => distance(one) - distance(other));
  return {
    position: clampToOuterEdges(wanted, area, workAreas),
    edge: 'free',
    candidate: snap && startEdge === 'free' ? { edge: snap, displayId: area.id } : null,
  };
}
