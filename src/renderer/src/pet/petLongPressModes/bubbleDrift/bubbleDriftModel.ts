/*
 * Computes the bubble's whole course as pure functions of pointer samples and time. While the
 * pointer is held, `addBubbleWindSample` returns a new steering with a smoothed wind, and
 * `bubbleSteeringVisual` shows it. On release `planBubbleDrift` fixes the way and the timing, and
 * `bubbleDriftPlaybackVisual` can then be asked for a moment in any order, since nothing is kept
 * between calls. Places are stage pixels in steering and plan, but fractions of the stage in the
 * visuals.
 */
import { clamp, clampShare, easeInOutCubic, easeOutCubic, lerp } from '../../../../../shared/curves.ts';
import type { PetStage } from '../../../../../shared/petWindow.ts';
import { requireFinite } from '../finite.ts';
import { stepAt, totalOf } from '../playSteps.ts';
import { asFractions, between, boundsOf, clampInto, homePointOf, type Point, requireStage } from '../stage.ts';

/** The pet in a soap bubble: the pointer fans a breeze, the bubble drifts on it, bursts, and the pet swoops home. */

export const bubbleDriftTuning = {
  windWindowMs: 320,
  maximumSampleStepMs: 80,
  windSmoothing: 0.42,
  maximumWindXPxPerSecond: 920,
  maximumWindYPxPerSecond: 620,
  minimumActiveWindPxPerSecond: 95,
  horizontalInsetPx: 112,
  verticalInsetPx: 104,
  maximumHorizontalTravelPx: 560,
  maximumUpwardTravelPx: 260,
  maximumDownwardTravelPx: 72,
  bounceDamping: 0.42,
  sealMs: 220,
  defaultDriftMs: 1500,
  minimumDriftMs: 1800,
  maximumDriftMs: 3200,
  dissolveMs: 360,
  returnMs: 1020,
  settleMs: 240,
  reducedSealMs: 100,
  reducedDriftMs: 260,
  reducedDissolveMs: 140,
  reducedReturnMs: 260,
  reducedSettleMs: 100,
} as const;

const tuning = bubbleDriftTuning;

interface WindSample extends Point {
  atMs: number;
}

/**
 * Never changed in place: each sample gives a new object that shares the same stage.
 */
export interface BubbleSteering {
  stage: PetStage;
  /** The pointer's last places, in stage pixels. */
  samples: readonly WindSample[];
  /** Pixels a second. */
  wind: Point;
  /**
   * The time of the newest sample. It never goes back.
   */
  sampledAtMs: number;
}

/**
 * A NaN has to be stopped here, because blending would carry it from one wind into all later ones.
 */
const requirePointer = ({ x, y }: Point) => requireFinite('bubble pointer must be finite', x, y);

export function startBubbleSteering(
  stage: PetStage,
  atMs: number,
  pointer: Point = homePointOf(stage),
): BubbleSteering {
  requireStage(stage, 'bubble drift stage must be finite and positive');
  requirePointer(pointer);
  requireFinite('bubble start time must be finite', atMs);
  const samples = [{ x: pointer.x, y: pointer.y, atMs }];
  // The clone keeps later changes to the caller's stage out of the steering and of the plan made
  // from it.
  return { stage: structuredClone(stage), samples, wind: { x: 0, y: 0 }, sampledAtMs: atMs };
}

/**
 * The wind changes here and nowhere else, so it stays when the pointer rests without events. A
 * late event after a long rest finds no older sample in the window, so its gust is zero and the
 * wind weakens.
 */
export function addBubbleWindSample(steering: BubbleSteering, pointer: Point, atMs: number): BubbleSteering {
  requirePointer(pointer);
  requireFinite('bubble sample time must be finite', atMs);
  const { stage, wind, sampledAtMs } = steering;
  // An event with an older time counts as now, which keeps the samples in order of time.
  const now = Math.max(sampledAtMs, atMs);
  const samples = [...steering.samples, { x: pointer.x, y: pointer.y, atMs: now }].filter(
    (sample) => sample.atMs >= now - tuning.windWindowMs,
  );
  // The new sample always passes the filter, so there is a first one.
  const first = samples[0]!;
  // At least 1 ms, so that samples of the same moment don't divide by zero.
  const span = clamp(now - first.atMs, 1, tuning.windWindowMs);
  const speed = (from: number, to: number, most: number) => clamp(((to - from) / span) * 1000, -most, most);
  const gust = {
    x: speed(first.x, pointer.x, tuning.maximumWindXPxPerSecond),
    y: speed(first.y, pointer.y, tuning.maximumWindYPxPerSecond),
  };
  // Longer gaps between events count for more, so the wind depends less on how often events come.
  // 16 ms gives the least share, 0.42 * 0.25 = 0.105, 40 ms gives 0.21, and 80 ms or more give
  // 0.42.
  const share = tuning.windSmoothing * clamp((now - sampledAtMs) / tuning.maximumSampleStepMs, 0.25, 1);
  return { stage, samples, wind: between(wind, gust, Math.min(1, share)), sampledAtMs: now };
}

/**
 * `soft-bounce` has no time of its own in the plan. It is the part of drifting close to the
 * bounce.
 */
export type BubbleDriftPhase =
  'idle' | 'steering' | 'sealing' | 'drifting' | 'soft-bounce' | 'dissolving' | 'returning' | 'settling';

export interface BubbleDriftVisual {
  phase: BubbleDriftPhase;
  /** Anchors are fractions of the stage. */
  homeAnchor: Point;
  characterAnchor: Point;
  characterRotationDeg: number;
  characterOpacity: number;
  bubbleOpacity: number;
  bubbleScaleX: number;
  bubbleScaleY: number;
  bubbleRotationDeg: number;
  /** Where the wind comes from, -1 to 1 each way. */
  airflow: Point & { opacity: number };
  lightPointsOpacity: number;
  windEnergy: number;
  bounced: boolean;
  reducedMotion: boolean;
}

/**
 * Also the base of all other visuals: a field that a phase leaves out falls back to this, such as
 * a hidden bubble while returning.
 */
export const idleBubbleDriftVisual: Readonly<BubbleDriftVisual> = {
  phase: 'idle',
  homeAnchor: { x: 0.5, y: 0.5 },
  characterAnchor: { x: 0.5, y: 0.5 },
  characterRotationDeg: 0,
  characterOpacity: 1,
  bubbleOpacity: 0,
  bubbleScaleX: 1,
  bubbleScaleY: 1,
  bubbleRotationDeg: 0,
  airflow: { x: 0, y: 0, opacity: 0 },
  lightPointsOpacity: 0,
  windEnergy: 0,
  bounced: false,
  reducedMotion: false,
};

/**
 * Each direction is measured against its own maximum, so a full wind along one axis is already 1.
 * Half of both, 460 and 310, gives about 0.71.
 */
const energyOf = (wind: Point) =>
  clampShare(Math.hypot(wind.x / tuning.maximumWindXPxPerSecond, wind.y / tuning.maximumWindYPxPerSecond));

/** The wind as a share of the strongest, -1 to 1 each way. */
const strengthOf = (wind: Point): Point => ({
  x: clamp(wind.x / tuning.maximumWindXPxPerSecond, -1, 1),
  y: clamp(wind.y / tuning.maximumWindYPxPerSecond, -1, 1),
});

/**
 * The signs turn, since the wind's vector says where it blows to.
 */
function airflowOf(wind: Point, opacity: number) {
  const { x, y } = strengthOf(wind);
  return { x: -x, y: -y, opacity };
}

/**
 * The pet stays at home while steering, and just the tilt, the shape and the streaks answer the
 * wind. The stretch and the flattening both reach their limits at 480 pixels a second sideways.
 */
export function bubbleSteeringVisual({ stage, wind }: BubbleSteering, reducedMotion: boolean): BubbleDriftVisual {
  const energy = energyOf(wind);
  return {
    ...idleBubbleDriftVisual,
    phase: 'steering',
    homeAnchor: stage.homeAnchor,
    characterAnchor: stage.homeAnchor,
    characterRotationDeg: reducedMotion ? 0 : clamp(wind.x / 180, -4, 4),
    bubbleOpacity: 0.78,
    bubbleScaleX: 1 + clamp(Math.abs(wind.x) / 12000, 0, 0.04),
    bubbleScaleY: 1 - clamp(Math.abs(wind.x) / 16000, 0, 0.03),
    bubbleRotationDeg: clamp(wind.y / 150, -3, 3),
    airflow: airflowOf(wind, 0.18 + 0.62 * energy),
    windEnergy: energy,
    reducedMotion,
  };
}

/**
 * All that playback needs, fixed at release. `impact` and `bounceAt` are set together or not at
 * all, and `bounceAt` lies strictly between 0 and 1.
 */
export interface BubbleDriftPlan {
  stage: PetStage;
  wind: Point;
  windEnergy: number;
  /** Points are in stage pixels. `impact` is where the bubble meets an edge, after the share `bounceAt` of its way. */
  start: Point;
  end: Point;
  impact?: Point;
  bounceAt?: number;
  reducedMotion: boolean;
  timing: Record<'sealMs' | 'driftMs' | 'dissolveMs' | 'returnMs' | 'settleMs', number>;
}

/**
 * Reduced motion shortens the steps but leaves the way unchanged. A wind below 95 pixels a second
 * counts as calm and gets the fixed 1500 ms. Otherwise the drift takes 1800 to 3200 ms, so 2500 at
 * half energy.
 */
export function planBubbleDrift({ stage, wind }: BubbleSteering, reducedMotion: boolean): BubbleDriftPlan {
  const start = homePointOf(stage);
  const windEnergy = energyOf(wind);
  const isCalm = Math.hypot(wind.x, wind.y) < tuning.minimumActiveWindPxPerSecond;
  const travel = isCalm ? calmTravel(stage, start) : windTravel(stage, wind, windEnergy);
  const driftMs = isCalm
    ? tuning.defaultDriftMs
    : Math.round(lerp(tuning.minimumDriftMs, tuning.maximumDriftMs, windEnergy));
  return {
    stage,
    wind,
    windEnergy,
    start,
    ...wayAlong(stage, start, travel),
    reducedMotion,
    timing: {
      sealMs: reducedMotion ? tuning.reducedSealMs : tuning.sealMs,
      driftMs: reducedMotion ? tuning.reducedDriftMs : driftMs,
      dissolveMs: reducedMotion ? tuning.reducedDissolveMs : tuning.dissolveMs,
      returnMs: reducedMotion ? tuning.reducedReturnMs : tuning.returnMs,
      settleMs: reducedMotion ? tuning.reducedSettleMs : tuning.settleMs,
    },
  };
}

/**
 * Drifts to the side with more room, and to the right from the exact middle.
 */
const calmTravel = ({ width }: PetStage, start: Point): Point => ({
  x: Math.min(176, width * 0.18) * (start.x <= width / 2 ? 1 : -1),
  y: -96,
});

/**
 * Sideways, a wind under 6 percent of the strongest is ignored, and any other gets a base of 18
 * percent: half strength gives 560 * 0.59 = 330 pixels. The energy adds lift, so a slightly
 * falling wind can still raise the bubble, while full strength straight down gives 72 - 42 = 30
 * pixels of sinking.
 */
function windTravel({ width }: PetStage, wind: Point, energy: number): Point {
  const { x, y } = strengthOf(wind);
  const sideways = Math.min(width * 0.42, tuning.maximumHorizontalTravelPx * (0.18 + 0.82 * Math.abs(x)));
  return {
    x: Math.abs(x) < 0.06 ? 0 : Math.sign(x) * sideways,
    y: y <= 0 ? y * tuning.maximumUpwardTravelPx - 54 * energy : y * tuning.maximumDownwardTravelPx - 42 * energy,
  };
}

/** The way to the end of the travel, or to the first edge and softly back from it. */
function wayAlong(stage: PetStage, start: Point, travel: Point): Pick<BubbleDriftPlan, 'end' | 'impact' | 'bounceAt'> {
  const bounds = boundsOf(stage, tuning.horizontalInsetPx, tuning.verticalInsetPx);
  const straight = { x: start.x + travel.x, y: start.y + travel.y };
  // The share of the way at which the edge ahead is reached on each axis. No travel on an axis
  // gives an infinite number or NaN, and a start beyond the edge a negative one. The filter below
  // drops them all.
  const edges = [
    { axis: 'x', at: ((travel.x > 0 ? bounds.right : bounds.left) - start.x) / travel.x },
    { axis: 'y', at: ((travel.y > 0 ? bounds.bottom : bounds.top) - start.y) / travel.y },
  ];
  // The edge met first wins, and a second one is not bounced off.
  const [hit] = edges.filter(({ at }) => at > 0 && at < 1).sort((one, other) => one.at - other.at);
  if (!hit) return { end: clampInto(bounds, straight) };
  const impact = between(start, straight, hit.at);
  // The rest of the way, damped. With a hit at 0.536 of 560 pixels, 0.464 * 0.42 = 0.195 is left,
  // so the bubble comes back 109 pixels. The other axis keeps its direction, damped alike.
  const left = (1 - hit.at) * tuning.bounceDamping;
  const end = {
    x: impact.x + travel.x * left * (hit.axis === 'x' ? -1 : 1),
    y: impact.y + travel.y * left * (hit.axis === 'y' ? -1 : 1),
  };
  // The damped rest may still cross the other edge, so the end is clamped too.
  return { end: clampInto(bounds, end), impact, bounceAt: hit.at };
}

type Step = Exclude<BubbleDriftPhase, 'idle' | 'steering' | 'soft-bounce'>;

/**
 * The order here is the order of play. The duration and the visuals both read this list, so they
 * can't disagree.
 */
const stepsOf = ({ timing }: BubbleDriftPlan): [Step, number][] => [
  ['sealing', timing.sealMs],
  ['drifting', timing.driftMs],
  ['dissolving', timing.dissolveMs],
  ['returning', timing.returnMs],
  ['settling', timing.settleMs],
];

export const bubbleDriftPlaybackDurationMs = (plan: BubbleDriftPlan): number => totalOf(stepsOf(plan));

export function bubbleDriftPlaybackVisual(plan: BubbleDriftPlan, elapsedMs: number): BubbleDriftVisual {
  requireFinite('bubble playback time must be finite', elapsedMs);
  const { step, share } = stepAt(stepsOf(plan), elapsedMs);
  // Later entries win: idle values, then the plan's, then those of the step. So `bounced` from the
  // plan holds after the drift, while sealing and drifting set their own.
  return {
    ...idleBubbleDriftVisual,
    phase: step,
    homeAnchor: plan.stage.homeAnchor,
    characterAnchor: plan.stage.homeAnchor,
    windEnergy: plan.windEnergy,
    bounced: plan.bounceAt !== undefined,
    reducedMotion: plan.reducedMotion,
    ...play[step](share, plan),
  };
}

const lifted = ({ x, y }: Point, height: number): Point => ({ x, y: y - height });
/**
 * Zero at both ends and 1 in the middle, so an added curve leaves the ends of a way in place.
 */
const arch = (share: number) => Math.sin(Math.PI * share);
/**
 * Zero at the ends and in the middle, with one swing to each side.
 */
const wave = (share: number) => Math.sin(2 * Math.PI * share);

/**
 * With a bounce the way has two legs, each slowing towards its end. Both have no lift at the
 * impact, so they join there without a jump.
 */
function pathPoint({ start, end, impact, bounceAt, windEnergy }: BubbleDriftPlan, share: number): Point {
  if (!impact || bounceAt === undefined) {
    return lifted(between(start, end, easeInOutCubic(share)), arch(share) * (24 + 38 * windEnergy));
  }
  if (share <= bounceAt) {
    const way = easeOutCubic(share / bounceAt);
    return lifted(between(start, impact, way), arch(way) * 28);
  }
  const way = easeOutCubic((share - bounceAt) / (1 - bounceAt));
  return lifted(between(impact, end, way), arch(way) * 18);
}

const play: Record<Step, (share: number, plan: BubbleDriftPlan) => Partial<BubbleDriftVisual>> = {
  sealing: (share, { wind, windEnergy }) => {
    const closed = easeOutCubic(share);
    return {
      bubbleOpacity: 0.84 * closed,
      bubbleScaleX: 0.72 + 0.28 * closed,
      bubbleScaleY: 0.42 + 0.58 * closed,
      airflow: airflowOf(wind, (0.25 + 0.55 * windEnergy) * (1 - 0.35 * closed)),
      bounced: false,
    };
  },
  drifting: (share, plan) => {
    const { stage, wind, windEnergy, bounceAt, reducedMotion } = plan;
    // 1 at the bounce, falling to 0 at 6 percent of the drift before and after it.
    const nearness = bounceAt === undefined ? 0 : clampShare(1 - Math.abs(share - bounceAt) / 0.06);
    const squash = nearness * (reducedMotion ? 0.02 : 0.06);
    return {
      phase: nearness > 0.45 ? 'soft-bounce' : 'drifting',
      characterAnchor: asFractions(stage, pathPoint(plan, share)),
      characterRotationDeg: reducedMotion ? 3 * wave(share) : clamp(5 * wave(share) + wind.x / 360, -7, 7),
      bubbleOpacity: 0.84,
      bubbleScaleX: 1 + squash,
      bubbleScaleY: 1 - 0.82 * squash,
      bubbleRotationDeg: clamp(wind.y / 180, -3.5, 3.5),
      airflow: airflowOf(wind, (0.28 + 0.42 * windEnergy) * (1 - 0.55 * share)),
      bounced: bounceAt !== undefined && share > bounceAt,
    };
  },
  // Starts from the tilt that drifting ends with, as its wave is zero by then.
  dissolving: (share, { stage, end, wind, reducedMotion }) => {
    const gone = easeOutCubic(share);
    return {
      characterAnchor: asFractions(stage, end),
      characterRotationDeg: reducedMotion ? 0 : clamp(wind.x / 360, -4, 4),
      bubbleOpacity: 0.84 * (1 - gone),
      bubbleScaleX: 1 - 0.44 * gone,
      bubbleScaleY: 1 - 0.44 * gone,
      lightPointsOpacity: arch(share),
    };
  },
  returning: (share, { stage, start, end, windEnergy, reducedMotion }) => {
    const way = easeInOutCubic(share);
    const side = end.x >= start.x ? 1 : -1;
    // 22 percent of the sideways distance, within 34 and 92 pixels: the calm 176 give about 39.
    const sway = clamp(0.22 * Math.abs(end.x - start.x), 34, 92);
    const straight = between(end, start, way);
    // Both curves vanish at the ends, so the pet leaves from the drift's end and lands exactly at
    // home. Coming from the right it dips below the straight line, from the left it rises above
    // it.
    const point = {
      x: straight.x + wave(way) * sway,
      y: straight.y + arch(way) * (44 + 22 * windEnergy) * side,
    };
    return {
      characterAnchor: asFractions(stage, point),
      characterRotationDeg: reducedMotion ? 0 : 5 * side * wave(way),
      characterOpacity: 0.92 + 0.08 * way,
      lightPointsOpacity: clampShare(1 - 1.8 * way),
    };
  },
  // One small rock that fades out and ends upright.
  settling: (share, { reducedMotion }) => ({
    characterRotationDeg: reducedMotion ? 0 : 1.6 * wave(share) * (1 - share),
  }),
};
