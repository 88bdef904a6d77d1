/** How a thrown pet looks and where it is at each moment of its flight. */

import { clamp, clampShare, easeInOutCubic, easeOutCubic, lerp, smoothstep } from '../../../shared/curves.ts';
import type { TossPhase } from '../../../shared/petWindow.ts';
import type { Point } from '../../../shell/desktop.ts';
import { planTossFlight, projection, type TossFlightPlan, type TossWorkArea } from './flight.ts';

/**
 * The full-motion lengths are for a flight whose outbound part comes from the flight plan;
 * flightTimeScale divides that part, so a planned 550 ms is shown over 1000 ms.
 */
export const tossTimelineTiming = {
  flightTimeScale: 0.55,
  vanishedDurationMs: 100,
  edgePeekDurationMs: 450,
  edgePeekRevealDurationMs: 160,
  returnDurationMs: 950,
  returnEmergeDurationMs: 170,
  settleDurationMs: 120,
  /** For people who want little motion the pet fades out, waits, and fades in at home. */
  reducedFadeOutMs: 160,
  reducedPauseMs: 320,
  reducedFadeInMs: 160,
} as const;

/**
 * Both the end of the outbound flight and the vanished phase use this scale, so the size does not
 * jump between them.
 */
const smallestScale = 0.18;
/**
 * The peek holds this scale and the return grows from it, so the two must stay equal.
 */
const peekScale = 0.55;

export interface TossTimeline {
  base: TossFlightPlan;
  reducedMotion: boolean;
  outboundDurationMs: number;
  vanishedDurationMs: number;
  edgePeekDurationMs: number;
  returnDurationMs: number;
  settleDurationMs: number;
  durationMs: number;
}

export type FlightPhase = Exclude<TossPhase, 'idle' | 'lifted'>;

export interface TossMoment {
  phase: FlightPhase;
  centre: Point;
  scale: number;
  opacity: number;
  rotationDeg: number;
  /**
   * Runs from 0 for hidden to 1 for whole; the peek stops at 0.5 and the return goes on from
   * there.
   */
  visibleFraction: number;
}

export interface TossTimelineRequest {
  home: Point;
  release: Point;
  pivotVelocity: Point;
  bodyAngleDeg: number;
  angularVelocityDegPerSecond: number;
  grabRadius: number;
  workAreas: readonly TossWorkArea[];
  reducedMotion: boolean;
}

export function buildTossTimeline(request: TossTimelineRequest): TossTimeline {
  const { home, release, pivotVelocity, workAreas, reducedMotion } = request;
  const base = planTossFlight({
    home,
    release,
    velocity: pivotVelocity,
    swingRelease: {
      angleDeg: request.bodyAngleDeg,
      angularVelocityDegPerSecond: request.angularVelocityDegPerSecond,
      radius: request.grabRadius,
    },
    workAreas,
  });
  const timing = tossTimelineTiming;
  // Reduced motion gives the peek and the return no time at all, so the total is 160 + 320 + 160 =
  // 640 ms however hard the throw was. A full flight planned at 550 ms takes 1000 + 100 + 450 +
  // 950 + 120 = 2620 ms.
  const phases = reducedMotion
    ? {
        outboundDurationMs: timing.reducedFadeOutMs,
        vanishedDurationMs: timing.reducedPauseMs,
        edgePeekDurationMs: 0,
        returnDurationMs: 0,
        settleDurationMs: timing.reducedFadeInMs,
      }
    : {
        outboundDurationMs: base.outboundDurationMs / timing.flightTimeScale,
        vanishedDurationMs: timing.vanishedDurationMs,
        edgePeekDurationMs: timing.edgePeekDurationMs,
        returnDurationMs: timing.returnDurationMs,
        settleDurationMs: timing.settleDurationMs,
      };
  // The sum takes in every value of phases, so only durations may be put in that object.
  const durationMs = Object.values(phases).reduce((total, duration) => total + duration, 0);
  return { base, reducedMotion, ...phases, durationMs };
}

/** The phase at a time, and how long it has been going on. */
export function tossPhaseAt(timeline: TossTimeline, elapsedMs: number): { phase: FlightPhase; phaseMs: number } {
  const phases: [FlightPhase, number][] = [
    ['outbound', timeline.outboundDurationMs],
    ['vanished', timeline.vanishedDurationMs],
    ['edge-peek', timeline.edgePeekDurationMs],
    ['returning', timeline.returnDurationMs],
  ];
  // Times before the start count as 0, and times past the end stay at the last moment of settling.
  // With reduced motion, 500 ms leaves 340 after the fade-out and 20 after the pause; the two
  // empty phases take nothing, which gives settling at 20 ms.
  let phaseMs = clamp(elapsedMs, 0, timeline.durationMs);
  for (const [phase, duration] of phases) {
    // The strict comparison skips phases of zero length and hands a boundary to the next phase. It
    // also means that an outbound result has a duration above zero, which flyOut's progress is
    // divided by.
    if (phaseMs < duration) return { phase, phaseMs };
    phaseMs -= duration;
  }
  return { phase: 'settling', phaseMs };
}

const visible = { scale: 1, opacity: 1, rotationDeg: 0, visibleFraction: 1 };

/**
 * The pet never travels here: it fades at the release point and reappears at home. The default
 * case keeps it hidden during the pause. Opacity has to follow the spread of visible, which would
 * otherwise set it back to 1.
 */
function fadeHome({ base }: TossTimeline, phase: FlightPhase, phaseMs: number): TossMoment {
  const { reducedFadeOutMs, reducedFadeInMs } = tossTimelineTiming;
  const fade = (durationMs: number) => smoothstep(clampShare(phaseMs / durationMs));
  switch (phase) {
    case 'outbound':
      return { phase, centre: base.release, ...visible, opacity: 1 - fade(reducedFadeOutMs) };
    case 'settling':
      return { phase, centre: base.home, ...visible, opacity: fade(reducedFadeInMs) };
    default:
      return { phase, centre: base.release, ...visible, opacity: 0, visibleFraction: 0 };
  }
}

function cubicBezier(points: readonly [Point, Point, Point, Point], share: number): Point {
  const rest = 1 - share;
  // The four weights add up to 1, so share 0 gives the first point and share 1 the last. Halfway
  // they are 0.125, 0.375, 0.375 and 0.125.
  const weights = [rest ** 3, 3 * rest ** 2 * share, 3 * rest * share ** 2, share ** 3] as const;
  const mix = (axis: 'x' | 'y') => weights.reduce((sum, weight, index) => sum + weight * points[index]![axis], 0);
  return { x: mix('x'), y: mix('y') };
}

function quadraticBezier(from: Point, control: Point, to: Point, share: number): Point {
  const mix = (axis: 'x' | 'y') =>
    (1 - share) ** 2 * from[axis] + 2 * (1 - share) * share * control[axis] + share ** 2 * to[axis];
  return { x: mix('x'), y: mix('y') };
}

function flyOut(base: TossFlightPlan, progress: number): TossMoment {
  const { release, direction, travelDistance, shrinkStartProgress: shrinkStart } = base;
  const centre = cubicBezier([release, base.outboundControlOne, base.outboundControlTwo, base.target], progress);
  // Shrinks slowly to 0.9, then quickly to the smallest scale; both branches meet at 0.9. A shrink
  // start of 0 skips the first division, and one of 1 never reaches the second, as progress stays
  // below 1 while outbound.
  const scale =
    progress < shrinkStart
      ? lerp(1, 0.9, progress / shrinkStart)
      : lerp(0.9, smallestScale, easeInOutCubic(clampShare((progress - shrinkStart) / (1 - shrinkStart))));

  const toEdge = projection(release, base.outerEdge, direction);
  let faded: number;
  // A flight that passes the edge fades by distance, so that it is gone before it gets there: with
  // the edge 600 away, the fade runs from 380 to 528. The end is kept at least 1 past the start,
  // so the division never meets zero.
  if (travelDistance > toEdge + 1) {
    const start = Math.max(0, toEdge - 220);
    const end = Math.max(start + 1, toEdge - 72);
    faded = (projection(release, centre, direction) - start) / (end - start);
  } else {
    // A flight that stops short of the edge fades by progress instead, over its last 24 percent;
    // 0.88 is halfway.
    faded = (progress - 0.76) / 0.24;
  }
  // The lean follows the horizontal part of the throw: at strength 0.5 and direction.x 1 it is 13
  // degrees, and for a throw straight up it is 0.
  const flyingRotation = direction.x * lerp(4, 22, base.strength);
  return {
    phase: 'outbound',
    centre,
    scale,
    opacity: 1 - smoothstep(clampShare(faded)),
    rotationDeg: lerp(base.releaseRotationDeg, flyingRotation, easeOutCubic(progress)),
    visibleFraction: 1,
  };
}

function peekIn({ peekEnd, direction }: TossFlightPlan, phaseMs: number): TossMoment {
  const { edgePeekDurationMs, edgePeekRevealDurationMs: revealMs } = tossTimelineTiming;
  // The look begins only after the reveal. At 305 ms it is (305 - 160) / (450 - 160) = 0.5, where
  // the tilt is 3 degrees off its resting angle; at both ends of the look that extra tilt is 0.
  const look = clampShare((phaseMs - revealMs) / (edgePeekDurationMs - revealMs));
  return {
    phase: 'edge-peek',
    centre: peekEnd,
    scale: peekScale,
    opacity: 1,
    rotationDeg: -direction.x * 7 + 3 * Math.sin(Math.PI * look),
    visibleFraction: 0.5 * smoothstep(clampShare(phaseMs / revealMs)),
  };
}

function comeBack({ peekEnd, returnControl, home }: TossFlightPlan, phaseMs: number): TossMoment {
  const { returnDurationMs, returnEmergeDurationMs: emergeMs } = tossTimelineTiming;
  const share = phaseMs / returnDurationMs;
  const emerged = smoothstep(clampShare(phaseMs / emergeMs));
  let way: number;
  if (phaseMs < emergeMs) {
    // Coming out covers the first 6 percent of the way in 170 ms; the walk then starts from the
    // same 0.06, so the position does not jump.
    way = 0.06 * smoothstep(emerged);
  } else {
    const walked = (phaseMs - emergeMs) / (returnDurationMs - emergeMs);
    // The sine makes the pace rise and fall three times, like steps. Mixed in at 0.28, it keeps
    // the pace between 0.72 and 1.28 of an even walk before the final easing, so the pet never
    // steps backwards.
    const wobbling = walked - Math.sin(6 * Math.PI * walked) / (6 * Math.PI);
    way = lerp(0.06, 1, smoothstep(clampShare(lerp(walked, wobbling, 0.28))));
  }
  const { x, y } = quadraticBezier(peekEnd, returnControl, home, way);
  // Sway is 0 at both ends of the return and 1 in the middle, which makes the hops and the rocking
  // grow from nothing and die away before home. At half time the pet is lifted by the full 2.6.
  const sway = Math.sin(Math.PI * share);
  return {
    phase: 'returning',
    centre: { x, y: y - 2.6 * Math.abs(Math.sin(3 * Math.PI * share)) * sway },
    scale: lerp(peekScale, 1, smoothstep(way)),
    opacity: 1,
    rotationDeg: 2.8 * Math.sin(6 * Math.PI * share) * sway,
    visibleFraction: lerp(0.5, 1, emerged),
  };
}

/**
 * The result depends on nothing but the timeline and the time, so moments may be sampled in any
 * order or skipped. Reduced motion must branch off before the switch, whose cases would move the
 * pet.
 */
export function sampleTossTimeline(timeline: TossTimeline, elapsedMs: number): TossMoment {
  const { base } = timeline;
  const { phase, phaseMs } = tossPhaseAt(timeline, elapsedMs);
  if (timeline.reducedMotion) return fadeHome(timeline, phase, phaseMs);
  switch (phase) {
    case 'outbound':
      return flyOut(base, phaseMs / timeline.outboundDurationMs);
    case 'vanished':
      return { phase, centre: base.target, scale: smallestScale, opacity: 0, rotationDeg: 0, visibleFraction: 0 };
    case 'edge-peek':
      return peekIn(base, phaseMs);
    case 'returning':
      return comeBack(base, phaseMs);
    case 'settling': {
      const share = phaseMs / timeline.settleDurationMs;
      // A last small rocking that is 0 at both ends, so the pet comes to rest upright; halfway it
      // is 1.25 degrees times direction.x.
      const rotationDeg = base.direction.x * 2.5 * Math.sin(Math.PI * share) * (1 - share);
      return { phase, centre: base.home, ...visible, rotationDeg };
    }
  }
}
