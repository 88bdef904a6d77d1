import { clamp } from '../../shared/curves.ts';
import type { DockEdge } from '../../shared/values.ts';
import type { Display, Point, Rectangle } from '../../shell/desktop.ts';

/** The part of a display that task bars and menu bars leave free. */
export interface WorkArea extends Rectangle {
  id: number;
}

export type Side = Exclude<DockEdge, 'free'>;

/** The order decides between sides that are equally near. */
export const sides: readonly Side[] = ['top', 'right', 'bottom', 'left'];

export const isSide = (edge: DockEdge): edge is Side => edge !== 'free';

/** Borders of neighbouring displays may lie this far apart and still be one. */
const sharedBorderGap = 1;

export const workAreaOf = ({ id, workArea }: Display): WorkArea => ({ ...workArea, id });

export const listWorkAreas = (screen: { getAllDisplays(): Display[] }): WorkArea[] =>
  screen.getAllDisplays().map(workAreaOf);

export const rightOf = ({ x, width }: Rectangle): number => x + width;
export const bottomOf = ({ y, height }: Rectangle): number => y + height;

export const centreOf = ({ x, y, width, height }: Rectangle): Point => ({ x: x + width / 2, y: y + height / 2 });

export const isSame = (one: Rectangle, other: Rectangle): boolean =>
  (['x', 'y', 'width', 'height'] as const).every((key) => one[key] === other[key]);

function distanceTo(area: Rectangle, { x, y }: Point): number {
  return Math.hypot(x - clamp(x, area.x, rightOf(area)), y - clamp(y, area.y, bottomOf(area)));
}

export const contains = (area: Rectangle, point: Point): boolean => distanceTo(area, point) === 0;

/** The area with the point inside, else the nearest; of equals the first. */
export function areaAt<Area extends Rectangle>(point: Point, areas: readonly Area[]): Area {
  const [first, ...others] = areas;
  if (!first) throw new Error('至少需要一个显示器工作区');
  return others.reduce((best, area) => (distanceTo(area, point) < distanceTo(best, point) ? area : best), first);
}

export const nearestWorkArea = <Area extends Rectangle>(rectangle: Rectangle, areas: readonly Area[]): Area =>
  areaAt(centreOf(rectangle), areas);

/** Whether the screen ends at this side of the area, next to the rectangle, or goes on with another display. */
export function isOuterEdge(area: WorkArea, side: Side, rectangle: Rectangle, areas: readonly WorkArea[]): boolean {
  const centre = centreOf(rectangle);
  return !areas.some((other) => {
    if (other.id === area.id) return false;
    const gap = {
      top: area.y - bottomOf(other),
      right: other.x - rightOf(area),
      bottom: other.y - bottomOf(area),
      left: area.x - rightOf(other),
    }[side];
    const isBeside =
      side === 'left' || side === 'right'
        ? other.y <= centre.y && centre.y <= bottomOf(other)
        : other.x <= centre.x && centre.x <= rightOf(other);
    return Math.abs(gap) <= sharedBorderGap && isBeside;
  });
}

/** Keeps the rectangle from leaving the screen; across a shared border it moves freely. */
export function clampToOuterEdges(rectangle: Rectangle, area: WorkArea, areas: readonly WorkArea[]): Point {
  const isOuter = (side: Side) => isOuterEdge(area, side, rectangle, areas);
  let { x, y } = rectangle;
  if (isOuter('right')) x = Math.min(x, rightOf(area) - rectangle.width);
  if (isOuter('left')) x = Math.max(x, area.x);
  if (isOuter('bottom')) y = Math.min(y, bottomOf(area) - rectangle.height);
  if (isOuter('top')) y = Math.max(y, area.y);
  return { x: Math.round(x), y: Math.round(y) };
}

/** How far the rectangle is from one side of the area; 0 beyond it. */
export function distanceToSide(rectangle: Rectangle, side: Side, area: Rectangle): number {
  const distance = {
    top: rectangle.y - area.y,
    right: rightOf(area) - rightOf(rectangle),
    bottom: bottomOf(area) - bottomOf(rectangle),
    left: rectangle.x - area.x,
  }[side];
  return Math.max(0, distance);
}

/** Moves the rectangle inside the area; one that is too large starts at the area's top left corner. */
export function clampInto<Shape extends Rectangle>(shape: Shape, area: Rectangle): Shape {
  return {
    ...shape,
    x: clamp(shape.x, area.x, Math.max(area.x, rightOf(area) - shape.width)),
    y: clamp(shape.y, area.y, Math.max(area.y, bottomOf(area) - shape.height)),
  };
}

/** Makes the rectangle flush with a side of the area, without moving it along that side. */
export function flushWith<Shape extends Rectangle>(shape: Shape, edge: DockEdge, area: Rectangle): Shape {
  switch (edge) {
    case 'free':
      return shape;
    case 'top':
      return { ...shape, y: area.y };
    case 'right':
      return { ...shape, x: rightOf(area) - shape.width };
    case 'bottom':
      return { ...shape, y: bottomOf(area) - shape.height };
    case 'left':
      return { ...shape, x: area.x };
  }
}

/** How far along a side of the area the rectangle sits, from 0 to 1. */
export function shareAlong(side: Side, rectangle: Rectangle, area: Rectangle): number {
  const isUpright = side === 'left' || side === 'right';
  const travel = isUpright ? area.height - rectangle.height : area.width - rectangle.width;
  const way = isUpright ? rectangle.y - area.y : rectangle.x - area.x;
  return travel > 0 ? clamp(way / travel, 0, 1) : 0;
}

/** The place of a window that sits on a side of the area, this far along it. */
export function placeAlong(
  side: Side,
  share: number,
  { width, height }: { width: number; height: number },
  area: Rectangle,
): Rectangle {
  const x = area.x + Math.max(0, area.width - width) * share;
  const y = area.y + Math.max(0, area.height - height) * share;
  return flushWith({ x, y, width, height }, side, area);
}

export const normalizeWindowBounds = ({ x, y, width, height }: Rectangle): Rectangle => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});
