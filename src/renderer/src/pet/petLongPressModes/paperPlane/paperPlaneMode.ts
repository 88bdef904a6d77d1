import { sceneMode } from '../sceneMode.ts';
import { PaperPlaneScene } from './PaperPlaneScene.tsx';
import {
  addPaperPlaneSample,
  paperPlanePlaybackDurationMs,
  paperPlanePlaybackVisual,
  paperPlaneRoutingVisual,
  planPaperPlaneFlight,
  startPaperPlaneRoute,
} from './paperPlaneModel.ts';

export const paperPlaneMode = sceneMode({
  lift: 'paper-plane',
  hint: { text: 'paperPlaneHint', milliseconds: 1500 },
  begin: ({ stage, atMs }) => startPaperPlaneRoute(stage, atMs),
  move: (routing, { pointer, atMs }) => (pointer ? addPaperPlaneSample(routing, pointer, atMs) : routing),
  holding: paperPlaneRoutingVisual,
  release: (routing, reducedMotion) => {
    const plan = planPaperPlaneFlight(routing, reducedMotion);
    return {
      durationMs: paperPlanePlaybackDurationMs(plan),
      visualAt: (elapsedMs) => paperPlanePlaybackVisual(plan, elapsedMs),
    };
  },
  Scene: PaperPlaneScene,
});
