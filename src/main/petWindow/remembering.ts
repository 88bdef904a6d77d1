import { petWindowSizes } from '../../shared/characterPlace.ts';
import { clampShare } from '../../shared/curves.ts';
import type { PetPosition } from '../../shared/petWindow.ts';
import type { DockEdge } from '../../shared/values.ts';
import type { Point, Rectangle } from '../../shell/desktop.ts';
import {
  bottomOf,
  isSide,
  nearestWorkArea,
  normalizeWindowBounds,
  placeAlong,
  rightOf,
  shareAlong,
  type WorkArea,
} from './workAreas.ts';

/** How tall the window was before it grew and shrank with its bubbles. */
const legacyPetWindowHeight = 520;
/** So much of the window in both directions must lie on a display, or nobody finds the pet. */
const leastVisibleLength = 80;
const cornerInset = 24;

const compactSize = petWindowSizes.compact;

/** The whole record, as this version writes it. */
export interface RememberedPlace extends PetPosition {
  windowHeight: number;
  edge: DockEdge;
  displayId: number;
}

export function isReachable(rectangle: Rectangle, workAreas: readonly WorkArea[]): boolean {
  const needed = Math.min(leastVisibleLength, rectangle.width) * Math.min(leastVisibleLength, rectangle.height);
  return workAreas.some((area) => {
    const width = Math.min(rightOf(rectangle), rightOf(area)) - Math.max(rectangle.x, area.x);
    const height = Math.min(bottomOf(rectangle), bottomOf(area)) - Math.max(rectangle.y, area.y);
    return width > 0 && height > 0 && width * height >= needed;
  });
}

/** What is remembered of a pet at rest in its compact window. */
export function describePlace(bounds: Rectangle, edge: DockEdge, workAreas: readonly WorkArea[]): RememberedPlace {
  const area = nearestWorkArea(bounds, workAreas);
  return {
    x: bounds.x,
    y: bounds.y,
    windowHeight: compactSize.height,
    edge,
    ...(isSide(edge) && { edgeOffsetRatio: shareAlong(edge, bounds, area) }),
    displayId: area.id,
  };
}

/** The bottom of the window stays where it was, however tall it used to be. */
export function bottomAnchoredSavedPosition({ x, y, windowHeight = legacyPetWindowHeight }: PetPosition): Point {
  return { x, y: y + windowHeight - compactSize.height };
}

export function restorePetPosition(
  origin: Point | undefined,
  workAreas: readonly WorkArea[],
  primary: Rectangle,
): Point {
  if (origin && Number.isFinite(origin.x) && Number.isFinite(origin.y)) {
    if (isReachable({ ...origin, ...compactSize }, workAreas)) {
      return { x: Math.round(origin.x), y: Math.round(origin.y) };
    }
  }
  return {
    x: Math.round(rightOf(primary) - compactSize.width - cornerInset),
    y: Math.round(bottomOf(primary) - compactSize.height - cornerInset),
  };
}

export function placeDockedPet(edge: Exclude<DockEdge, 'free'>, share: number, workArea: Rectangle): Rectangle {
  return normalizeWindowBounds(placeAlong(edge, clampShare(share), compactSize, workArea));
}

/** Where the pet goes at launch, and whenever its place is no longer on any display. */
export function restorePlace(
  saved: PetPosition | null,
  workAreas: readonly WorkArea[],
  primary: Rectangle,
): RememberedPlace {
  const origin = restorePetPosition(saved ? bottomAnchoredSavedPosition(saved) : undefined, workAreas, primary);
  const { edge = 'free', edgeOffsetRatio, displayId } = saved ?? {};
  const area =
    workAreas.find(({ id }) => id === displayId) ?? nearestWorkArea({ ...origin, ...compactSize }, workAreas);
  const { x, y } = isSide(edge) ? placeDockedPet(edge, edgeOffsetRatio ?? 0.5, area) : origin;
  return {
    x,
    y,
    windowHeight: compactSize.height,
    edge,
    ...(edgeOffsetRatio !== undefined && { edgeOffsetRatio }),
    displayId: area.id,
  };
}
