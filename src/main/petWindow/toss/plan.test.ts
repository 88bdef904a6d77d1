/*
 * Follows a throw from made-up pointer samples to the frames that are drawn, with no window or
 * real pointer. The helper hand builds samples for the release decision, and toss feeds them
 * through planPetToss to get a plan. The tests first check the decision and the speed estimate,
 * then the geometry of the flight, and last the frames that tossFrame gives over time. Screen
 * coordinates and times are chosen so that expected values can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { planTossFlight, rayExitDistance } from './flight.ts';
import { planPetToss, tossFrame } from './plan.ts';
import { decidePetRelease, estimateReleaseVelocity, type LiftSample, petGrabRadius } from './release.ts';

const screen = { id: '1', x: 0, y: 0, width: 1920, height: 1040 };
/**
 * Starts exactly where the screen ends, so a throw to the right can cross from one to the other.
 */
const neighbour = { id: '2', x: 1920, y: 0, width: 1280, height: 1040 };

/** A hand that moves right at this speed, seen every 10 ms, and is seen once more at the release. */
function hand(speed: number, options: { from?: number; to?: number; releaseAt?: number; eligible?: boolean } = {}) {
  // The release falls on the last move unless a test sets it later, which leaves a pause with the
  // hand at rest.
  const { from = 0, to = 200, releaseAt = to, eligible = true } = options;
  const samples: LiftSample[] = [];
  for (let time = from; time <= to; time += 10) {
    // Times are in ms and the speed is per second, hence the division: 900 DIP/s moves the hand 9
    // DIP per sample.
    const pivot = { x: 500 + (speed * (time - from)) / 1000, y: 400 };
    samples.push({ elapsedMs: time, pivot, bodyAngleDeg: 0, tossEnergyEligible: eligible });
  }
  // The release repeats the last position but is not eligible. It tells when the pet was let go
  // and adds nothing to the measured speed.
  return [...samples, { ...samples.at(-1)!, elapsedMs: releaseAt, tossEnergyEligible: false }];
}

// With a release at 400 the last 120 ms hold no moves, but the sample at 200 is 200 ms old and its
// own window shows 900 DIP/s, so the throw is latched. At 550 that sample is 350 ms old, past the
// limit of 300. Two moves 10 ms apart miss the least span of 20 ms, and 500 DIP/s over 20 ms
// covers 10 DIP, short of 12.
test.each<[string, LiftSample[], object]>([
  ['as fast as a throw must be', hand(421), { kind: 'toss', releaseMode: 'immediate', armedAgeMs: 0 }],
  ['a little too slow', hand(419), { kind: 'gentle-drop', reason: 'below-threshold' }],
  ['thrown 200 ms ago', hand(900, { releaseAt: 400 }), { kind: 'toss', releaseMode: 'latched', armedAgeMs: 200 }],
  ['thrown 350 ms ago', hand(900, { releaseAt: 550 }), { kind: 'gentle-drop', speed: 0 }],
  ['only moves that do not count', hand(900, { eligible: false }), { reason: 'insufficient-samples', speed: 0 }],
  ['15 ms of moving', hand(2000, { from: 0, to: 10, releaseAt: 15 }), { reason: 'insufficient-samples', speed: 0 }],
  ['10 DIP of moving', hand(500, { from: 0, to: 20 }), { reason: 'insufficient-samples', sampleCount: 3, spanMs: 20 }],
  ['nothing at all', [], { reason: 'insufficient-samples', sampleCount: 0, spanMs: 0, speed: 0 }],
])('a release is told by the last moves: %s', (_name, samples, decision) => {
  expect(decidePetRelease(samples, petGrabRadius)).toMatchObject(decision);
});

test('the swing of the body counts toward the throw, also across half a turn', () => {
  // From 176 to -178 is a step of 6 degrees, not of -354. With 6 degrees every 20 ms the body
  // turns at 300 degrees per second, and the pivot moves 10 DIP in the same time, or 500 DIP/s.
  const swinging = [170, 176, -178, -172].map((bodyAngleDeg, index) => ({
    elapsedMs: index * 20,
    pivot: { x: index * 10, y: 0 },
    bodyAngleDeg,
    tossEnergyEligible: true,
  }));
  const { tangentialVelocity, pivotVelocity, effectiveVelocity } = estimateReleaseVelocity(swinging, 0)!;
  expect(pivotVelocity.x).toBeCloseTo(500);
  // At angle 0 the swing is purely horizontal, about -288 DIP/s, so here it takes speed away from
  // the hand.
  expect(tangentialVelocity.x).toBeCloseTo((-55 * 300 * Math.PI) / 180);
  expect(effectiveVelocity.x).toBeCloseTo(pivotVelocity.x + tangentialVelocity.x);
  expect(() => decidePetRelease([{ ...swinging[0]!, pivot: { x: 0, y: Number.NaN } }], 55)).toThrow(
    new TypeError('pivot.y must be finite'),
  );
});

test('a harder throw flies farther and faster, and over all displays that touch', () => {
  // Home and release are the same point and there is no swing, so speed is the one thing that
  // changes between these flights.
  const flight = (speed: number, workAreas = [screen]) =>
    planTossFlight({ home: { x: 900, y: 500 }, release: { x: 900, y: 500 }, velocity: { x: speed, y: 0 }, workAreas });
  const diagonal = Math.hypot(1920, 1040);
  expect(flight(420)).toMatchObject({ strength: 0, shrinkStartProgress: 0.58, travelDistance: 0.42 * diagonal });
  expect(flight(9000)).toMatchObject({ strength: 1, shrinkStartProgress: 0.74, travelDistance: 1.15 * diagonal });
  expect(flight(420).outerEdge).toEqual({ x: 1920, y: 500 });
  // The neighbour is listed first on purpose: the result must not depend on the order of the
  // displays.
  expect(flight(420, [neighbour, screen]).outerEdge).toEqual({ x: 3200, y: 500 });
  // A gap of 2 DIP is wider than the 1 DIP that is bridged, so the ray ends at the first screen,
  // 1920 - 900 = 1020.
  expect(rayExitDistance({ x: 900, y: 500 }, { x: 1, y: 0 }, [screen, { ...neighbour, x: 1922 }])).toBe(1020);
  expect(rayExitDistance({ x: -5, y: 500 }, { x: 1, y: 0 }, [screen])).toBe(0);
  expect(() => flight(419)).toThrow('pet toss speed must be at least 420 DIP/s');
  expect(() => flight(420, [])).toThrow('pet toss requires at least one work area');
});

function toss(speed: number, reducedMotion = false) {
  const outcome = planPetToss({
    id: 'pet-toss-1',
    homeBounds: { x: 100, y: 700, width: 320, height: 220 },
    releaseBounds: { x: 800, y: 300, width: 320, height: 220 },
    samples: hand(speed),
    workAreas: [screen],
    reducedMotion,
  });
  // Narrows the type for the caller and fails the test at once if the speed was too low for a
  // throw.
  if (outcome.kind !== 'toss') throw new Error('not thrown');
  return outcome.plan;
}

test('a thrown pet leaves by the edge, looks in again and lands at home without a jump in its drawing', () => {
  const plan = toss(1800);
  const { durationMs } = plan.motion;
  // The middle of the pet leaves at (1920, 387.5) and its home is at (260, 787.5). The 1660 across
  // outweigh the 400 up, so the side is right.
  expect(plan.entrySide).toBe('right');
  expect(durationMs).toBeCloseTo(1620 + plan.motion.base.outboundDurationMs / 0.55);
  expect(tossFrame(plan, 0).windowPosition).toEqual([800, 300]);
  expect(tossFrame(plan, durationMs)).toMatchObject({ windowPosition: [100, 700], visual: { phase: 'settling' } });

  const phases = new Set<string>();
  let before = tossFrame(plan, 0);
  // Small steps of 4 ms, so that a jump shows up as a large change between two neighbouring
  // frames.
  for (let time = 4; time <= durationMs; time += 4) {
    const frame = tossFrame(plan, time);
    const { phase, scale, opacity, visibleFraction, rotationDeg, entrySide } = frame.visual;
    phases.add(phase);
    expect(scale).toBeLessThanOrEqual(1);
    // The side is named only while the pet is still coming in past the edge; on the rest of the
    // way it must be none.
    expect(entrySide).toBe(phase === 'edge-peek' || (phase === 'returning' && visibleFraction < 1) ? 'right' : 'none');
    if (phase === before.visual.phase) {
      const step = Math.hypot(...frame.windowPosition.map((value, axis) => value - before.windowPosition[axis]!));
      expect(step).toBeLessThan(40);
      expect(Math.abs(opacity - before.visual.opacity)).toBeLessThan(0.2);
      expect(Math.abs(rotationDeg - before.visual.rotationDeg)).toBeLessThan(2);
    } else if (phase !== 'vanished' && before.visual.phase !== 'vanished') {
      expect(Math.abs(scale - before.visual.scale)).toBeLessThan(0.01);
      expect(Math.abs(visibleFraction - before.visual.visibleFraction)).toBeLessThan(0.01);
    }
    before = frame;
  }
  // A Set keeps the order of insertion, so this checks the order of the phases as well as their
  // presence.
  expect([...phases]).toEqual(['outbound', 'vanished', 'edge-peek', 'returning', 'settling']);
});

test('with reduced motion the pet fades out where it was let go and fades in at home', () => {
  const plan = toss(1800, true);
  expect(plan.motion.durationMs).toBe(640);
  // Each fade takes 160 ms, half done after 80. The window changes place between 479 and 480,
  // while the opacity is 0, so no movement is seen.
  expect([0, 80, 160, 479, 480, 560, 640].map((time) => tossFrame(plan, time))).toMatchObject([
    { windowPosition: [800, 300], visual: { opacity: 1 } },
    { windowPosition: [800, 300], visual: { opacity: 0.5 } },
    { windowPosition: [800, 300], visual: { opacity: 0, visibleFraction: 0 } },
    { windowPosition: [800, 300], visual: { phase: 'vanished' } },
    { windowPosition: [100, 700], visual: { phase: 'settling', opacity: 0 } },
    { windowPosition: [100, 700], visual: { opacity: 0.5 } },
    { windowPosition: [100, 700], visual: { opacity: 1, entrySide: 'none' } },
  ]);
});
