/*
 * Checks how pointer samples become a route and how long its flight lasts. The helpers turn a few
 * corners into evenly timed samples, which pass through the same calls as a real gesture. Home is
 * the middle of the stage, at (960, 540), except where a test moves it.
 */
import { expect, test } from 'vitest';
import type { Point } from '../stage.ts';
import {
  addPaperPlaneSample,
  buildPaperPlaneRoute,
  paperPlanePlaybackDurationMs,
  planPaperPlaneFlight,
  startPaperPlaneRoute,
} from './paperPlaneModel.ts';
import { crossesItself } from './paperPlaneRoute.ts';

const stage = { displayId: 1, width: 1920, height: 1080, homeAnchor: { x: 0.5, y: 0.5 } };
const home = { x: 960, y: 540 };

/**
 * The route starts at time 0, and the first point arrives one gap later.
 */
const draw = (points: Point[], gapMs = 16, here = stage) =>
  points.reduce(
    (routing, point, index) => addPaperPlaneSample(routing, point, (index + 1) * gapMs),
    startPaperPlaneRoute(here, 0),
  );

/** Points every 20 px along a line of corners. */
function line(...corners: Point[]): Point[] {
  // The first corner is left out and each later one is hit exactly. A leg of 840 px gives 42
  // points.
  return corners.slice(1).flatMap((to, index) => {
    const from = corners[index]!;
    const steps = Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / 20);
    return Array.from({ length: steps }, (_, step) => ({
      x: from.x + ((to.x - from.x) * (step + 1)) / steps,
      y: from.y + ((to.y - from.y) * (step + 1)) / steps,
    }));
  });
}

test('a route begins away from home and is taken down for 2.4 seconds', () => {
  // This point is only about 14 px from home, too near to begin a route.
  expect(draw([{ x: 970, y: 550 }]).routeStartedAtMs).toBeUndefined();
  // The samples run on to 4200 ms, well past the end of the time allowed for drawing.
  const long = draw(line(home, { x: 1800, y: 540 }), 100);
  expect(long.samples.at(-1)!.atMs).toBeLessThanOrEqual(200 + 2400);
  expect(long.preview.x).toBeGreaterThan(home.x + 20);
  // Two events within 8 ms count as one.
  const twice = draw(
    [
      { x: 1000, y: 540 },
      { x: 1040, y: 540 },
    ],
    5,
  );
  // The events come at 5 and 10 ms, so the second replaces the first; 960 is home.
  expect(twice.samples.map(({ x }) => x)).toEqual([960, 1040]);
});

test('a drawing becomes a few points that a plane can fly', () => {
  const straight = buildPaperPlaneRoute(draw(line(home, { x: 1360, y: 540 })));
  expect(straight).toEqual({ isDefault: false, route: [960, 1060, 1160, 1260, 1360].map((x) => ({ x, y: 540 })) });
  const bend = buildPaperPlaneRoute(draw(line(home, { x: 1300, y: 540 }, { x: 1300, y: 900 })));
  expect(bend.isDefault).toBe(false);
  expect(bend.route.at(-1)).toEqual({ x: 1300, y: 900 });
});

test('no drawing, a short one and a knot fly the built-in loop', () => {
  // The last leg goes up through (1160, 540) and so crosses the first one.
  const knot = line(home, { x: 1360, y: 540 }, { x: 1360, y: 800 }, { x: 1160, y: 800 }, { x: 1160, y: 300 });
  for (const points of [[], line(home, { x: 1020, y: 540 })]) {
    const { route, isDefault } = buildPaperPlaneRoute(draw(points));
    expect(isDefault).toBe(true);
    expect([route[0], route.at(-1)]).toEqual([home, home]);
    expect(route[2]!.x).toBe(960 + 240);
  }
  expect(crossesItself(buildPaperPlaneRoute(draw(knot)).route)).toBe(false);

  // Home is now close to the lower edge, so the loop has to stay flat below it: home is at 972,
  // and no point is lower than 976.
  const low = startPaperPlaneRoute({ ...stage, homeAnchor: { x: 0.2, y: 0.9 } }, 0);
  expect(buildPaperPlaneRoute(low).route.map(({ y }) => Math.round(y))).toEqual([972, 918, 961, 976, 976, 972]);
});

test('a long route takes at most three seconds, and reduced motion a moment', () => {
  // This drawing is 1200 px long and ends within 960 ms, so the time limit does not shorten it.
  const far = draw(line(home, { x: 1800, y: 540 }, { x: 1800, y: 900 }));
  expect(planPaperPlaneFlight(far, false).timing.cruiseMs).toBe(3000);
  expect(planPaperPlaneFlight(draw(line(home, { x: 1260, y: 540 })), false).timing.cruiseMs).toBe(1650);
  expect(paperPlanePlaybackDurationMs(planPaperPlaneFlight(far, true))).toBe(780);
});
