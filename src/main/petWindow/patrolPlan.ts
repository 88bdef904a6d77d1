import { clamp, clampShare, easeInOutCubic, easeOutCubic, lerp } from '../../shared/curves.ts';
import type { DockEdge } from '../../shared/values.ts';
import type { Rectangle, Size } from '../../shell/desktop.ts';
import { bottomOf, isSide, normalizeWindowBounds, placeAlong, rightOf, type Side, shareAlong } from './workAreas.ts';

/** With less room than this in either direction there is no patrol. */
const leastSpan = 96;
const shortestLapMs = 45_000;
const longestLapMs = 90_000;

const easings = { linear: (share: number) => share, 'ease-in-out': easeInOutCubic, 'ease-out': easeOutCubic };

interface Keyframe {
  /** Share of the lap's time. */
  at: number;
  /** Share of the way around the screen; the same twice is a pause. */
  progress: number;
  /** How the pet moves toward this keyframe. */
  easing: keyof typeof easings;
}

const keyframes = (...rows: [at: number, progress: number, easing: Keyframe['easing']][]): readonly Keyframe[] =>
  rows.map(([at, progress, easing]) => ({ at, progress, easing }));

export const curiousLapKeyframes = keyframes(
  [0, 0, 'linear'],
  [0.05, 0.025, 'ease-in-out'],
  [0.13, 0.14, 'ease-out'],
  [0.16, 0.14, 'linear'],
  [0.29, 0.31, 'ease-in-out'],
  [0.36, 0.41, 'ease-out'],
  [0.39, 0.41, 'linear'],
  [0.53, 0.56, 'ease-in-out'],
  [0.65, 0.7, 'ease-out'],
  [0.68, 0.7, 'linear'],
  [0.82, 0.85, 'ease-in-out'],
  [0.91, 0.94, 'ease-out'],
  [0.94, 0.94, 'linear'],
  [1, 1, 'ease-in-out'],
);

export const bouncyLapKeyframes = keyframes(
  [0, 0, 'linear'],
  [0.04, 0.015, 'ease-in-out'],
  [0.1, 0.13, 'ease-out'],
  [0.14, 0.13, 'linear'],
  [0.23, 0.28, 'ease-out'],
  [0.31, 0.36, 'ease-in-out'],
  [0.35, 0.36, 'linear'],
  [0.45, 0.52, 'ease-out'],
  [0.57, 0.63, 'ease-in-out'],
  [0.61, 0.63, 'linear'],
  [0.71, 0.79, 'ease-out'],
  [0.82, 0.88, 'ease-in-out'],
  [0.86, 0.88, 'linear'],
  [1, 1, 'ease-in-out'],
);

/** One lap around a work area, back to where it began. */
export interface PatrolPlan {
  homeBounds: Rectangle;
  homeEdge: Side;
  workArea: Rectangle;
  patrolSize: Size;
  minimumX: number;
  maximumX: number;
  minimumY: number;
  maximumY: number;
  horizontalSpan: number;
  verticalSpan: number;
  perimeterDistance: number;
  /** Counted clockwise from the top left corner, like every distance here. */
  startDistance: number;
  direction: 1 | -1;
  durationMs: number;
  rhythm: 'curious-lap' | 'bouncy-lap';
  keyframes: readonly Keyframe[];
}

export interface PatrolSample {
  bounds: Rectangle;
  edge: Side;
}

/** Undefined for a pet that is not docked and for a work area that is too small. `random` gives numbers from 0 to 1. */
export function createPatrolPlan(
  edge: DockEdge,
  bounds: Rectangle,
  workArea: Rectangle,
  random: () => number,
  durationMs?: number,
): PatrolPlan | undefined {
  if (!isSide(edge)) return undefined;
  const patrolSize = {
    width: Math.min(bounds.width, workArea.width),
    height: Math.min(bounds.height, workArea.height),
  };
  const [minimumX, maximumX] = [workArea.x, rightOf(workArea) - patrolSize.width];
  const [minimumY, maximumY] = [workArea.y, bottomOf(workArea) - patrolSize.height];
  const [horizontalSpan, verticalSpan] = [maximumX - minimumX, maximumY - minimumY];
  if (Math.min(horizontalSpan, verticalSpan) < leastSpan) return undefined;

  const draw = () => clampShare(random());
  const direction = draw() < 0.5 ? 1 : -1;
  const isCurious = draw() < 0.65;
  const speed = 58 + 18 * draw();
  const perimeterDistance = 2 * (horizontalSpan + verticalSpan);
  const lapMs = clamp(Math.round((perimeterDistance / speed) * 1000), shortestLapMs, longestLapMs);

  const start = placeAlong(edge, shareAlong(edge, bounds, workArea), patrolSize, workArea);
  const alongX = clamp(start.x - minimumX, 0, horizontalSpan);
  const alongY = clamp(start.y - minimumY, 0, verticalSpan);
  const startDistance = {
    top: alongX,
    right: horizontalSpan + alongY,
    bottom: 2 * horizontalSpan + verticalSpan - alongX,
    left: perimeterDistance - alongY,
  }[edge];

  return {
    homeBounds: bounds,
    homeEdge: edge,
    workArea,
    patrolSize,
    minimumX,
    maximumX,
    minimumY,
    maximumY,
    horizontalSpan,
    verticalSpan,
    perimeterDistance,
    startDistance,
    direction,
    durationMs: durationMs === undefined ? lapMs : Math.max(1, durationMs),
    rhythm: isCurious ? 'curious-lap' : 'bouncy-lap',
    keyframes: isCurious ? curiousLapKeyframes : bouncyLapKeyframes,
  };
}

export function patrolBoundsAtDistance(plan: PatrolPlan, distance: number): PatrolSample {
  const { minimumX, maximumX, minimumY, maximumY, horizontalSpan, verticalSpan } = plan;
  const at = (edge: Side, x: number, y: number) => ({ edge, bounds: { x, y, ...plan.patrolSize } });
  if (distance <= horizontalSpan) return at('top', minimumX + distance, minimumY);
  const pastTop = distance - horizontalSpan;
  if (pastTop <= verticalSpan) return at('right', maximumX, minimumY + pastTop);
  const pastRight = pastTop - verticalSpan;
  if (pastRight <= horizontalSpan) return at('bottom', maximumX - pastRight, maximumY);
  return at('left', minimumX, maximumY - (pastRight - horizontalSpan));
}

/** Where the pet is after so many milliseconds of its lap. */
export function samplePatrol(plan: PatrolPlan, elapsedMs: number): PatrolSample {
  const { homeBounds, homeEdge, workArea, patrolSize, durationMs, perimeterDistance } = plan;
  if (elapsedMs >= durationMs) return { bounds: homeBounds, edge: homeEdge };
  if (elapsedMs <= 0) {
    const share = shareAlong(homeEdge, homeBounds, workArea);
    return { bounds: placeAlong(homeEdge, share, patrolSize, workArea), edge: homeEdge };
  }
  const time = elapsedMs / durationMs;
  const next = plan.keyframes.findIndex(({ at }) => at >= time);
  const to = plan.keyframes[next]!;
  const from = plan.keyframes[next - 1] ?? to;
  const share = clampShare((time - from.at) / Math.max(Number.EPSILON, to.at - from.at));
  const progress = lerp(from.progress, to.progress, easings[to.easing](share));
  const distance = plan.startDistance + plan.direction * perimeterDistance * progress;
  return patrolBoundsAtDistance(plan, ((distance % perimeterDistance) + perimeterDistance) % perimeterDistance);
}

/** Where the pet sits down when its lap is broken off, perhaps on another work area than it walked around. */
export function patrolStopBounds(plan: PatrolPlan, latest: PatrolSample, workArea = plan.workArea): PatrolSample {
  const share = shareAlong(latest.edge, latest.bounds, plan.workArea);
  return {
    bounds: normalizeWindowBounds(placeAlong(latest.edge, share, plan.homeBounds, workArea)),
    edge: latest.edge,
  };
}
