/*
 * Joins the bubble's model and scene into a mode: pointer moves feed the steering, and letting go
 * turns it into a fixed plan.
 */
import { sceneMode } from '../sceneMode.ts';
import { BubbleDriftScene } from './BubbleDriftScene.tsx';
import {
  addBubbleWindSample,
  bubbleDriftPlaybackDurationMs,
  bubbleDriftPlaybackVisual,
  bubbleSteeringVisual,
  planBubbleDrift,
  startBubbleSteering,
} from './bubbleDriftModel.ts';

export const bubbleDriftMode = sceneMode({
  lift: 'bubble',
  hint: { text: 'bubbleDriftHint', milliseconds: 1600 },
  begin: ({ stage, atMs, pointer }) => startBubbleSteering(stage, atMs, pointer),
  // Without a pointer the steering stays as it is, and so does its wind.
  move: (steering, { pointer, atMs }) => (pointer ? addBubbleWindSample(steering, pointer, atMs) : steering),
  holding: bubbleSteeringVisual,
  release: (steering, reducedMotion) => {
    // Planned once, so that all frames and the duration agree.
    const plan = planBubbleDrift(steering, reducedMotion);
    return {
      durationMs: bubbleDriftPlaybackDurationMs(plan),
      visualAt: (elapsedMs) => bubbleDriftPlaybackVisual(plan, elapsedMs),
    };
  },
  Scene: BubbleDriftScene,
});
