/*
 * Turns a pointer position into a permitted exit hole, and a chosen exit into a timed animation. A
 * selection starts beside home, is stepped towards the pointer, and is then frozen into a plan,
 * from which the visual for any elapsed time is worked out. Selections and plans are plain values:
 * each step returns a new one, and playback keeps no state. Selections hold the exit in stage
 * pixels, while plans and visuals hold it as fractions of the stage, so the conversion must happen
 * exactly once.
 */
import { clamp, clampShare, easeInOutCubic, easeOutCubic } from '../../../../../shared/curves.ts';
import type { PetStage } from '../../../../../shared/petWindow.ts';
import { requireFinite } from '../finite.ts';
import { stepAt, totalOf } from '../playSteps.ts';
import { asFractions, boundsOf, clampInto, distanceBetween, homePointOf, type Point, requireStage } from '../stage.ts';

/** The pet digs in at home, looks out of a second hole the wrong way, and comes home again. */

export const burrowTuning = {
  horizontalInsetPx: 92,
  verticalInsetPx: 86,
  minimumHomeDistancePx: 120,
  defaultHorizontalOffsetRatio: 0.25,
  springStiffness: 155,
  springDamping: 22,
  maximumSpringStepMs: 50,
  diveMs: 480,
  tunnelMs: 260,
  peekMs: 900,
  hideMs: 320,
  emergeMs: 720,
  settleMs: 320,
  reducedDiveMs: 180,
  reducedTunnelMs: 100,
  reducedPeekMs: 220,
  reducedHideMs: 120,
  reducedEmergeMs: 180,
  reducedSettleMs: 100,
} as const;

const tuning = burrowTuning;

export interface BurrowSelection {
  stage: PetStage;
  /** The exit, in stage pixels. It follows the pointer on a spring. */
  target: Point;
  /**
   * In pixels per second, for each axis.
   */
  velocity: Point;
  /**
   * The time of the latest step, on the same clock as the `atMs` of the next one.
   */
  sampledAtMs: number;
}

const stageMessage = 'burrow stage must be finite and positive';

/**
 * The first exit lies a quarter of the stage's width to the side of home that has more room. The
 * stage is cloned, so later changes to the caller's object do not reach the selection.
 */
export function startBurrowSelection(stage: PetStage, atMs: number): BurrowSelection {
  requireStage(stage, stageMessage);
  requireFinite('burrow start time must be finite', atMs);
  const home = homePointOf(stage);
  const sideways = stage.width * tuning.defaultHorizontalOffsetRatio * (home.x <= stage.width / 2 ? 1 : -1);
  const target = constrainBurrowTarget(stage, { x: home.x + sideways, y: home.y });
  return { stage: structuredClone(stage), target, velocity: { x: 0, y: 0 }, sampledAtMs: atMs };
}

/** Points that are closer than this count as the same, since their coordinates are rounded. */
const rounding = 1e-6;

/** The nearest possible exit to a point: on the stage, and not under the pet itself. */
export function constrainBurrowTarget(stage: PetStage, point: Point): Point {
  requireStage(stage, stageMessage);
  requireFinite('burrow target must be finite', point.x, point.y);
  const bounds = boundsOf(stage, tuning.horizontalInsetPx, tuning.verticalInsetPx);
  const home = homePointOf(stage);
  const reach = tuning.minimumHomeDistancePx;
  const inside = clampInto(bounds, point);
  // The allowance lets a ring point, which may come out a hair under 120 px, pass when it is
  // constrained again.
  if (distanceBetween(inside, home) >= reach - rounding) return inside;

  // One point every 5 degrees around home, beginning on its right. The order matters, because a
  // tie goes to the earlier point.
  const ring = Array.from({ length: 72 }, (_, index) => {
    const angle = (index * 5 * Math.PI) / 180;
    return { x: home.x + Math.cos(angle) * reach, y: home.y + Math.sin(angle) * reach };
  });
  // A ring point is open when clamping does not move it, so it already lies within the bounds.
  const open = ring.filter((exit) => distanceBetween(exit, clampInto(bounds, exit)) < rounding);
  const { left, top, right, bottom } = bounds;
  // The fallback for a stage too small for the ring. A corner keeps the exit within the bounds,
  // though it may be nearer to home than 120 px.
  const corners = [top, bottom].flatMap((y) => [left, right].map((x) => ({ x, y })));
  // Distances are taken to the point as given, not to its clamped place, so a pointer off the
  // stage still picks the side it is on. A later exit must be nearer by more than the rounding to
  // win.
  const nearest = (best: Point, exit: Point) =>
    distanceBetween(exit, point) < distanceBetween(best, point) - rounding ? exit : best;
  return (open.length > 0 ? open : corners).reduce(nearest);
}

/**
 * Moves the exit one step along a damped spring and returns a new selection. Call it with rising
 * times, as the step's length comes from the previous sample.
 */
export function stepBurrowTarget(selection: BurrowSelection, pointer: Point, atMs: number): BurrowSelection {
  requireFinite('burrow sample time must be finite', atMs);
  const { stage, target, velocity, sampledAtMs } = selection;
  const wanted = constrainBurrowTarget(stage, pointer);
  // A late sample counts as 50 ms at most, so a pause does not fling the exit, and a time that
  // runs backwards counts as zero.
  const seconds = clamp(atMs - sampledAtMs, 0, tuning.maximumSpringStepMs) / 1000;
  if (seconds === 0) return { ...selection, sampledAtMs: atMs };
  // The speed is updated first, and the new speed then moves the exit. From rest, 536 px away, 16
  // ms give 536 * 155 * 0.016 = 1329 px/s, and so about 21 px of travel.
  const pulled = (from: number, to: number, speed: number) =>
    speed + ((to - from) * tuning.springStiffness - speed * tuning.springDamping) * seconds;
  const x = pulled(target.x, wanted.x, velocity.x);
  const y = pulled(target.y, wanted.y, velocity.y);
  // The moved point is constrained once more, since the way between two permitted places can lead
  // across home.
  return {
    stage,
    target: constrainBurrowTarget(stage, { x: target.x + x * seconds, y: target.y + y * seconds }),
    velocity: { x, y },
    sampledAtMs: atMs,
  };
}

export type BurrowPhase =
  'idle' | 'selecting' | 'diving' | 'tunneling' | 'target-peek' | 'target-hide' | 'home-emerge' | 'settling';

/** Anchors are fractions of the stage. */
export interface BurrowVisual {
  phase: BurrowPhase;
  homeAnchor: Point;
  target: Point;
  characterAnchor: Point;
  /** How much of the character stands above the rim of its hole. */
  characterVisibleFraction: number;
  characterOffsetY: number;
  characterRotationDeg: number;
  characterOpacity: number;
  homeHoleOpacity: number;
  homeHoleScale: number;
  targetHoleOpacity: number;
  targetHoleScale: number;
  /**
   * Rises from 0 to 1 in the tunnel, eases to 0.65 during the peek, and falls from 1 to 0 while
   * the pet emerges at home.
   */
  targetPulse: number;
  linkOpacity: number;
  /** 1 when the exit lies left of home. */
  wrongWayDirection: -1 | 1;
  reducedMotion: boolean;
}

/**
 * Also the base of the other visuals: a field that a phase leaves out takes its value from here.
 * Changing a value therefore changes those phases too.
 */
export const idleBurrowVisual: Readonly<BurrowVisual> = {
  phase: 'idle',
  homeAnchor: { x: 0.5, y: 0.5 },
  target: { x: 0.75, y: 0.5 },
  characterAnchor: { x: 0.5, y: 0.5 },
  characterVisibleFraction: 1,
  characterOffsetY: 0,
  characterRotationDeg: 0,
  characterOpacity: 1,
  homeHoleOpacity: 0,
  homeHoleScale: 0.7,
  targetHoleOpacity: 0,
  targetHoleScale: 0.7,
  targetPulse: 0,
  linkOpacity: 0,
  wrongWayDirection: 1,
  reducedMotion: false,
};

/**
 * Both x values must be fractions of the stage; a target in pixels would nearly always count as
 * right of home.
 */
const wrongWayOf = (stage: PetStage, target: Point) => (target.x < stage.homeAnchor.x ? 1 : -1);

export function burrowSelectingVisual({ stage, target }: BurrowSelection, reducedMotion: boolean): BurrowVisual {
  const exit = asFractions(stage, target);
  return {
    ...idleBurrowVisual,
    phase: 'selecting',
    homeAnchor: stage.homeAnchor,
    characterAnchor: stage.homeAnchor,
    target: exit,
    homeHoleOpacity: 0.72,
    homeHoleScale: 1,
    targetHoleOpacity: 0.76,
    targetHoleScale: 1,
    targetPulse: 1,
    wrongWayDirection: wrongWayOf(stage, exit),
    reducedMotion,
  };
}

export interface BurrowPlan {
  stage: PetStage;
  /** A fraction of the stage. */
  target: Point;
  wrongWayDirection: -1 | 1;
  reducedMotion: boolean;
  timing: Record<'diveMs' | 'tunnelMs' | 'peekMs' | 'hideMs' | 'emergeMs' | 'settleMs', number>;
}

/**
 * Constrains the target again, as a selection can be put together by hand. The durations are
 * picked here, so a later change of the motion preference does not alter a running playback.
 */
export function planBurrow({ stage, target }: BurrowSelection, reducedMotion: boolean): BurrowPlan {
  const exit = asFractions(stage, constrainBurrowTarget(stage, target));
  return {
    stage,
    target: exit,
    wrongWayDirection: wrongWayOf(stage, exit),
    reducedMotion,
    timing: {
      diveMs: reducedMotion ? tuning.reducedDiveMs : tuning.diveMs,
      tunnelMs: reducedMotion ? tuning.reducedTunnelMs : tuning.tunnelMs,
      peekMs: reducedMotion ? tuning.reducedPeekMs : tuning.peekMs,
      hideMs: reducedMotion ? tuning.reducedHideMs : tuning.hideMs,
      emergeMs: reducedMotion ? tuning.reducedEmergeMs : tuning.emergeMs,
      settleMs: reducedMotion ? tuning.reducedSettleMs : tuning.settleMs,
    },
  };
}

type Step = Exclude<BurrowPhase, 'idle' | 'selecting'>;

/**
 * The order of this list is the order of playback. With full motion the peek begins after 480 +
 * 260 = 740 ms, and the whole takes 3000 ms.
 */
const stepsOf = ({ timing }: BurrowPlan): [Step, number][] => [
  ['diving', timing.diveMs],
  ['tunneling', timing.tunnelMs],
  ['target-peek', timing.peekMs],
  ['target-hide', timing.hideMs],
  ['home-emerge', timing.emergeMs],
  ['settling', timing.settleMs],
];

export const burrowPlaybackDurationMs = (plan: BurrowPlan): number => totalOf(stepsOf(plan));

/**
 * The fields of the current step are spread last, so they replace both the idle values and the
 * home anchor. That is how the character gets to the exit while it peeks and hides.
 */
export function burrowPlaybackVisual(plan: BurrowPlan, elapsedMs: number): BurrowVisual {
  requireFinite('burrow elapsed time must be finite', elapsedMs);
  const { step, share } = stepAt(stepsOf(plan), elapsedMs);
  return {
    ...idleBurrowVisual,
    phase: step,
    homeAnchor: plan.stage.homeAnchor,
    characterAnchor: plan.stage.homeAnchor,
    target: plan.target,
    wrongWayDirection: plan.wrongWayDirection,
    reducedMotion: plan.reducedMotion,
    ...play[step](share, plan),
  };
}

/**
 * Each entry maps the progress through its own step, from 0 to 1, to the fields that differ from
 * the defaults.
 */
const play: Record<Step, (share: number, plan: BurrowPlan) => Partial<BurrowVisual>> = {
  diving: (share) => {
    const sunk = easeInOutCubic(share);
    return {
      characterVisibleFraction: 1 - sunk,
      homeHoleOpacity: 0.82,
      homeHoleScale: 0.82 + 0.2 * sunk,
      targetHoleOpacity: 0.48,
      targetHoleScale: 0.92,
      linkOpacity: 0.22 * sunk,
    };
  },
  // The sine makes the link fade in and out within the step, strongest halfway. The character is
  // hidden by its opacity as well as by its visible fraction.
  tunneling: (share, { reducedMotion }) => ({
    characterVisibleFraction: 0,
    characterOpacity: 0,
    homeHoleOpacity: 0.7,
    targetHoleOpacity: 0.58 + 0.24 * share,
    targetHoleScale: 0.88 + 0.12 * share,
    targetPulse: share,
    linkOpacity: Math.sin(Math.PI * share) * (reducedMotion ? 0.18 : 0.42),
  }),
  'target-peek': (share, { target, wrongWayDirection, reducedMotion }) => {
    // The rise is over after 34% of the step, which is 306 of 900 ms; the clamp then holds the pet
    // up.
    const rise = easeOutCubic(clampShare(share / 0.34));
    // The tilt runs from 26% to 92% of the step and peaks at 59%, or 531 of 900 ms. Outside that
    // span the clamp keeps it at zero.
    const tilt = Math.sin(Math.PI * clampShare((share - 0.26) / 0.66));
    return {
      characterAnchor: target,
      characterVisibleFraction: rise * (reducedMotion ? 0.42 : 0.62),
      characterRotationDeg: wrongWayDirection * tilt * (reducedMotion ? 3 : 9),
      homeHoleOpacity: 0.48,
      targetHoleOpacity: 0.88,
      targetHoleScale: 1.04,
      targetPulse: 1 - 0.35 * share,
      linkOpacity: reducedMotion ? 0.12 : 0.24,
    };
  },
  'target-hide': (share, { target, wrongWayDirection, reducedMotion }) => {
    // Starts from the height and hole size at which the peek ended, so neither jumps between the
    // steps.
    const sunk = easeInOutCubic(share);
    return {
      characterAnchor: target,
      characterVisibleFraction: (1 - sunk) * (reducedMotion ? 0.42 : 0.62),
      characterRotationDeg: wrongWayDirection * (1 - sunk) * (reducedMotion ? 2 : 6),
      homeHoleOpacity: 0.58,
      targetHoleOpacity: 0.88 - 0.24 * sunk,
      targetHoleScale: 1.04 - 0.18 * sunk,
      linkOpacity: (1 - sunk) * (reducedMotion ? 0.1 : 0.2),
    };
  },
  'home-emerge': (share) => {
    // The home hole starts at 1.02, the size at which the dive left it, and the exit hole goes on
    // from the 0.86 of the hiding step.
    const risen = easeOutCubic(share);
    return {
      characterVisibleFraction: risen,
      homeHoleOpacity: 0.86,
      homeHoleScale: 1.02 - 0.08 * risen,
      targetHoleOpacity: 0.42 * (1 - risen),
      targetHoleScale: 0.86 - 0.16 * risen,
      targetPulse: 1 - risen,
    };
  },
  // One small hop that begins and ends at offset 0. The hole shrinks from 0.94 to 0.7 and fades
  // out, which meets the idle values.
  settling: (share, { reducedMotion }) => ({
    characterOffsetY: -Math.sin(Math.PI * share) * (reducedMotion ? 1.5 : 5),
    homeHoleOpacity: 0.82 * (1 - share),
    homeHoleScale: 0.94 - 0.24 * share,
  }),
};
