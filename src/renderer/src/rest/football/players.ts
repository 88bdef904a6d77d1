/*
 * Tells where both players stand at a given time, and which ellipse around them the ball can
 * touch. The recorded kicks come first: from them follows where each player must stand, and those
 * places are built into a fixed list of moves per player. For a given time, the current move is
 * looked up and interpolated to a pose, and the pose then decides the size and height of the
 * ellipse. The lists are kept per scene, so a scene's touches and viewport must be complete before
 * the first call and stay the same afterwards.
 */
import { clampShare, easeOutCubic as easeOut, lerp, smoothstep } from '../../../../shared/curves.ts';
import type { Point, Size } from '../../../../shared/geometry.ts';
import type { FootballActor, FootballPerformance, FootballTouch, KickId } from './performance.ts';

type FootballAction =
  | 'observe'
  | 'approach'
  | 'windup'
  | 'contact'
  | 'recover'
  | 'receive'
  | 'dodge-anticipate'
  | 'dodge-airborne'
  | 'dodge-settle';

interface FootballPose {
  action: FootballAction;
  facing: 'left' | 'right';
  footPosition: Point;
  /**
   * False during a whole move with `inAir`, even where the feet are at the height of the ground.
   */
  grounded: boolean;
  rotationDeg: number;
}

export interface FootballRole extends FootballPose {
  actor: FootballActor;
  /** An ellipse around the player, which tells whether the ball touches or passes it. */
  collider: { center: Point; radiusX: number; radiusY: number };
}

export interface FootballScene extends FootballPerformance {
  touches: Record<KickId, FootballTouch>;
}

/** One action of a player. It starts when the previous one ends. With `inAir` the way is a leap. */
interface Move {
  /**
   * Milliseconds since the start of the performance, not a duration.
   */
  until: number;
  action: FootballAction;
  facing: 'left' | 'right';
  from: Point;
  /**
   * Without it the player stays at `from`.
   */
  to?: Point;
  inAir?: boolean;
  /** Height of the leap, relative to the window's height. */
  arc?: number;
  /**
   * Rotation in degrees at the start and at the end of the move.
   */
  turn?: readonly [number, number];
  /**
   * Maps the share of time that has passed to the share of the way; `smoothstep` if left out.
   */
  way?: (part: number) => number;
}

const leapArc = 0.022;
/**
 * Where the feet stand, as a share of the window's height.
 */
const groundLine = 0.86;

/** The length that players are sized by: the window's height, or less when it is too narrow. */
export const playersScale = ({ width, height }: Size): number => Math.min(height, 1.1 * width);

/** Half of a player's width and height, relative to `playersScale`. */
const reach: Record<FootballActor, readonly [x: number, y: number]> = {
  tuftling: [0.058, 0.055],
  brindel: [0.065, 0.055],
};
/** Times in which a foot touches the ball or nearly does. */
const contacts: Record<FootballActor, readonly (readonly [from: number, to: number])[]> = {
  tuftling: [
    [2200, 2600],
    [13_750, 14_250],
  ],
  brindel: [[5250, 5620]],
};

/** Where the player has to stand so that the foot meets the ball. */
function kickPosition({ actor, position, outgoingVelocity }: FootballTouch, { viewport, arena }: FootballScene): Point {
  const { height } = viewport;
  const scale = playersScale(viewport);
  const [x, y] = reach[actor];
  // Vertical distance at which ball and player just touch. The factors 1.1 here and 1.08 below are
  // those of the kicking collider in `buildFootballRole`, and must change together with them.
  const above = y * scale * 1.1 + arena.ballRadius;
  // On very tall displays the ball lies far below the feet.
  const footY = Math.max(Math.min(0.88 * height, position.y), position.y - 0.97 * above);
  // Chosen so that the ball lies at 0.97 of the touching distance, a slight overlap. With foot and
  // ball at the same height this is 0.97 itself. The minimum of 0.005 keeps some distance to the
  // side and still gives only about 0.973 in total.
  const beside = Math.sqrt(Math.max(0.005, 0.97 ** 2 - ((position.y - footY) / above) ** 2));
  // The player stands on the side that the ball flies away from, and on the left if it flies
  // straight up.
  const side = Math.sign(outgoingVelocity.x) || 1;
  // For the first kick at 1920 x 1080: 0.058 * 1080 * 1.08 + 33 = 100.6, times 0.97 is 97.6, so
  // the foot is at 700.8 - 97.6 = 603.2.
  return { x: position.x - side * (x * scale * 1.08 + arena.ballRadius) * beside, y: footY };
}

const timelines: Record<FootballActor, (scene: FootballScene) => Move[]> = {
  tuftling(scene) {
    const { width, height } = scene.viewport;
    const at = (x: number): Point => ({ x: x * width, y: groundLine * height });
    const [home, rest, far, ready] = [at(0.18), at(0.29), at(0.47), at(0.28)];
    const first = kickPosition(scene.touches['touch-tuftling-one'], scene);
    const second = kickPosition(scene.touches['touch-tuftling-two'], scene);
    // Slightly behind the place of the kick, 48 px at a width of 1920. The last 200 ms close this
    // gap.
    const before = { x: first.x - 0.025 * width, y: first.y };
    const right = { facing: 'right' } as const;
    const left = { facing: 'left' } as const;
    // Each move starts where the previous one ended, or the player would jump. The contact moves
    // end at 2400 and 14_000, the times of the kicks. The last move has no end, so there is a move
    // for every later time.
    return [
      { until: 700, action: 'observe', ...right, from: home },
      { until: 1700, action: 'approach', ...right, from: home, to: before, inAir: true, turn: [-2, -2] },
      { until: 2200, action: 'windup', ...right, from: before, turn: [0, -7] },
      { until: 2400, action: 'contact', ...right, from: before, to: first, inAir: true, turn: [-7, 9], way: easeOut },
      { until: 2820, action: 'recover', ...right, from: first, turn: [9, 0], way: easeOut },
      { until: 3900, action: 'approach', ...left, from: first, to: rest, inAir: true, turn: [2, 2] },
      { until: 10_500, action: 'observe', ...right, from: rest },
      { until: 11_500, action: 'receive', ...right, from: rest, to: far, inAir: true, arc: 0.018, turn: [-2, -2] },
      { until: 12_500, action: 'receive', ...left, from: far, turn: [2, 2] },
      { until: 13_600, action: 'receive', ...left, from: far, to: ready, inAir: true, arc: 0.014, turn: [2, 2] },
      { until: 13_800, action: 'windup', ...right, from: ready, turn: [-4, -8] },
      { until: 14_000, action: 'contact', ...right, from: ready, to: second, inAir: true, turn: [-8, 8], way: easeOut },
      { until: 14_500, action: 'recover', ...right, from: second, turn: [8, 0], way: easeOut },
      { until: 15_600, action: 'approach', ...left, from: second, to: rest, inAir: true, arc: 0.018, turn: [2, 2] },
      { until: Number.POSITIVE_INFINITY, action: 'observe', ...right, from: rest },
    ];
  },
  brindel(scene) {
    const { width, height } = scene.viewport;
    // `up` lifts a place above the ground line: 0.08 at a height of 1080 puts the feet at 842.4
    // instead of 928.8.
    const at = (x: number, up = 0): Point => ({ x: x * width, y: (groundLine - up) * height });
    const [home, aside, rest] = [at(0.74), at(0.83, 0.08), at(0.76)];
    const kick = kickPosition(scene.touches['touch-brindel'], scene);
    // To the right of the kick, since this player approaches from there and sends the ball to the
    // left.
    const before = { x: kick.x + 0.025 * width, y: kick.y };
    const left = { facing: 'left' } as const;
    // While `dodge-settle` lasts, the player hovers at the raised place: it is in the air but has
    // no `to`. Its contact ends at 5450, with the kick.
    return [
      { until: 2800, action: 'observe', ...left, from: home },
      { until: 3050, action: 'dodge-anticipate', ...left, from: home, turn: [0, 5] },
      { until: 3650, action: 'dodge-airborne', ...left, from: home, to: aside, inAir: true, arc: 0.04, turn: [5, -4] },
      { until: 4100, action: 'dodge-settle', ...left, from: aside, inAir: true, turn: [-4, 0] },
      { until: 4850, action: 'approach', ...left, from: aside, to: before, inAir: true, turn: [2, 2] },
      { until: 5250, action: 'windup', ...left, from: before, turn: [0, 5] },
      { until: 5450, action: 'contact', ...left, from: before, to: kick, inAir: true, turn: [5, -6], way: easeOut },
      { until: 6000, action: 'recover', ...left, from: kick, turn: [-6, 0], way: easeOut },
      { until: 7000, action: 'approach', ...left, from: kick, to: rest, inAir: true, turn: [-2, -2] },
      { until: Number.POSITIVE_INFINITY, action: 'observe', ...left, from: rest },
    ];
  },
};

/**
 * Building the moves takes work that would otherwise recur for each sampled time. The weak keys
 * let the entry go together with its scene.
 */
const timelineOf = new WeakMap<FootballScene, Record<FootballActor, Move[]>>();

function poseAt(actor: FootballActor, scene: FootballScene, atMs: number): FootballPose {
  const timeline = timelineOf.get(scene) ?? { tuftling: timelines.tuftling(scene), brindel: timelines.brindel(scene) };
  timelineOf.set(scene, timeline);
  const moves = timeline[actor];
  // The kick includes the exact moment at which the ball leaves.
  const index = moves.findIndex(({ until, action }) => atMs < until || (action === 'contact' && atMs === until));
  const { until, action, facing, from, to = from, inAir = false, turn = [0, 0], way = smoothstep, arc } = moves[index]!;
  // The first move begins at 0. In a move without an end the share stays 0, which keeps the player
  // at `from`.
  const begin = moves[index - 1]?.until ?? 0;
  const part = way(clampShare((atMs - begin) / (until - begin)));
  // Compares the objects and not their coordinates: a missing `to` is the same object as `from`. A
  // contact goes in a straight line, so that the foot arrives where it was computed.
  const isLeap = inAir && to !== from && action !== 'contact';
  // The sine is 0 at both ends, so a leap joins its neighbours smoothly. Halfway it is 1, which at
  // a height of 1080 lifts the player by 0.022 * 1080 = 23.8 px.
  const raised = isLeap ? Math.sin(Math.PI * part) * scene.viewport.height * (arc ?? leapArc) : 0;
  return {
    action,
    facing,
    footPosition: { x: lerp(from.x, to.x, part), y: lerp(from.y, to.y, part) - raised },
    grounded: !inAir,
    rotationDeg: lerp(turn[0], turn[1], part),
  };
}

export function buildFootballRole(actor: FootballActor, scene: FootballScene, atMs: number): FootballRole {
  const scale = playersScale(scene.viewport);
  const pose = poseAt(actor, scene, atMs);
  const { x, y } = pose.footPosition;
  const [radiusX, radiusY] = [reach[actor][0] * scale, reach[actor][1] * scale];
  // `up` raises the centre above the feet, in units of the players' scale: 0.045 at a scale of
  // 1080 is 48.6 px.
  const collider = (wider: number, higher: number, up: number) => ({
    center: { x, y: y - up * scale },
    radiusX: radiusX * wider,
    radiusY: radiusY * higher,
  });
  // A kicking player gets a larger ellipse, centred on the foot itself, because `kickPosition`
  // reckons from that point. The exact time of the kick still belongs to it.
  const isKicking = pose.action === 'contact' && contacts[actor].some(([from, until]) => atMs >= from && atMs <= until);
  // These two poses get a lower and slightly wider ellipse.
  const isCrouching = pose.action === 'windup' || pose.action === 'dodge-anticipate';
  return {
    ...pose,
    actor,
    collider: isKicking ? collider(1.08, 1.1, 0) : isCrouching ? collider(1.06, 0.88, 0.035) : collider(1, 1, 0.045),
  };
}
