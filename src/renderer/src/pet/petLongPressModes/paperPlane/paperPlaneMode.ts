/*
 * Joins the route model, the plane's attitude and the scene into one long-press mode. While the
 * pointer is held, moves extend the route and turn the plane; on release the route becomes a plan
 * that is sampled by elapsed time.
 */
import { sceneMode } from '../sceneMode.ts';
import { type Attitude, attitudeOf, meanOf, turnMs, turnTowards } from './attitude.ts';
import { PaperPlaneScene } from './PaperPlaneScene.tsx';
import {
  addPaperPlaneSample,
  type PaperPlaneRouting,
  paperPlanePlaybackDurationMs,
  paperPlanePlaybackVisual,
  paperPlaneRoutingVisual,
  planPaperPlaneFlight,
  startPaperPlaneRoute,
} from './paperPlaneModel.ts';

interface WaitingPlane {
  routing: PaperPlaneRouting;
  attitude: Attitude;
}

export const paperPlaneMode = sceneMode({
  lift: 'paper-plane',
  hint: { text: 'paperPlaneHint', milliseconds: 1500 },
  begin: ({ stage, atMs }): WaitingPlane => ({
    routing: startPaperPlaneRoute(stage, atMs),
    attitude: attitudeOf(0),
  }),
  move: (plane, { pointer, atMs }) => {
    if (!pointer) return plane;
    const routing = addPaperPlaneSample(plane.routing, pointer, atMs);
    const elapsedMs = atMs - plane.routing.sampledAtMs;
    // The turn is limited by the time since the previous sample, which is read from the old
    // routing. In 16 ms `facing` changes by at most 0.2.
    return { routing, attitude: turnTowards(plane.attitude, attitudeOf(routing.firstDirectionDeg), elapsedMs) };
  },
  holding: ({ routing, attitude }, reducedMotion) => ({ ...paperPlaneRoutingVisual(routing, reducedMotion), attitude }),
  release: ({ routing, attitude }, reducedMotion) => {
    const plan = planPaperPlaneFlight(routing, reducedMotion);
    // Times before the release give the held attitude. At 80 ms, three of the six samples are
    // still from the hold, so the flight starts without a jerk.
    const attitudeAt = (elapsedMs: number) =>
      elapsedMs < 0 ? attitude : attitudeOf(paperPlanePlaybackVisual(plan, elapsedMs).planeRotationDeg);
    // A mean over the last moments, so that the plane turns smoothly at the corners of its route.
    const softly = (elapsedMs: number) =>
      meanOf([0, 0.2, 0.4, 0.6, 0.8, 1].map((part) => attitudeAt(elapsedMs - part * turnMs)));
    return {
      durationMs: paperPlanePlaybackDurationMs(plan),
      visualAt: (elapsedMs) => ({ ...paperPlanePlaybackVisual(plan, elapsedMs), attitude: softly(elapsedMs) }),
    };
  },
  Scene: PaperPlaneScene,
});
