/*
 * Turns a released pet into a planned toss and then into single frames. planPetToss asks for the
 * release decision first and builds a timeline only for a throw; a gentle drop returns without a
 * plan. tossFrame then takes that plan and an elapsed time and works out the window position and
 * the look of the pet. It changes nothing in the plan, so frames can be asked for in any order.
 * Inside, points are the pet's middle; windows are placed by their top left corner.
 */
import { clamp, clampShare, lerp } from '../../../shared/curves.ts';
import type { TossEntrySide, TossVisualState, WindowPoint } from '../../../shared/petWindow.ts';
import type { Point, Rectangle } from '../../../shell/desktop.ts';
import type { TossWorkArea } from './flight.ts';
import {
  decidePetRelease,
  type GentleDropDecision,
  type LiftSample,
  petGrabRadius,
  type TossDecision,
} from './release.ts';
import { buildTossTimeline, sampleTossTimeline, type TossTimeline, tossPhaseAt } from './timeline.ts';

/** The pet's middle in its compact window. */
const petCentre: Point = { x: 160, y: 87.5 };
/**
 * In DIP, but the fading factor in tossFrame keeps the real height of the hop to about 2.3.
 */
const settleHop = 4;

export interface PetTossPlan {
  id: string;
  motion: TossTimeline;
  homeBounds: Rectangle;
  /** The edge of the screen at which the pet comes back. */
  entrySide: TossEntrySide;
}

export interface PetTossRequest {
  id: string;
  homeBounds: Rectangle;
  releaseBounds: Rectangle;
  samples: readonly LiftSample[];
  workAreas: readonly TossWorkArea[];
  reducedMotion: boolean;
}

export type PetTossOutcome =
  { kind: 'gentle-drop'; decision: GentleDropDecision } | { kind: 'toss'; decision: TossDecision; plan: PetTossPlan };

/**
 * A window at (800, 300) has its pet's middle at (960, 387.5). tossFrame takes the same offset off
 * again.
 */
const petCentreIn = ({ x, y }: Rectangle): Point => ({ x: x + petCentre.x, y: y + petCentre.y });

/**
 * The side is judged from home to the exit point by the longer of the two distances; a tie goes to
 * left or right.
 */
function entrySideOf({ outerEdge, home }: { outerEdge: Point; home: Point }): TossEntrySide {
  const [dx, dy] = [outerEdge.x - home.x, outerEdge.y - home.y];
  if (Math.abs(dx) >= Math.abs(dy)) return dx < 0 ? 'left' : 'right';
  return dy < 0 ? 'top' : 'bottom';
}

export function planPetToss(request: PetTossRequest): PetTossOutcome {
  const { id, homeBounds, releaseBounds, samples, workAreas, reducedMotion } = request;
  const decision = decidePetRelease(samples, petGrabRadius);
  if (decision.kind === 'gentle-drop') return { kind: 'gentle-drop', decision };
  // The velocity of the hand and the swing of the body go in separately. effectiveVelocity already
  // holds both and would not fit here.
  const motion = buildTossTimeline({
    home: petCentreIn(homeBounds),
    release: petCentreIn(releaseBounds),
    pivotVelocity: decision.pivotVelocity,
    bodyAngleDeg: decision.bodyAngleDeg,
    angularVelocityDegPerSecond: decision.angularVelocityDegPerSecond,
    grabRadius: petGrabRadius,
    workAreas,
    reducedMotion,
  });
  return { kind: 'toss', decision, plan: { id, motion, homeBounds, entrySide: entrySideOf(motion.base) } };
}

/** Where the window stands and how the pet in it is drawn. */
export function tossFrame(
  { id, motion, entrySide }: PetTossPlan,
  elapsedMs: number,
): { windowPosition: WindowPoint; visual: TossVisualState } {
  const moment = sampleTossTimeline(motion, elapsedMs);
  const { phase, visibleFraction } = moment;
  const { outerEdge } = motion.base;
  const isEntering = phase === 'edge-peek' || (phase === 'returning' && visibleFraction < 1);

  // While the pet comes in past the edge, the edge of its window must not show.
  let { x, y } = moment.centre;
  if (isEntering) {
    // The window stays centred on the exit point during the peek and until half the pet is
    // visible. From there it catches up with the real path: a visible fraction of 0.75 puts it
    // halfway, 1 fully on it.
    const inside = phase === 'edge-peek' ? 0 : clampShare((visibleFraction - 0.5) / 0.5);
    [x, y] = [lerp(outerEdge.x, x, inside), lerp(outerEdge.y, y, inside)];
  }
  if (phase === 'settling' && !motion.reducedMotion) {
    // The sine is 0 at both ends, so the hop starts and ends exactly at home. The factor 1 - share
    // puts its top before the middle and lets it die out softly.
    const share = clampShare(tossPhaseAt(motion, elapsedMs).phaseMs / motion.settleDurationMs);
    y -= settleHop * Math.sin(Math.PI * share) * (1 - share);
  }
  return {
    windowPosition: [Math.round(x - petCentre.x), Math.round(y - petCentre.y)],
    visual: {
      planId: id,
      phase,
      scale: clamp(moment.scale, 0.18, 1),
      opacity: clampShare(moment.opacity),
      rotationDeg: clamp(moment.rotationDeg, -90, 90),
      visibleFraction: clampShare(visibleFraction),
      entrySide: isEntering ? entrySide : 'none',
    },
  };
}
