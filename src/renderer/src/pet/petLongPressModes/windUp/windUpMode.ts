/*
 * Ties the wind-up steps into one mode: samples add to an angle while the pet is held, and letting
 * go turns that angle into a timed spin.
 */
import { sceneMode } from '../sceneMode.ts';
import { WindUpScene } from './WindUpScene.tsx';
import {
  addWindUpSample,
  planWindUpSpin,
  startWindUpDetection,
  windUpPlaybackDurationMs,
  windUpPlaybackVisual,
  windUpWindingVisual,
} from './windUpModel.ts';

export const windUpMode = sceneMode({
  begin: ({ petCenter, atMs }) => startWindUpDetection(petCenter, atMs),
  move: (detection, { screenPointer, atMs }) => addWindUpSample(detection, screenPointer, atMs),
  holding: windUpWindingVisual,
  release: ({ accumulatedAngleDeg }, reducedMotion) => {
    // Planned once, so length and frames share one energy and direction.
    const plan = planWindUpSpin(accumulatedAngleDeg, reducedMotion);
    return {
      durationMs: windUpPlaybackDurationMs(plan),
      visualAt: (elapsedMs) => windUpPlaybackVisual(plan, elapsedMs),
    };
  },
  Scene: WindUpScene,
});
