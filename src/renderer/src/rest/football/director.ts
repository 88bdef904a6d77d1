import { lerp } from '../../../../shared/curves.ts';
import type { Point, Size } from '../../../../shared/geometry.ts';
import {
  type FootballActor,
  type FootballEvent,
  type FootballFrame,
  type FootballPerformance,
  type FootballTouch,
  type KickId,
  performanceMs,
  sampleFootballPerformance,
  type Wall,
} from './performance.ts';
import { buildFootballRole, type FootballRole, type FootballScene, playersScale } from './players.ts';

interface DirectorState {
  elapsedMs: number;
  ball: FootballFrame;
  tuftling: FootballRole;
  brindel: FootballRole;
  /** The ball's place in the drawing order of the players. */
  ballLayer: 'front' | 'middle' | 'behind';
}

/** An ellipse or bar on the pitch; `at` is its centre. */
export interface Mark {
  at: Point;
  size: Size;
  opacity: number;
  degrees?: number;
}
interface Shadow extends Mark {
  blurPx: number;
}

export interface FlightEffect {
  echoes: { at: Point; scale: number; opacity: number }[];
  halo: Mark;
  streaks: Mark[];
}

export interface FootballSample {
  elapsedMs: number;
  reducedMotion: boolean;
  director: DirectorState;
  shadows: Record<FootballActor, Shadow>;
  /** The mark of a hit: a ring for a foot, a bar for a wall. */
  feedback: (Mark & { wall?: Wall }) | null;
  flightEffect: FlightEffect | null;
}

export function footballScene(performance: FootballPerformance): FootballScene {
  const touch = (id: KickId) => {
    const found = performance.events.find((event): event is FootballTouch => event.id === id);
    if (!found) throw new Error(`Football director requires ${id}`);
    return found;
  };
  return {
    ...performance,
    touches: {
      'touch-tuftling-one': touch('touch-tuftling-one'),
      'touch-brindel': touch('touch-brindel'),
      'touch-tuftling-two': touch('touch-tuftling-two'),
    },
  };
}

export function directFootballScene(scene: FootballScene, atMs: number): DirectorState {
  const elapsedMs = Math.min(performanceMs, Math.max(0, atMs));
  const ball = sampleFootballPerformance(scene, elapsedMs);
  const tuftling = buildFootballRole('tuftling', scene, elapsedMs);
  const brindel = buildFootballRole('brindel', scene, elapsedMs);
  const { y } = ball.position;
  const isInFront = y >= Math.max(tuftling.footPosition.y, brindel.footPosition.y);
  const isBehind = y <= Math.min(...[tuftling, brindel].map(({ collider }) => collider.center.y - collider.radiusY));
  return { elapsedMs, ball, tuftling, brindel, ballLayer: isInFront ? 'front' : isBehind ? 'behind' : 'middle' };
}

const shadowSize: Record<FootballActor, number> = { tuftling: 0.095, brindel: 0.105 };

function shadowOf({ actor, footPosition, grounded }: FootballRole, viewport: Size): Shadow {
  const { height } = viewport;
  const base = shadowSize[actor] * playersScale(viewport);
  return grounded
    ? { at: footPosition, size: { width: base, height: 0.16 * base }, blurPx: 0.006 * height, opacity: 0.18 }
    : {
        at: { x: footPosition.x, y: 0.86 * height },
        size: { width: 0.72 * base, height: 0.11 * base },
        blurPx: 0.009 * height,
        opacity: 0.08,
      };
}

const touchMs = 160;
const wallMs = 180;

function feedbackOf(event: FootballEvent | undefined, atMs: number, { viewport, arena }: FootballScene) {
  if (!event) return null;
  const part = (atMs - event.atMs) / (event.kind === 'touch' ? touchMs : wallMs);
  if (part > 1) return null;
  const { position: at } = event;
  if (event.kind === 'touch') {
    const across = 2.5 * arena.ballRadius * lerp(0.72, 1.3, part);
    return { at, size: { width: across, height: across }, opacity: lerp(0.28, 0, part) };
  }
  const { wall } = event;
  const isUpright = wall === 'left' || wall === 'right';
  const long = 0.12 * (isUpright ? viewport.height : viewport.width) * lerp(0.74, 1.1, part);
  const edge = { left: 4, right: viewport.width - 4, top: 4, bottom: viewport.height - 4 }[wall];
  return {
    wall,
    at: isUpright ? { x: edge, y: at.y } : { x: at.x, y: edge },
    size: isUpright ? { width: 8, height: long } : { width: long, height: 8 },
    opacity: lerp(0.16, 0, part),
  };
}

const echoes = [
  { earlierMs: 42, opacity: 0.2, scale: 0.92 },
  { earlierMs: 84, opacity: 0.165, scale: 0.82 },
  { earlierMs: 126, opacity: 0.13, scale: 0.72 },
  { earlierMs: 168, opacity: 0.095, scale: 0.62 },
];
/** Length, sideways offset and thickness, in ball radii. */
const streaks = [
  [2.7, -0.59, 0.07],
  [3.85, -0.28, 0.07],
  [4.55, 0, 0.105],
  [3.35, 0.31, 0.07],
  [2.15, 0.62, 0.07],
] as const;

/** The streaks behind a ball that flies fast. */
export function footballFlightEffect(scene: FootballScene, { elapsedMs, ball }: DirectorState): FlightEffect | null {
  const { viewport, arena } = scene;
  const { ballRadius, bottom } = arena;
  const { position, velocity, phase } = ball;
  const speed = Math.hypot(velocity.x, velocity.y) / viewport.height;
  const isInAir = bottom - position.y > 0.55 * ballRadius || Math.abs(velocity.y) > 0.16 * viewport.height;
  if (phase === 'ready' || speed < 0.24 || !isInAir) return null;

  const strength = Math.min(1, (speed - 0.24) / 0.92);
  const backwards = Math.atan2(-velocity.y, -velocity.x);
  return {
    echoes: echoes.flatMap(({ earlierMs, opacity, scale }) => {
      const earlier = sampleFootballPerformance(scene, elapsedMs - earlierMs);
      if (earlierMs > elapsedMs || earlier.phase === 'ready') return [];
      return { at: earlier.position, scale, opacity: opacity * (0.76 + 0.24 * strength) };
    }),
    halo: {
      at: position,
      size: { width: 2.96 * ballRadius, height: 2.96 * ballRadius },
      opacity: 0.3 + 0.26 * strength,
    },
    streaks: streaks.map(([length, across, thickness]) => {
      const [along, aside] = [(length * ballRadius) / 2, across * ballRadius];
      const [forward, sideways] = [Math.cos(backwards), Math.sin(backwards)];
      return {
        at: { x: position.x + along * forward - aside * sideways, y: position.y + along * sideways + aside * forward },
        size: { width: length * ballRadius, height: Math.max(2, thickness * ballRadius) },
        degrees: (backwards * 180) / Math.PI,
        opacity: 0.24 + 0.36 * strength,
      };
    }),
  };
}

/** Everything that is drawn at one moment. */
export function sampleFootballScene(scene: FootballScene, atMs: number, reducedMotion: boolean): FootballSample {
  const director = directFootballScene(scene, reducedMotion ? 0 : atMs);
  const { elapsedMs, tuftling, brindel } = director;
  const last = scene.events.findLast((event) => event.atMs <= elapsedMs);
  return {
    elapsedMs,
    reducedMotion,
    director,
    shadows: { tuftling: shadowOf(tuftling, scene.viewport), brindel: shadowOf(brindel, scene.viewport) },
    feedback: reducedMotion ? null : feedbackOf(last, elapsedMs, scene),
    flightEffect: reducedMotion ? null : footballFlightEffect(scene, director),
  };
}
