/*
 * Compiles the ball's path for several window sizes and compares the result with known positions,
 * with the limits of the arena and with the players' colliders. Each test builds its own scene, so
 * nothing is shared between them. The checks then read the frames and touches directly, or sample
 * the scene at chosen times.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import type { Point } from '../../../../shared/geometry.ts';
import { directFootballScene, footballScene, sampleFootballScene } from './director.ts';
import { compileFootballPerformance, sampleFootballPerformance } from './performance.ts';

const compile = (width: number, height: number) => footballScene(compileFootballPerformance({ width, height }));

test('on an ordinary display the ball takes its known way', () => {
  const { arena, events, frames, touches } = compile(1920, 1080);
  // The edge is the ball's radius of 33 plus the margin of 12, so 1920 - 45 gives 1875.
  expect(arena).toMatchObject({ left: 45, right: 1875, top: 45, bottom: 1035, ballRadius: 33 });
  expect(frames[0]?.position).toEqual({ x: expect.closeTo(700.8), y: expect.closeTo(901.8) });
  // This is 0.61 * 1920, the place that the first kick aims at.
  expect(touches['touch-brindel'].position.x).toBeCloseTo(1171.2);
  const { x, y } = touches['touch-tuftling-two'].position;
  expect([x, y]).toEqual([expect.closeTo(639.4, 1), expect.closeTo(904.5, 1)]);
  expect(events.filter(({ kind }) => kind === 'collision')).toHaveLength(13);
});

test('at every size of a window the ball stays in it, and a foot meets it at each kick', () => {
  // 320 and 240 are the smallest sizes that the compiler accepts; anything less throws.
  const side = (least: number) => fc.integer({ min: least, max: 7680 });
  fc.assert(
    fc.property(side(320), side(240), (width, height) => {
      const scene = compile(width, height);
      const { left, right, top, bottom, ballRadius } = scene.arena;
      const isInside = ({ x, y }: Point) => x > left - 0.01 && x < right + 0.01 && y > top - 0.01 && y < bottom + 0.01;
      expect(scene.frames.filter(({ position }) => !isInside(position))).toEqual([]);
      for (const { atMs, actor, position } of Object.values(scene.touches)) {
        const { collider } = directFootballScene(scene, atMs)[actor];
        // The ellipse is widened by the ball's radius, so the ball counts as a point. A result of
        // 1 means that they just touch, and less means that they overlap.
        const apart = Math.hypot(
          (position.x - collider.center.x) / (collider.radiusX + ballRadius),
          (position.y - collider.center.y) / (collider.radiusY + ballRadius),
        );
        expect(apart).toBeLessThanOrEqual(1);
      }
    }),
    { numRuns: 100 },
  );
});

test('the ball lies still, leaves with the kick, and shows its speed and what it hits', () => {
  const scene = compile(1920, 1080);
  const kick = scene.touches['touch-tuftling-one'];
  // One millisecond before the first kick, only time has passed for the ball.
  expect(sampleFootballPerformance(scene, 2399).position).toEqual(scene.frames[0]?.position);
  expect(sampleFootballPerformance(scene, kick.atMs).velocity).toEqual(kick.outgoingVelocity);
  // Times after the end are clamped to 18_000 ms.
  expect(sampleFootballPerformance(scene, 99_000)).toEqual({ ...scene.frames.at(-1), atMs: 18_000 });

  const shown = (atMs: number, reducedMotion = false) => {
    const { feedback, flightEffect } = sampleFootballScene(scene, atMs, reducedMotion);
    return [feedback?.wall ?? feedback?.size.width, flightEffect?.echoes.length];
  };
  const wall = scene.events.find(({ id }) => id.endsWith('right'))!;
  expect(shown(kick.atMs)).toEqual([expect.closeTo(2.5 * 33 * 0.72), 0]);
  // Effects are read just after the bounce, and 180 ms later the feedback is gone.
  expect(shown(wall.atMs + 1)).toEqual(['right', 4]);
  expect(shown(wall.atMs + 181)[0]).toBeUndefined();
  expect(shown(wall.atMs, true)).toEqual([undefined, undefined]);
});
