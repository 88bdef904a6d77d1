/*
 * Turns the line that the pointer draws into a timed flight, and that flight into one visual for a
 * given moment. The routing state grows with each pointer sample, a plan is then worked out from
 * it, and playback reads only that plan and the elapsed time. Nothing is changed in place: adding
 * a sample returns a new routing, so the caller has to keep the latest one. Geometry stays in
 * stage pixels inside the flight bounds, and becomes fractions of the stage only in the visuals.
 */
import { clamp, easeInOutCubic, easeOutCubic } from '../../../../../shared/curves.ts';
import type { PetStage } from '../../../../../shared/petWindow.ts';
import { requireFinite } from '../finite.ts';
import { stepAt, totalOf } from '../playSteps.ts';
import {
  asFractions,
  between,
  boundsOf,
  clampInto,
  distanceBetween,
  homePointOf,
  type Point,
  requireStage,
} from '../stage.ts';
import {
  type Bezier,
  bezierPoint,
  crossesItself,
  headingDeg,
  lengthOf,
  pointAlong,
  resample,
  simplifyLine,
  withoutSharpTurns,
} from './paperPlaneRoute.ts';

/** The pet on a paper plane: the pointer draws the route, the plane flies it and comes home on a curve. */

export const paperPlaneTuning = {
  routeWindowMs: 2400,
  effectiveStartDistancePx: 22,
  minimumEffectiveRouteLengthPx: 72,
  sampleSpacingPx: 18,
  duplicateEventWindowMs: 8,
  horizontalInsetPx: 120,
  verticalInsetPx: 104,
  previewMaximumOffsetPx: 28,
  previewSpring: 96,
  previewDamping: 18,
  maximumPreviewStepMs: 50,
  minimumControlPoints: 4,
  maximumControlPoints: 6,
  boardMs: 180,
  minimumCruiseMs: 1650,
  maximumCruiseMs: 3000,
  returnMs: 1050,
  settleMs: 220,
  reducedBoardMs: 100,
  reducedCruiseMs: 320,
  reducedReturnMs: 260,
  reducedSettleMs: 100,
} as const;

const tuning = paperPlaneTuning;

interface RouteSample extends Point {
  atMs: number;
}

export interface PaperPlaneRouting {
  stage: PetStage;
  /** In stage pixels; the first is home. */
  samples: readonly RouteSample[];
  /** When the pointer first left home. */
  routeStartedAtMs?: number;
  /** Where the plane waits: near home, pulled towards the pointer by a spring. */
  preview: Point;
  /**
   * In pixels per second. It also leans the waiting plane and its rider.
   */
  previewVelocity: Point;
  /**
   * Heading from home to the first sample that counted, in degrees. It is 0 until then; as y grows
   * downwards, 90 points down.
   */
  firstDirectionDeg: number;
  /**
   * Time of the latest call, whether or not its point counted. It never runs backwards.
   */
  sampledAtMs: number;
}

const flightBounds = (stage: PetStage) => boundsOf(stage, tuning.horizontalInsetPx, tuning.verticalInsetPx);
/**
 * Home is pulled inside the flight bounds, so for a pet close to the edge it can differ from the
 * stage's own home anchor.
 */
const homeOf = (stage: PetStage) => clampInto(flightBounds(stage), homePointOf(stage));

export function startPaperPlaneRoute(stage: PetStage, atMs: number): PaperPlaneRouting {
  requireStage(stage, 'paper plane stage must be finite and positive');
  requireFinite('paper plane start time must be finite', atMs);
  const home = homeOf(stage);
  return {
    stage: structuredClone(stage),
    samples: [{ ...home, atMs }],
    preview: home,
    previewVelocity: { x: 0, y: 0 },
    firstDirectionDeg: 0,
    sampledAtMs: atMs,
  };
}

/**
 * The preview sways on each call, but a point joins the route only if it is in time, far enough
 * from home and far enough from the last sample. Otherwise the old samples array is kept as it is.
 */
export function addPaperPlaneSample(routing: PaperPlaneRouting, pointer: Point, atMs: number): PaperPlaneRouting {
  requireFinite('paper plane pointer must be finite', pointer.x, pointer.y);
  requireFinite('paper plane sample time must be finite', atMs);
  // A time earlier than the last one counts as the last one. The spring then gets a step of 0
  // seconds and the plane stays put.
  const now = Math.max(atMs, routing.sampledAtMs);
  const home = homeOf(routing.stage);
  const point = clampInto(flightBounds(routing.stage), pointer);
  // Asked of each sample, not just the first: a point less than 22 px from home is left out even
  // in the middle of a route.
  const isAway = distanceBetween(home, point) >= tuning.effectiveStartDistancePx;
  // Set once and then kept, so coming back home does not restart the window. With a start at 1000
  // ms, a point at 3400 ms still counts and one at 3401 ms does not.
  const routeStartedAtMs = routing.routeStartedAtMs ?? (isAway ? now : undefined);
  const isDrawing = routeStartedAtMs !== undefined && now - routeStartedAtMs <= tuning.routeWindowMs;
  const isApart = distanceBetween(routing.samples.at(-1) ?? home, point) >= tuning.sampleSpacingPx;
  const counts = isDrawing && isAway && isApart;
  return {
    ...routing,
    ...swayPreview(routing, home, point, now),
    ...(counts && { samples: withSample(routing.samples, { ...point, atMs: now }) }),
    ...(counts && routing.samples.length === 1 && { firstDirectionDeg: headingDeg(home, point) }),
    ...(routeStartedAtMs !== undefined && { routeStartedAtMs }),
    sampledAtMs: now,
  };
}

/** Two events in quick succession leave one point. */
function withSample(samples: readonly RouteSample[], sample: RouteSample): RouteSample[] {
  // The length check protects home, which must stay the first sample. After a sample at 100 ms,
  // one at 106 ms replaces it, while one at 109 ms is added.
  const isRepeated = samples.length > 1 && sample.atMs - samples.at(-1)!.atMs <= tuning.duplicateEventWindowMs;
  return [...(isRepeated ? samples.slice(0, -1) : samples), sample];
}

/**
 * Moves the waiting plane by one step of a damped spring.
 */
function swayPreview(
  { stage, preview, previewVelocity, sampledAtMs }: PaperPlaneRouting,
  home: Point,
  point: Point,
  now: number,
) {
  const away = distanceBetween(home, point);
  // The plane leans out by 8% of the pointer's distance: 8 px at 100 px, and the full 28 px from
  // 350 px on.
  const offset = Math.min(tuning.previewMaximumOffsetPx, 0.08 * away);
  // With the pointer exactly on home there is no direction, and the division would be by zero.
  const target = away === 0 ? home : between(home, point, offset / away);
  // Long gaps between events are cut to 50 ms. In a single step of 200 ms the damping alone would
  // turn a speed v into -2.6 v, and the plane would be flung about.
  const seconds = clamp(now - sampledAtMs, 0, tuning.maximumPreviewStepMs) / 1000;
  // The new speed is worked out first and then moves the plane. From rest, 8 px off its target, a
  // step of 16 ms gives 8 * 96 * 0.016 = 12.3 px/s and a move of about 0.2 px.
  const pulled = (from: number, to: number, speed: number) =>
    speed + ((to - from) * tuning.previewSpring - speed * tuning.previewDamping) * seconds;
  const x = pulled(preview.x, target.x, previewVelocity.x);
  const y = pulled(preview.y, target.y, previewVelocity.y);
  return {
    preview: clampInto(flightBounds(stage), { x: preview.x + x * seconds, y: preview.y + y * seconds }),
    previewVelocity: { x, y },
  };
}

export type PaperPlanePhase = 'idle' | 'routing' | 'boarding' | 'cruising' | 'homecoming' | 'settling';

/** Anchors and route points are fractions of the stage. */
export interface PaperPlaneVisual {
  phase: PaperPlanePhase;
  homeAnchor: Point;
  planeAnchor: Point;
  characterAnchor: Point;
  planeRotationDeg: number;
  planeTiltDeg: number;
  characterRotationDeg: number;
  planeOpacity: number;
  characterOpacity: number;
  routePoints: readonly Point[];
  routeOpacity: number;
  /** Whether the built-in loop is flown. */
  defaultRoute: boolean;
  reducedMotion: boolean;
}

/**
 * Both visual functions spread this first, so a field that a phase leaves out falls back to the
 * value here. Homecoming, for example, gives no route opacity, which hides the line.
 */
export const idlePaperPlaneVisual: Readonly<PaperPlaneVisual> = {
  phase: 'idle',
  homeAnchor: { x: 0.5, y: 0.5 },
  planeAnchor: { x: 0.5, y: 0.5 },
  characterAnchor: { x: 0.5, y: 0.5 },
  planeRotationDeg: 0,
  planeTiltDeg: 0,
  characterRotationDeg: 0,
  planeOpacity: 0,
  characterOpacity: 1,
  routePoints: [],
  routeOpacity: 0,
  defaultRoute: false,
  reducedMotion: false,
};

/** The rider sits where the plane is. */
function actorAt(stage: PetStage, point: Point) {
  const anchor = asFractions(stage, point);
  return { planeAnchor: anchor, characterAnchor: anchor };
}

export function paperPlaneRoutingVisual(routing: PaperPlaneRouting, reducedMotion: boolean): PaperPlaneVisual {
  const { stage, samples, preview, previewVelocity, firstDirectionDeg } = routing;
  // Thins the line to every third sample but keeps the newest, so that it reaches the pointer's
  // last counted point: of 8 samples, 0, 3, 6 and 7 are shown.
  const shown = samples.filter((_, index) => index % 3 === 0 || index === samples.length - 1);
  return {
    ...idlePaperPlaneVisual,
    phase: 'routing',
    homeAnchor: stage.homeAnchor,
    ...actorAt(stage, preview),
    planeRotationDeg: firstDirectionDeg,
    planeTiltDeg: reducedMotion ? 0 : clamp(previewVelocity.x / 28, -8, 8),
    characterRotationDeg: reducedMotion ? 0 : clamp(previewVelocity.x / 90, -3, 3),
    planeOpacity: 0.92,
    routePoints: shown.map((sample) => asFractions(stage, sample)),
    routeOpacity: shown.length > 1 ? 0.46 : 0,
    reducedMotion,
  };
}

/** The pointer's line as a few points that a plane can fly, or the built-in loop when the line is no use. */
export function buildPaperPlaneRoute({ stage, samples }: PaperPlaneRouting): { route: Point[]; isDefault: boolean } {
  const bounds = flightBounds(stage);
  const isTooShort = (line: readonly Point[]) =>
    line.length < 2 || lengthOf(line) < tuning.minimumEffectiveRouteLengthPx;
  const drawn = samples.map((sample) => clampInto(bounds, sample));
  // Points up to 26 px off the line are dropped first, so that the shake of a hand is not taken
  // for sharp turns. Leaving out points can shorten the line, which is why its length is checked
  // again.
  const line = isTooShort(drawn) ? [] : withoutSharpTurns(simplifyLine(drawn, 26));
  if (isTooShort(line)) return { route: defaultRoute(stage), isDefault: true };
  // One more point for about every 190 px: 380 px gives 5, while 72 px gives 3 and is raised to 4.
  // From 4 points up, the flight can rely on a first and a second one.
  const count = clamp(Math.round(lengthOf(line) / 190) + 3, tuning.minimumControlPoints, tuning.maximumControlPoints);
  const route = resample(line, count).map((point) => clampInto(bounds, point));
  // Even spacing cuts corners, so the new points can cross where the cleaned line did not.
  return crossesItself(route) ? { route: defaultRoute(stage), isDefault: true } : { route, isDefault: false };
}

function defaultRoute(stage: PetStage): Point[] {
  const home = homeOf(stage);
  const bounds = flightBounds(stage);
  // Flies towards the half of the stage in which home does not lie; from the exact middle it goes
  // right.
  const side = home.x <= stage.width / 2 ? 1 : -1;
  const room = side > 0 ? bounds.right - home.x : home.x - bounds.left;
  // The sign carries the direction. With 300 px of room to the left, the loop reaches -174 px.
  const reach = clamp(0.58 * room, 110, 240) * side;
  const height = clamp(0.36 * Math.min(home.y - bounds.top, bounds.bottom - home.y), 54, 96);
  const at = (across: number, down: number) =>
    clampInto(bounds, { x: home.x + across * reach, y: home.y + down * height });
  // Negative shares of the height lie above home. The loop ends at home, so the return curve after
  // it shrinks to that one point.
  return [home, at(0.5, -1), at(1, -0.2), at(0.78, 1), at(0.18, 0.48), home];
}

/** A curve home that bends to the side with more room. */
function returnCurve(stage: PetStage, from: Point): Bezier {
  const home = homeOf(stage);
  const bounds = flightBounds(stage);
  const way = { x: home.x - from.x, y: home.y - from.y };
  // At least 1, so that a route ending at home does not divide by zero.
  const length = Math.max(1, distanceBetween(from, home));
  // Unit vector at right angles to the way home.
  const side = { x: -way.y / length, y: way.x / length };
  const middle = between(from, home, 0.5);
  const room = Math.min(
    side.x >= 0 ? bounds.right - middle.x : middle.x - bounds.left,
    side.y >= 0 ? bounds.bottom - middle.y : middle.y - bounds.top,
  );
  // The bend changes sides when the nearer of the two edges that `side` points to is less than 80
  // px from the middle. A way of 400 px bends by 104 px, one of 100 px by the minimum of 34.
  const bend = clamp(0.26 * length, 34, 132) * (room < 80 ? -1 : 1);
  // The two controls lie on opposite sides of the straight way. From (600, 300) to a home at (200,
  // 300) with a bend of 104, `leave` is (472, 196) and `arrive` is (280, 343.68).
  const leave = { x: from.x + 0.32 * way.x + bend * side.x, y: from.y + 0.32 * way.y + bend * side.y };
  const arrive = { x: home.x - 0.2 * way.x - 0.42 * bend * side.x, y: home.y - 0.2 * way.y - 0.42 * bend * side.y };
  return [from, clampInto(bounds, leave), clampInto(bounds, arrive), home];
}

export interface PaperPlanePlan {
  stage: PetStage;
  /** In stage pixels. */
  route: readonly Point[];
  returnControls: Bezier;
  /**
   * Where the plane waited on release. Boarding starts here, so the plane does not jump.
   */
  previewStart: Point;
  defaultRoute: boolean;
  reducedMotion: boolean;
  timing: Record<'boardMs' | 'cruiseMs' | 'returnMs' | 'settleMs', number>;
}

export function planPaperPlaneFlight(routing: PaperPlaneRouting, reducedMotion: boolean): PaperPlanePlan {
  const { stage, preview } = routing;
  const { route, isDefault } = buildPaperPlaneRoute(routing);
  // 3.8 ms for each pixel: 500 px takes 1900 ms. Routes under about 434 px get the minimum and
  // those over about 789 px the maximum. Reduced motion ignores the length.
  const cruiseMs = Math.round(clamp(lengthOf(route) * 3.8, tuning.minimumCruiseMs, tuning.maximumCruiseMs));
  return {
    stage,
    route,
    returnControls: returnCurve(stage, route.at(-1)!),
    previewStart: preview,
    defaultRoute: isDefault,
    reducedMotion,
    timing: {
      boardMs: reducedMotion ? tuning.reducedBoardMs : tuning.boardMs,
      cruiseMs: reducedMotion ? tuning.reducedCruiseMs : cruiseMs,
      returnMs: reducedMotion ? tuning.reducedReturnMs : tuning.returnMs,
      settleMs: reducedMotion ? tuning.reducedSettleMs : tuning.settleMs,
    },
  };
}

type Step = Exclude<PaperPlanePhase, 'idle' | 'routing'>;

/**
 * The order here is the order of play. The total duration is summed from the same list, so the two
 * cannot drift apart: with a cruise of 1900 ms it is 3350 ms.
 */
const stepsOf = ({ timing }: PaperPlanePlan): [Step, number][] => [
  ['boarding', timing.boardMs],
  ['cruising', timing.cruiseMs],
  ['homecoming', timing.returnMs],
  ['settling', timing.settleMs],
];

export const paperPlanePlaybackDurationMs = (plan: PaperPlanePlan): number => totalOf(stepsOf(plan));

/**
 * A step ends just before its full duration: with 180 ms of boarding, 180 ms is already cruising
 * at share 0. Past the end it stays on settling at share 1, with the plane faded out, and never
 * reports idle.
 */
export function paperPlanePlaybackVisual(plan: PaperPlanePlan, elapsedMs: number): PaperPlaneVisual {
  requireFinite('paper plane playback time must be finite', elapsedMs);
  const { step, share } = stepAt(stepsOf(plan), elapsedMs);
  return {
    ...idlePaperPlaneVisual,
    phase: step,
    homeAnchor: plan.stage.homeAnchor,
    routePoints: plan.route.map((point) => asFractions(plan.stage, point)),
    defaultRoute: plan.defaultRoute,
    reducedMotion: plan.reducedMotion,
    ...play[step](share, plan),
  };
}

const play: Record<Step, (share: number, plan: PaperPlanePlan) => Partial<PaperPlaneVisual>> = {
  boarding: (share, { stage, route, previewStart, reducedMotion }) => {
    // As this goes from 0 to 1, the plane levels out from -6 degrees, turns solid, and the drawn
    // line fades from 0.4 to 0.26.
    const seated = easeOutCubic(share);
    return {
      ...actorAt(stage, between(previewStart, route[0]!, seated)),
      planeRotationDeg: headingDeg(route[0]!, route[1]!),
      planeTiltDeg: reducedMotion ? 0 : -6 * (1 - seated),
      planeOpacity: 0.72 + 0.28 * seated,
      routeOpacity: 0.4 * (1 - 0.35 * seated),
    };
  },
  cruising: (share, { stage, route, reducedMotion }) => {
    const way = easeInOutCubic(share);
    // The turn belongs to the whole stretch, so the tilt changes where a new stretch begins. A
    // turn of 50 degrees tilts the plane by 12 and the rider by 3.5, or the plane by 3 and the
    // rider not at all with reduced motion.
    const point = pointAlong(route, way);
    return {
      ...actorAt(stage, clampInto(flightBounds(stage), point)),
      planeRotationDeg: point.headingDeg,
      planeTiltDeg: reducedMotion ? clamp(0.08 * point.turnDeg, -3, 3) : clamp(0.24 * point.turnDeg, -16, 16),
      characterRotationDeg: reducedMotion ? 0 : clamp(0.07 * point.turnDeg, -5, 5),
      planeOpacity: 1,
      routeOpacity: 0.32 * (1 - way),
    };
  },
  homecoming: (share, { stage, returnControls, reducedMotion }) => {
    const way = easeInOutCubic(share);
    // The heading comes from a second point slightly further along the curve, held at the curve's
    // end. The tilt peaks half way, while the rider rocks one way and then the other.
    const point = bezierPoint(returnControls, way);
    return {
      ...actorAt(stage, clampInto(flightBounds(stage), point)),
      planeRotationDeg: headingDeg(point, bezierPoint(returnControls, Math.min(1, way + 0.015))),
      planeTiltDeg: reducedMotion ? 0 : -8 * Math.sin(Math.PI * way),
      characterRotationDeg: reducedMotion ? 0 : 3 * Math.sin(2 * Math.PI * way),
      planeOpacity: 1,
    };
  },
  // Only the plane fades; the character keeps the idle opacity of 1 and is left standing at home.
  settling: (share, { stage, reducedMotion }) => ({
    ...actorAt(stage, homeOf(stage)),
    planeTiltDeg: reducedMotion ? 0 : 4 * Math.sin(Math.PI * share),
    planeOpacity: 1 - easeOutCubic(share),
  }),
};
