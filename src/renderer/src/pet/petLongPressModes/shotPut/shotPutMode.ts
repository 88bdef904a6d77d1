/*
 * Turns a drag away from the press point into a shot-put aim, and the aim into a timed throw once
 * the pet is released. Both the start of the hold and each move go through the same aim function,
 * and release reads charge and lane angle from the last aim.
 */
import type { PetStage } from '../../../../../shared/petWindow.ts';
import { type HeldMoment, sceneMode } from '../sceneMode.ts';
import { ShotPutScene } from './ShotPutScene.tsx';
import {
  type ShotPutVisual,
  shotPutChargeVisual,
  shotPutPlaybackDurationMs,
  shotPutPlaybackVisual,
} from './shotPutModel.ts';

interface Aim {
  stage: PetStage;
  visual: ShotPutVisual;
}

const aim = ({ stage, screenPointer, pressedAt, reducedMotion }: HeldMoment): Aim => ({
  stage,
  visual: shotPutChargeVisual({
    horizontalOffsetPx: screenPointer.x - pressedAt.x,
    downwardOffsetPx: screenPointer.y - pressedAt.y,
    stageWidthPx: stage.width,
    stageHeightPx: stage.height,
    reducedMotion,
  }),
});

export const shotPutMode = sceneMode({
  lift: 'shot-put',
  outlastsBlur: true,
  hint: { text: 'shotPutHint', milliseconds: 1800 },
  begin: aim,
  // The earlier aim is dropped because offsets count from the press point, so no error builds up
  // over many moves.
  move: (_aim, moment) => aim(moment),
  holding: ({ visual }) => visual,
  release: ({ stage, visual: { charge, laneAngleDeg } }, reducedMotion) => ({
    durationMs: shotPutPlaybackDurationMs(reducedMotion, charge),
    // The ball flies back to the home anchor of the stage that was last aimed on.
    visualAt: (elapsedMs) =>
      shotPutPlaybackVisual({ elapsedMs, charge, laneAngleDeg, reducedMotion, returnTarget: stage.homeAnchor }),
  }),
  Scene: ShotPutScene,
});
