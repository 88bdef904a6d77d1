/*
 * Computes everything needed to draw the shot-put for one moment, from pointer offsets while the
 * pet is held and from elapsed time after it is let go. During playback the charge and lane fix a
 * start, a landing and a home, the elapsed time picks a step and the share of it that has passed,
 * and that step's function overwrites parts of a resting visual. Reduced motion swaps in a shorter
 * list of steps and calmer functions. No state is kept between calls, so moments can be asked for
 * in any order.
 */
import { clamp, clampShare, easeInOutCubic, easeOutCubic, lerp, smoothstep } from '../../../../../shared/curves.ts';
import { requireFinite } from '../finite.ts';
import { stepAt, totalOf } from '../playSteps.ts';
import type { Point } from '../stage.ts';

/**
 * The pet as a ball on an elastic membrane: pulled down, aimed, shot into the depth of the screen, and home again.
 * Places are fractions of the stage.
 */

export const shotPutTuning = {
  maximumLaneAngleDeg: 18,
  inputDeadZonePx: 10,
  laneInputViewportRatio: 0.14,
  minimumLaneInputRangePx: 180,
  maximumLaneInputRangePx: 320,
  minimumCharge: 0.42,
  pullInputViewportRatio: 0.18,
  minimumPullInputRangePx: 140,
  maximumPullInputRangePx: 240,
  landingHalfWidth: 0.15,
  returnDirectionDeadZone: 0.025,
  minimumOutboundDurationMs: 1200,
  maximumOutboundDurationMs: 1750,
  pointCompressionDurationMs: 120,
  glintCoreDurationMs: 70,
  glintRayDurationMs: 130,
  glintEchoDurationMs: 180,
  emptyHoldDurationMs: 140,
  farKnockDurationMs: 1370,
  returnFlightDurationMs: 1160,
  settleDurationMs: 260,
  minimumRotationTurns: 1.25,
  maximumRotationTurns: 2.5,
} as const;

/**
 * The three glint steps of the playback all appear as 'far-glint', and 'idle' marks a playback
 * whose time has run out.
 */
export type ShotPutPhase =
  | 'idle'
  | 'charging'
  | 'outbound'
  | 'point-compression'
  | 'far-glint'
  | 'empty-hold'
  | 'far-knock'
  | 'return-flight'
  | 'settling';

export interface ShotPutVisual {
  phase: ShotPutPhase;
  charge: number;
  /** Positive aims right. */
  laneAngleDeg: number;
  ballX: number;
  ballY: number;
  /**
   * A scale of 1 is the resting size; smaller values make the ball look further away.
   */
  ballScale: number;
  ballOpacity: number;
  ballRotationDeg: number;
  landingX: number;
  landingY: number;
  landingShadowOpacity: number;
  membraneX: number;
  membraneY: number;
  /** How deep the membrane sags, 0 to 1. */
  membraneDepression: number;
  membraneOpacity: number;
  /** How far its lines spread as it snaps back, 0 to 1. */
  membraneRebound: number;
  speedCueOpacity: number;
  /** The side towards which the ball flies home. */
  returnDirection: 'left' | 'right' | 'front';
  glintCoreOpacity: number;
  glintRayOpacity: number;
  glintEchoOpacity: number;
  reducedMotion: boolean;
}

/**
 * The base of both charging and playback visuals. A step that leaves a field out gets the value
 * here, which is why steps with a hidden ball must set ballOpacity to 0 themselves.
 */
export const idleShotPutVisual: Readonly<ShotPutVisual> = {
  phase: 'idle',
  charge: 0,
  laneAngleDeg: 0,
  ballX: 0,
  ballY: 0,
  ballScale: 1,
  ballOpacity: 1,
  ballRotationDeg: 0,
  landingX: 0.5,
  landingY: 0.49,
  landingShadowOpacity: 0,
  membraneX: 0.5,
  membraneY: 0.78,
  membraneDepression: 0,
  membraneOpacity: 0,
  membraneRebound: 0,
  speedCueOpacity: 0,
  returnDirection: 'front',
  glintCoreOpacity: 0,
  glintRayOpacity: 0,
  glintEchoOpacity: 0,
  reducedMotion: false,
};

const tuning = shotPutTuning;

/** How hard the ball is shot, 0 to 1. */
export const powerOf = (charge: number): number =>
  clampShare((charge - tuning.minimumCharge) / (1 - tuning.minimumCharge));

/**
 * Maps the lane angle to -1 to 1, so 18 degrees gives 1 and -9 gives -0.5.
 */
const laneShare = (laneAngleDeg: number) => laneAngleDeg / tuning.maximumLaneAngleDeg;

/**
 * A harder shot lands higher on the stage, which reads as deeper: y goes from 0.61 at charge 0.42
 * to 0.45 at charge 1. Full lanes land at x 0.35 and 0.65.
 */
const landingSpot = (laneAngleDeg: number, charge: number): Point => ({
  x: 0.5 + laneShare(laneAngleDeg) * tuning.landingHalfWidth,
  y: 0.61 - 0.16 * powerOf(charge),
});

/**
 * A stronger pull lowers the ball from y 0.69 to 0.725, while aiming shifts it by at most 0.012.
 * Charging and the outbound flight share this point, so the ball does not jump on release.
 */
const ballStart = (laneAngleDeg: number, charge: number): Point => ({
  x: 0.5 + laneShare(laneAngleDeg) * 0.012,
  y: 0.69 + 0.035 * powerOf(charge),
});

/** The strength of a pull, -1 to 1: none near the middle, full at the end of its range. */
function inputAxis(offset: number, range: number): number {
  // The dead zone is taken off both the offset and the range, so the strength grows from 0 instead
  // of jumping. With a range of 194.4, an offset of 10 gives 0, 102.2 gives 0.5 and 194.4 gives 1.
  // The range must be larger than the dead zone, which the minimum ranges ensure.
  const travel = Math.abs(offset) - tuning.inputDeadZonePx;
  return travel <= 0 ? 0 : Math.sign(offset) * smoothstep(clampShare(travel / (range - tuning.inputDeadZonePx)));
}

export interface ShotPutChargeInput {
  /** From where the pet was pressed, in screen pixels; right and down are positive. */
  horizontalOffsetPx: number;
  /**
   * Negative values, a pull upwards, count as no pull.
   */
  downwardOffsetPx?: number;
  stageWidthPx?: number;
  stageHeightPx?: number;
  reducedMotion?: boolean;
}

export function shotPutChargeVisual({
  horizontalOffsetPx,
  downwardOffsetPx = 0,
  stageWidthPx = 1920,
  stageHeightPx = 1080,
  reducedMotion = false,
}: ShotPutChargeInput): ShotPutVisual {
  const message = 'shot-put charge input must be finite';
  requireFinite(message, horizontalOffsetPx, downwardOffsetPx, stageWidthPx, stageHeightPx);
  // NaN would pass this comparison, so the check for finite numbers has to come first.
  if (stageWidthPx <= 0 || stageHeightPx <= 0) throw new RangeError(message);
  // A stage 1080 high gives 194.4 px. One 600 high would give 108 and is raised to 140, and one
  // 2000 high would give 360 and is cut to 240.
  const pullRange = clamp(
    stageHeightPx * tuning.pullInputViewportRatio,
    tuning.minimumPullInputRangePx,
    tuning.maximumPullInputRangePx,
  );
  const laneRange = clamp(
    stageWidthPx * tuning.laneInputViewportRatio,
    tuning.minimumLaneInputRangePx,
    tuning.maximumLaneInputRangePx,
  );
  // Reduced motion keeps the charge at its minimum of 0.42, while aiming sideways still works.
  const pull = reducedMotion ? 0 : inputAxis(Math.max(0, downwardOffsetPx), pullRange);
  // Even without a pull the shot has some charge; half a pull gives 0.71.
  const charge = lerp(tuning.minimumCharge, 1, pull);
  const laneAngleDeg = inputAxis(horizontalOffsetPx, laneRange) * tuning.maximumLaneAngleDeg;
  const power = powerOf(charge);
  const ball = ballStart(laneAngleDeg, charge);
  const landing = landingSpot(laneAngleDeg, charge);
  // The membrane hangs 0.095 below the ball and follows it. It sags by 0.12 even at the weakest
  // charge and by 1 at full charge.
  return {
    ...idleShotPutVisual,
    phase: 'charging',
    charge,
    laneAngleDeg,
    ballX: ball.x,
    ballY: ball.y,
    ballRotationDeg: (reducedMotion ? -6 : -12) * power,
    landingX: landing.x,
    landingY: landing.y,
    landingShadowOpacity: 0.14 + 0.18 * power,
    membraneX: ball.x,
    membraneY: ball.y + 0.095,
    membraneDepression: 0.12 + 0.88 * power,
    membraneOpacity: 0.88,
    reducedMotion,
  };
}

export interface ShotPutTiming {
  /**
   * The charge rescaled to 0 to 1, where 0 is the minimum charge.
   */
  powerRatio: number;
  outboundDurationMs: number;
  pointCompressionDurationMs: number;
  glintCoreDurationMs: number;
  glintRayDurationMs: number;
  glintEchoDurationMs: number;
  emptyHoldDurationMs: number;
  farKnockDurationMs: number;
  returnFlightDurationMs: number;
  settleDurationMs: number;
  /**
   * The ball's scale when it reaches the landing, before it shrinks to a point.
   */
  minimumScale: number;
  /**
   * How far the middle of the flight rises above the straight way, as a fraction of the stage
   * height.
   */
  arcHeight: number;
  outboundRotationDeg: number;
}

/**
 * Only the outbound duration, scale, arc and rotation depend on the charge; the other durations
 * are fixed. A charge of 0.71 has power 0.5 and gives 1475 ms, a scale of 0.28, an arc of 0.3 and
 * 675 degrees. Charges outside 0.42 to 1 are treated as the nearer end.
 */
export function computeShotPutTiming(charge: number): ShotPutTiming {
  requireFinite('shot-put charge must be finite', charge);
  const power = powerOf(charge);
  return {
    powerRatio: power,
    outboundDurationMs: lerp(tuning.minimumOutboundDurationMs, tuning.maximumOutboundDurationMs, power),
    pointCompressionDurationMs: tuning.pointCompressionDurationMs,
    glintCoreDurationMs: tuning.glintCoreDurationMs,
    glintRayDurationMs: tuning.glintRayDurationMs,
    glintEchoDurationMs: tuning.glintEchoDurationMs,
    emptyHoldDurationMs: tuning.emptyHoldDurationMs,
    farKnockDurationMs: tuning.farKnockDurationMs,
    returnFlightDurationMs: tuning.returnFlightDurationMs,
    settleDurationMs: tuning.settleDurationMs,
    minimumScale: 0.38 - 0.2 * power,
    arcHeight: 0.22 + 0.16 * power,
    outboundRotationDeg: 360 * lerp(tuning.minimumRotationTurns, tuning.maximumRotationTurns, power),
  };
}

/**
 * Splits the visible 'far-glint' phase into its three parts, since each has its own duration and
 * look.
 */
type Step = Exclude<ShotPutPhase, 'idle' | 'charging' | 'far-glint'> | 'glint-core' | 'glint-ray' | 'glint-echo';

/**
 * The order of this list is the order of play. Each step starts from where the one before it ends,
 * so moving an entry would make the ball jump.
 */
const stepsOf = (timing: ShotPutTiming): [Step, number][] => [
  ['outbound', timing.outboundDurationMs],
  ['point-compression', timing.pointCompressionDurationMs],
  ['glint-core', timing.glintCoreDurationMs],
  ['glint-ray', timing.glintRayDurationMs],
  ['glint-echo', timing.glintEchoDurationMs],
  ['empty-hold', timing.emptyHoldDurationMs],
  ['far-knock', timing.farKnockDurationMs],
  ['return-flight', timing.returnFlightDurationMs],
  ['settling', timing.settleDurationMs],
];

/**
 * Adds up to 900 ms whatever the charge. The glint's ray and echo are left out.
 */
const reducedSteps: [Step, number][] = [
  ['outbound', 300],
  ['point-compression', 120],
  ['glint-core', 120],
  ['empty-hold', 40],
  ['far-knock', 120],
  ['return-flight', 140],
  ['settling', 60],
];

/**
 * Sums the same lists that the playback walks through, so this is exactly the time at which its
 * phase turns to 'idle'.
 */
export const shotPutPlaybackDurationMs = (reducedMotion: boolean, charge: number): number =>
  totalOf(reducedMotion ? reducedSteps : stepsOf(computeShotPutTiming(charge)));

interface Flight {
  timing: ShotPutTiming;
  /**
   * 0.627 at the weakest charge. At full charge the product would be 0.297, so the floor of 0.36
   * applies.
   */
  farScale: number;
  start: Point;
  landing: Point;
  home: Point;
  returnDirection: ShotPutVisual['returnDirection'];
}

export interface ShotPutPlaybackInput {
  elapsedMs: number;
  charge: number;
  laneAngleDeg: number;
  reducedMotion?: boolean;
  /** The pet's place before the throw. */
  returnTarget?: Point;
}

export function shotPutPlaybackVisual(input: ShotPutPlaybackInput): ShotPutVisual {
  const { elapsedMs, reducedMotion = false, returnTarget } = input;
  // The return target is not checked here, because homeOf replaces one that is not finite instead
  // of throwing.
  requireFinite('shot-put playback input must be finite', elapsedMs, input.charge, input.laneAngleDeg);
  const charge = clamp(input.charge, tuning.minimumCharge, 1);
  // The landing follows the angle without a limit of its own, so this clamp keeps it between x
  // 0.35 and 0.65.
  const laneAngleDeg = clamp(input.laneAngleDeg, -tuning.maximumLaneAngleDeg, tuning.maximumLaneAngleDeg);
  const landing = landingSpot(laneAngleDeg, charge);
  const home = homeOf(returnTarget);
  const flight: Flight = {
    timing: computeShotPutTiming(charge),
    farScale: farScaleOf(charge),
    start: ballStart(laneAngleDeg, charge),
    landing,
    home,
    returnDirection: returnDirectionOf(landing, home),
  };
  const steps = reducedMotion ? reducedSteps : stepsOf(flight.timing);
  // At full charge with full motion, 3000 ms is 610 ms into the 1370 ms knock that starts at 2390,
  // a share of about 0.45.
  const { step, share } = stepAt(steps, elapsedMs);
  // The order of the spreads matters: resting values first, then what all steps share, then the
  // step's own fields. The outbound step relies on this to keep the membrane at the start while
  // the others have it at home.
  return {
    ...idleShotPutVisual,
    phase: elapsedMs >= totalOf(steps) ? 'idle' : step.startsWith('glint') ? 'far-glint' : (step as ShotPutPhase),
    charge,
    laneAngleDeg,
    landingX: landing.x,
    landingY: landing.y,
    membraneX: home.x,
    membraneY: home.y + 0.09,
    returnDirection: flight.returnDirection,
    reducedMotion,
    ...(reducedMotion ? reducedPlay : play)[step](share, flight),
  };
}

function homeOf(target: Point | undefined): Point {
  // Without a usable target the ball comes home to the lower middle of the stage.
  if (!target || !Number.isFinite(target.x) || !Number.isFinite(target.y)) return { x: 0.5, y: 0.78 };
  // Keeps the ball's centre on the stage: a target at x 1.2 becomes 0.98.
  return { x: clamp(target.x, 0.02, 0.98), y: clamp(target.y, 0.02, 0.98) };
}

function returnDirectionOf(landing: Point, home: Point): ShotPutVisual['returnDirection'] {
  // From a landing at 0.65, a home at 0.5 is -0.15 away and gives 'left'. A distance of up to
  // 0.025 counts as straight ahead.
  const way = home.x - landing.x;
  if (Math.abs(way) <= tuning.returnDirectionDeadZone) return 'front';
  return way < 0 ? 'left' : 'right';
}

/**
 * As a full record, it makes the compiler demand a function for each step, so a new step cannot be
 * forgotten here.
 */
type Play = Record<Step, (share: number, flight: Flight) => Partial<ShotPutVisual>>;

const ballAt = ({ x, y }: Point) => ({ ballX: x, ballY: y });

/** A point on the straight way between two others, raised by a height. */
const flyBall = (from: Point, to: Point, share: number, height: number) =>
  ballAt({ x: lerp(from.x, to.x, share), y: lerp(from.y, to.y, share) - height });

/**
 * Rises from 0 to 1 at the middle and falls back to 0, so whatever it drives joins the
 * neighbouring steps without a jump.
 */
const arch = (share: number) => Math.sin(Math.PI * share);

/** The ball's scale while it knocks from afar. Never too small to see. */
export const farScaleOf = (charge: number): number => Math.max(1.65 * computeShotPutTiming(charge).minimumScale, 0.36);

const play: Play = {
  // The ball follows a parabola that is highest halfway. It ends at the landing with the minimum
  // scale and a shadow of 0.44, the very values from which 'point-compression' goes on.
  outbound: (share, { timing, start, landing }) => {
    // The membrane snaps back within the first 24 percent of the flight, 420 ms at full charge.
    // Its sag is gone a little after half of that, and it fades out between 10 and 45 percent.
    const snap = clampShare(share / 0.24);
    return {
      ballX: lerp(start.x, landing.x, share ** 1.08),
      ballY: lerp(start.y, landing.y, share) - 4 * timing.arcHeight * share * (1 - share),
      ballScale: 1 - (1 - timing.minimumScale) * share ** 1.55,
      ballRotationDeg: timing.outboundRotationDeg * share,
      landingShadowOpacity: 0.08 + 0.36 * easeInOutCubic(clampShare((share - 0.58) / 0.42)),
      membraneX: start.x,
      membraneY: start.y + 0.095,
      membraneDepression: Math.max(0, 1 - 1.8 * snap),
      membraneRebound: arch(snap),
      membraneOpacity: 1 - easeOutCubic(clampShare((share - 0.1) / 0.35)),
      speedCueOpacity: share < 0.24 ? arch(snap) * 0.72 : 0,
    };
  },
  'point-compression': (share, { timing, landing }) => ({
    ...ballAt(landing),
    ballScale: timing.minimumScale * (1 - 0.82 * easeOutCubic(share)),
    ballOpacity: 1 - easeInOutCubic(share),
    ballRotationDeg: timing.outboundRotationDeg + 48 * share,
    landingShadowOpacity: 0.44 * (1 - share),
    glintCoreOpacity: easeInOutCubic(share),
  }),
  'glint-core': (share, { landing }) => ({
    ...ballAt(landing),
    ballOpacity: 0,
    glintCoreOpacity: 1 - 0.12 * share,
  }),
  'glint-ray': (share, { landing }) => ({
    ...ballAt(landing),
    ballOpacity: 0,
    glintCoreOpacity: 0.88 * (1 - share),
    glintRayOpacity: arch(share),
  }),
  'glint-echo': (share, { landing }) => ({
    ...ballAt(landing),
    ballOpacity: 0,
    glintEchoOpacity: 1 - easeOutCubic(share),
  }),
  'empty-hold': (_share, { landing }) => ({ ...ballAt(landing), ballOpacity: 0 }),
  'far-knock': (share, flight) => ({
    ...flyBall(flight.landing, flight.landing, 0, arch(share) * 0.006),
    ballScale: flight.farScale,
    ballOpacity: easeInOutCubic(clampShare(share / 0.16)),
  }),
  'return-flight': (share, flight) => {
    // Place and scale use the eased share and so slow down near home. Height and tilt use the
    // plain share, and both are back at 0 on arrival.
    const way = easeOutCubic(share);
    const turn = { left: 8, right: -8, front: 0 }[flight.returnDirection];
    return {
      ...flyBall(flight.landing, flight.home, way, (0.08 + 0.04 * flight.timing.powerRatio) * arch(share)),
      ballScale: lerp(flight.farScale, 1, way),
      ballRotationDeg: turn * arch(share),
      speedCueOpacity: 0.34 * arch(share),
    };
  },
  // A last small hop in place; scale and opacity come from the resting visual.
  settling: (share, { home }) => flyBall(home, home, 0, arch(share) * 0.008),
};

/**
 * The inherited ray and echo are not reached, since the reduced steps lack them, but 'empty-hold'
 * is played as it stands.
 */
const reducedPlay: Play = {
  ...play,
  // Shrinks to 0.48, the scale at which the compression starts, and to which the knock and the
  // flight home return. The charge does not change it.
  outbound: (share, { start, landing }) => ({
    ...flyBall(start, landing, share, 0.08 * arch(share)),
    ballScale: 1 - 0.52 * share,
    ballRotationDeg: 12 * share,
    membraneX: start.x,
    membraneY: start.y + 0.095,
    membraneOpacity: 1 - share,
    membraneRebound: 1 - share,
    landingShadowOpacity: 0.16 * share,
  }),
  'point-compression': (share, { landing }) => ({
    ...ballAt(landing),
    ballScale: 0.48 - 0.43 * share,
    ballOpacity: 1 - share,
    glintCoreOpacity: share,
    landingShadowOpacity: 0.16 * (1 - share),
  }),
  'glint-core': (_share, { landing }) => ({ ...ballAt(landing), ballOpacity: 0, glintCoreOpacity: 1 }),
  'far-knock': (_share, { landing }) => ({ ...ballAt(landing), ballScale: 0.48 }),
  'return-flight': (share, { landing, home }) => {
    const way = easeOutCubic(share);
    return { ...flyBall(landing, home, way, 0.04 * arch(share)), ballScale: 0.48 + 0.52 * way };
  },
  settling: (_share, { home }) => ballAt(home),
};
