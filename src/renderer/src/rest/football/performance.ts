/**
 * Computes the ball's path for a whole performance, once per window size: gravity, bounces off the screen's edges, and
 * three kicks that are timed so that a player stands where the ball comes down.
 */

import type { Point, Size } from '../../../../shared/geometry.ts';

export const performanceMs = 18_000;
/**
 * 240 steps per second make 4320 steps in 18 seconds, well below the limit of 10_000 that stops an
 * endless loop.
 */
const stepMs = 1000 / 240;
const maxSteps = 10_000;
const borderMargin = 12;
/**
 * Summed steps miss round times by tiny amounts, so times this close count as equal. The limit of
 * 1e-7 seconds below is the same length.
 */
const sameTimeMs = 0.0001;
const nothingSeconds = 1e-7;

export type FootballActor = 'tuftling' | 'brindel';
export type FootballPhase = 'ready' | 'flight-one' | 'flight-two' | 'flight-three';
export type Wall = 'left' | 'right' | 'top' | 'bottom';
export type KickId = 'touch-tuftling-one' | 'touch-brindel' | 'touch-tuftling-two';

/** Limits for the centre of the ball. */
export interface FootballArena extends Size {
  left: number;
  right: number;
  top: number;
  bottom: number;
  ballRadius: number;
  borderMargin: number;
}

export interface FootballFrame {
  atMs: number;
  position: Point;
  /** Pixels per second. */
  velocity: Point;
  /** The distance that the ball has travelled, for its rotation. */
  distance: number;
  phase: FootballPhase;
}

/**
 * The one state that changes while the path is computed. Frames are copies of it without
 * `grounded`.
 */
export interface BallState extends FootballFrame {
  grounded: boolean;
}

interface Meeting {
  atMs: number;
  position: Point;
  incomingVelocity: Point;
  outgoingVelocity: Point;
}
export interface FootballTouch extends Meeting {
  kind: 'touch';
  id: KickId;
  actor: FootballActor;
}
export interface FootballCollision extends Meeting {
  kind: 'collision';
  id: string;
  wall: Wall;
}
export type FootballEvent = FootballTouch | FootballCollision;

export interface FootballPerformance {
  durationMs: number;
  viewport: Size;
  arena: FootballArena;
  /**
   * In order of time, with kicks and bounces mixed.
   */
  events: FootballEvent[];
  /**
   * In order of time. Two frames can share a time: a kick adds one with the new speed right after
   * the one with the old speed.
   */
  frames: FootballFrame[];
}

interface Kick {
  id: KickId;
  atMs: number;
  actor: FootballActor;
  phase: FootballPhase;
  /**
   * Called at the moment of the kick, with the place that the ball has reached by then. Negative y
   * points up.
   */
  velocity(arena: FootballArena, ball: Point): Point;
}

/**
 * Share of the speed that is left after a side wall. The first kick divides by it, since the way
 * back is slower: at 1920 x 1080 there are 1174.2 px to the wall and 703.8 px back, which cost as
 * much time as 703.8 / 0.86 = 818.4 px. So (1174.2 + 818.4) / 3.05 gives about 653 px/s.
 */
const sideBounce = 0.86;
/**
 * Applies to the top edge as well as to the ground.
 */
const groundBounce = 0.68;

/**
 * Must stay in order of time: the compiler takes kicks from the front, and `phaseAt` looks for the
 * last one that has begun.
 */
const kicks: readonly Kick[] = [
  {
    id: 'touch-tuftling-one',
    atMs: 2400,
    actor: 'tuftling',
    phase: 'flight-one',
    /** Bounces off the right wall and arrives at the place of the second kick 3.05 s later. */
    velocity: ({ width, height, right }, ball) => ({
      x: (right - ball.x + (right - 0.61 * width) / sideBounce) / 3.05,
      y: -0.42 * height,
    }),
  },
  {
    id: 'touch-brindel',
    atMs: 5450,
    actor: 'brindel',
    phase: 'flight-two',
    velocity: ({ width, height }) => ({ x: -0.3 * width, y: -1.32 * height }),
  },
  {
    id: 'touch-tuftling-two',
    atMs: 14_000,
    actor: 'tuftling',
    phase: 'flight-three',
    velocity: ({ width, height }) => ({ x: 0.44 * width, y: -1.1 * height }),
  },
];

const phaseAt = (atMs: number): FootballPhase => kicks.findLast((kick) => atMs >= kick.atMs)?.phase ?? 'ready';

function arenaOf({ width, height }: Size): FootballArena {
  // In proportion to the height, but from 24 to 66 px: a height of 1080 gives 33, 600 gives 24 and
  // 2160 or more gives 66.
  const ballRadius = Math.min(66, Math.max(24, (height * 33) / 1080));
  const edge = ballRadius + borderMargin;
  return { width, height, left: edge, right: width - edge, top: edge, bottom: height - edge, ballRadius, borderMargin };
}

/**
 * Copies both points, because the simulation goes on changing the ball's own objects. Shared ones
 * would turn all frames into the last one.
 */
const frameOf = ({ atMs, position, velocity, distance, phase }: BallState): FootballFrame => ({
  atMs,
  position: { ...position },
  velocity: { ...velocity },
  distance,
  phase,
});

/**
 * Moves a single ball through time. Each turn of the loop either carries out a kick that is due,
 * which takes no time, or advances by at most one step, and then records a frame.
 */
export function compileFootballPerformance(viewport: Size): FootballPerformance {
  const { width, height } = viewport;
  // NaN would pass the comparison with the least size, so it has to be caught here.
  if (!Number.isFinite(width) || !Number.isFinite(height))
    throw new Error('Football viewport dimensions must be finite');
  if (width < 320 || height < 240) throw new Error('Football viewport must be at least 320 x 240');
  const arena = arenaOf(viewport);
  const ball: BallState = {
    atMs: 0,
    position: { x: 0.365 * width, y: 0.835 * height },
    velocity: { x: 0, y: 0 },
    distance: 0,
    phase: 'ready',
    grounded: false,
  };
  const frames = [frameOf(ball)];
  const events: FootballEvent[] = [];
  // A copy, because kicks are removed from it and the constant must serve the next window size
  // too.
  const toCome = [...kicks];
  for (let steps = 0; ball.atMs < performanceMs - sameTimeMs; steps++) {
    if (steps > maxSteps) throw new Error(`Football compiler did not converge after ${ball.atMs}ms`);
    const [kick] = toCome;
    if (kick && Math.abs(ball.atMs - kick.atMs) < sameTimeMs) {
      toCome.shift();
      const { id, actor, phase } = kick;
      const incomingVelocity = { ...ball.velocity };
      const outgoingVelocity = kick.velocity(arena, ball.position);
      const { atMs } = ball;
      events.push({
        ...{ kind: 'touch', id, atMs, actor, position: { ...ball.position }, incomingVelocity, outgoingVelocity },
      });
      // The ball gets its own copy of the speed, or later steps would alter the recorded event.
      // Clearing `grounded` lets it leave the floor again.
      Object.assign(ball, { velocity: { ...outgoingVelocity }, grounded: false, phase });
    } else {
      // Shortened so that it ends at the next kick or at the end of the performance and doesn't
      // pass over either.
      const step = Math.min(stepMs, (kick?.atMs ?? performanceMs) - ball.atMs);
      // Before the first kick there is no gravity, so the ball stays at its starting place.
      if (ball.phase === 'ready') ball.atMs += step;
      else stepBallState(ball, step, arena, events, frames);
      // The sum of the steps is slightly less than the time of a kick, due to rounding.
      ball.phase = phaseAt(ball.atMs);
    }
    frames.push(frameOf(ball));
  }
  ball.atMs = performanceMs;
  if (Math.abs(frames.at(-1)!.atMs - performanceMs) >= sameTimeMs) frames.push(frameOf(ball));
  return { durationMs: performanceMs, viewport, arena, events: events.sort((a, b) => a.atMs - b.atMs), frames };
}

/** Moves the ball by one step, including every bounce within it. */
export function stepBallState(
  ball: BallState,
  milliseconds: number,
  arena: FootballArena,
  events: FootballEvent[],
  frames: FootballFrame[],
): void {
  const { position, velocity } = ball;
  const speedBefore = velocity.x;
  let remaining = milliseconds / 1000;
  // A grounded ball keeps its sideways speed and feels no gravity. Otherwise the speed grows
  // before the ball moves: at a height of 1080, a step adds 0.88 * 1080 / 240 = 3.96 px/s, and
  // only 1.8 px/s in the second flight.
  if (ball.grounded) position.y = arena.bottom;
  else velocity.y += (ball.phase === 'flight-two' ? 0.4 : 0.88) * arena.height * remaining;

  // Each pass goes to the nearest wall or to the end of the step, and time left after a bounce is
  // used with the new speed. From x = 1874 at 653.3 px/s, the limit of 1875 is reached after 1.53
  // ms; the other 2.64 ms at -561.8 px/s end near 1873.5.
  for (let hits = 0; remaining > nothingSeconds; ) {
    position.x = Math.min(arena.right, Math.max(arena.left, position.x));
    position.y = Math.min(arena.bottom, Math.max(arena.top, position.y));
    const { wall, seconds } = nextWall(ball, arena);
    const moved = Math.min(remaining, seconds);
    position.x += velocity.x * moved;
    position.y += velocity.y * moved;
    ball.atMs += moved * 1000;
    ball.distance += Math.hypot(velocity.x, velocity.y) * moved;
    remaining -= moved;
    // The wall is out of reach in this step, so all of its time has been used.
    if (!wall || seconds > moved + nothingSeconds) break;

    const incomingVelocity = { ...velocity };
    if (wall === 'left' || wall === 'right') {
      // Set exactly, so that rounding errors don't add up. The reversed speed keeps the next pass
      // from finding the same wall again.
      position.x = arena[wall];
      velocity.x *= -sideBounce;
    } else {
      position.y = arena[wall];
      velocity.y *= -groundBounce;
      // A slow rebound ends the bouncing, at a height of 1080 below 129.6 px/s. Without this the
      // bounces would become ever shorter and could exceed the limit of hits per step.
      ball.grounded = wall === 'bottom' && Math.abs(velocity.y) < 0.12 * arena.height;
      if (ball.grounded) velocity.y = 0;
    }
    // Counts over the whole performance, so the ids stay unique: the second bounce, off the right
    // wall, is `wall-1-right`.
    const count = events.filter(({ kind }) => kind === 'collision').length;
    events.push({
      kind: 'collision',
      id: `wall-${count}-${wall}`,
      atMs: ball.atMs,
      wall,
      position: { ...position },
      incomingVelocity,
      outgoingVelocity: { ...velocity },
    });
    // An extra frame at the moment of the bounce, so that sampling between frames reaches the wall
    // and doesn't cut the corner.
    frames.push(frameOf(ball));
    if (++hits > 4) throw new Error(`Football crossed too many walls in one fixed step at ${ball.atMs}ms`);
  }
  if (![position.x, position.y, velocity.x, velocity.y].every(Number.isFinite))
    throw new Error(`Football simulation became non-finite at ${ball.atMs}ms`);
  if (Math.abs(velocity.x - speedBefore) > 10 * arena.width)
    throw new Error(`Football simulation became unstable at ${ball.atMs}ms`);
}

function nextWall({ position, velocity }: BallState, arena: FootballArena): { wall?: Wall; seconds: number } {
  // Only walls that the ball moves towards count, which also discards the divisions by a speed of
  // zero.
  const ways: [Wall, boolean, number][] = [
    ['left', velocity.x < 0, (arena.left - position.x) / velocity.x],
    ['right', velocity.x > 0, (arena.right - position.x) / velocity.x],
    ['top', velocity.y < 0, (arena.top - position.y) / velocity.y],
    ['bottom', velocity.y > 0, (arena.bottom - position.y) / velocity.y],
  ];
  let next: { wall?: Wall; seconds: number } = { seconds: Number.POSITIVE_INFINITY };
  // At equal times the first one listed wins, so in a corner the side wall comes before the top or
  // bottom.
  for (const [wall, isAhead, seconds] of ways) if (isAhead && seconds < next.seconds) next = { wall, seconds };
  // Without a wall ahead the time is infinite, and the caller uses up its whole step.
  return { ...next, seconds: Math.max(0, next.seconds) };
}

/** The ball at a given time. At the moment of a kick: already with its new speed. */
export function sampleFootballPerformance({ frames }: FootballPerformance, atMs: number): FootballFrame {
  const elapsed = Math.min(performanceMs, Math.max(0, atMs));
  let low = 0;
  for (let high = frames.length - 1; low < high; ) {
    // Rounds up, or the search would not end when `low` and `high` are neighbours. It finds the
    // last frame that isn't later than the given time, hence the one after a kick when two share a
    // time.
    const middle = Math.ceil((low + high) / 2);
    if (frames[middle]!.atMs <= elapsed) low = middle;
    else high = middle - 1;
  }
  const from = frames[low]!;
  const to = frames[low + 1] ?? from;
  // At the last frame both ends are the same, and the share is 0 instead of a division by zero.
  const part = to.atMs > from.atMs ? (elapsed - from.atMs) / (to.atMs - from.atMs) : 0;
  const between = (a: number, b: number) => a + (b - a) * part;
  return {
    atMs: elapsed,
    position: { x: between(from.position.x, to.position.x), y: between(from.position.y, to.position.y) },
    velocity: { x: between(from.velocity.x, to.velocity.x), y: between(from.velocity.y, to.velocity.y) },
    distance: between(from.distance, to.distance),
    phase: from.phase,
  };
}
