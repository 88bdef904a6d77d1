/*
 * Draws one frame of the bubble from a `BubbleDriftVisual` and keeps no state of its own.
 * Fractions of the stage become pixels here, and the results go to the style sheet as custom
 * properties, while `StageScene` adds the frame, the corners and the hint. The shell values alone
 * pass through a correction first, for the moment of sealing.
 */
import { StageScene } from '../StageScene.tsx';
import type { SceneProps } from '../sceneMode.ts';
import { deg, factor, neutralUrlOf, px, sizeOnStage, stageSizeOf } from '../sceneValues.ts';
import './BubbleDriftScene.css';
import type { BubbleDriftVisual } from './bubbleDriftModel.ts';

/** The model starts sealing with a small, clear bubble. Here it only dips, since the pet is in a bubble already. */
function shellOf({ phase, bubbleOpacity, bubbleScaleX, bubbleScaleY }: BubbleDriftVisual) {
  // Outside of sealing the model's values are used as they are.
  if (phase !== 'sealing') return { opacity: bubbleOpacity, scaleX: bubbleScaleX, scaleY: bubbleScaleY };
  // Keeps 35 percent of the model's squeeze. The model begins at scales 0.72 and 0.42, which
  // become about 0.9 and 0.8 here, and 1 stays 1.
  const gulp = (scale: number) => 1 - 0.35 * (1 - scale);
  // 0.78 is the opacity while steering, so the shell doesn't fade when the pointer lets go. It
  // rises once the model's own value is higher, up to 0.84.
  return { opacity: Math.max(0.78, bubbleOpacity), scaleX: gulp(bubbleScaleX), scaleY: gulp(bubbleScaleY) };
}

const sparkle = 'M13 2 L16 10 L24 13 L16 16 L13 24 L10 16 L2 13 L10 10 Z';

/**
 * `characterAt` isn't passed, so the hint and the window offset of `StageScene` refer to home,
 * even while the bubble is elsewhere.
 */
export function BubbleDriftScene(scene: SceneProps<BubbleDriftVisual>) {
  const { characterId, visual, stage } = scene;
  const size = stageSizeOf(stage);
  const characterSize = sizeOnStage(size, 0.18, 132, 178);
  // `airflow` points to where the wind comes from, so the streaks' angle is opposite to the drift.
  // Their length runs from 26 to 68 pixels with the wind's energy.
  const { airflow, characterAnchor, homeAnchor } = visual;
  const shell = shellOf(visual);
  return (
    <StageScene
      {...scene}
      className="pet-bubble-drift-scene"
      characterSize={characterSize}
      home={{ x: homeAnchor.x * size.width, y: homeAnchor.y * size.height }}
      data={{
        'data-anchor-x': factor(characterAnchor.x),
        'data-anchor-y': factor(characterAnchor.y),
        'data-wind-energy': factor(visual.windEnergy),
        'data-bounced': visual.bounced,
      }}
      style={{
        '--bubble-character-x': px(characterAnchor.x * size.width),
        '--bubble-character-y': px(characterAnchor.y * size.height),
        '--bubble-character-size': px(characterSize),
        '--bubble-shell-size': px(1.16 * characterSize),
        '--bubble-character-rotation': deg(visual.characterRotationDeg),
        '--bubble-character-opacity': factor(visual.characterOpacity),
        '--bubble-shell-opacity': factor(shell.opacity),
        '--bubble-shell-scale-x': factor(shell.scaleX),
        '--bubble-shell-scale-y': factor(shell.scaleY),
        '--bubble-shell-rotation': deg(visual.bubbleRotationDeg),
        '--bubble-airflow-angle': deg((Math.atan2(airflow.y, airflow.x) * 180) / Math.PI),
        '--bubble-airflow-length': px(26 + 42 * visual.windEnergy),
        '--bubble-airflow-opacity': factor(airflow.opacity),
        '--bubble-light-opacity': factor(visual.lightPointsOpacity),
      }}
    >
      <div className="pet-bubble-wind" />
      <div className="pet-bubble-wind" />
      <div className="pet-bubble-actor">
        <div className="pet-stage-actor">
          <img src={neutralUrlOf(characterId)} alt="" draggable={false} />
        </div>
        <svg className="pet-bubble-shell" viewBox="-10 -10 140 140" aria-hidden="true">
          <circle className="pet-bubble-film" cx="60" cy="60" r="57" />
          <circle className="pet-bubble-rim" cx="60" cy="60" r="52.5" />
          <path className="pet-bubble-blush" d="M106 82 A52.5 52.5 0 0 1 78 109" />
          <path className="pet-bubble-shine" d="M24 42 Q31 24 50 18 Q54 24 48 27 Q36 32 31 45 Q26 49 24 42 Z" />
          <ellipse className="pet-bubble-shine" cx="24" cy="56" rx="3.6" ry="5" />
        </svg>
        {['left', 'top', 'right'].map((side) => (
          <svg key={side} className="pet-bubble-spark" viewBox="0 0 26 26" aria-hidden="true">
            <path d={sparkle} />
          </svg>
        ))}
      </div>
    </StageScene>
  );
}
