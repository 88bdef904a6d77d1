import { expect, test } from 'vitest';
import { createPatrolPlan, patrolStopBounds, samplePatrol } from './patrolPlan.ts';
import { placeAlong, type Side, sides } from './workAreas.ts';

const workArea = { x: 100, y: 40, width: 1920, height: 1040 };
const size = { width: 320, height: 220 };

function plan(edge: Side, share: number, draws: number[], area = workArea) {
  const random = () => draws.shift() ?? 0;
  return createPatrolPlan(edge, placeAlong(edge, share, size, area), area, random);
}

test('a lap takes as long as a walk around the screen, within limits', () => {
  const lap = (speed: number, area = workArea) => plan('left', 0.5, [0, 0, speed], area)?.durationMs;
  expect([lap(1), lap(0)]).toEqual([63_684, 83_448]);
  expect(lap(0, { ...workArea, width: 4000, height: 2000 })).toBe(90_000);
  expect(lap(1, { ...workArea, width: 500, height: 400 })).toBe(45_000);
  expect(lap(0, { ...workArea, width: 400 })).toBeUndefined();
  expect(createPatrolPlan('free', { ...workArea, ...size }, workArea, () => 0)).toBeUndefined();
});

test.each([
  ['left', 0, ['top', 'right', 'bottom', 'left']],
  ['left', 0.9, ['bottom', 'right', 'top', 'left']],
  ['top', 0, ['right', 'bottom', 'left', 'top']],
  ['bottom', 0.9, ['right', 'top', 'left', 'bottom']],
] as const)('from the %s edge, with a draw of %d, the pet walks by %j', (edge, draw, order) => {
  const lap = plan(edge, 0.5, [draw, 0.8, 0.3])!;
  expect(lap.rhythm).toBe('bouncy-lap');
  const edges: Side[] = [edge];
  let before = samplePatrol(lap, 0).bounds;
  for (let time = 16; time <= lap.durationMs; time += 16) {
    const { bounds, edge: side } = samplePatrol(lap, time);
    expect(Math.hypot(bounds.x - before.x, bounds.y - before.y)).toBeLessThan(16);
    if (side !== edges.at(-1)) edges.push(side);
    before = bounds;
  }
  expect(edges).toEqual([edge, ...order]);
  expect(samplePatrol(lap, lap.durationMs)).toEqual({ bounds: lap.homeBounds, edge });
});

test.each([...sides])('broken off on the %s edge, the pet sits down where it was, also on another screen', (edge) => {
  const lap = plan('top', 0.5, [0, 0, 0])!;
  const latest = { edge, bounds: placeAlong(edge, 0.25, size, workArea) };
  expect(patrolStopBounds(lap, latest)).toEqual(latest);
  const other = { x: -800, y: 0, width: 720, height: 620 };
  expect(patrolStopBounds(lap, latest, other)).toEqual({ edge, bounds: placeAlong(edge, 0.25, size, other) });
});
