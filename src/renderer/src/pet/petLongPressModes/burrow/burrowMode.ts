/*
 * Joins the burrow's model and scene into a mode: the pointer moves the target, and letting go
 * plans the way there and back.
 */
import { sceneMode } from '../sceneMode.ts';
import { BurrowScene } from './BurrowScene.tsx';
import {
  burrowPlaybackDurationMs,
  burrowPlaybackVisual,
  burrowSelectingVisual,
  planBurrow,
  startBurrowSelection,
  stepBurrowTarget,
} from './burrowModel.ts';

export const burrowMode = sceneMode({
  lift: 'burrow',
  hint: { text: 'burrowHint', milliseconds: 1500 },
  begin: ({ stage, atMs }) => startBurrowSelection(stage, atMs),
  // Without a pointer the selection keeps its last target.
  move: (selection, { pointer, atMs }) => (pointer ? stepBurrowTarget(selection, pointer, atMs) : selection),
  holding: burrowSelectingVisual,
  release: (selection, reducedMotion) => {
    // Planned once, so the duration and all frames share one plan.
    const plan = planBurrow(selection, reducedMotion);
    return {
      durationMs: burrowPlaybackDurationMs(plan),
      visualAt: (elapsedMs) => burrowPlaybackVisual(plan, elapsedMs),
    };
  },
  Scene: BurrowScene,
});
