import type { CSSProperties, ReactNode } from 'react';
import { petSizePx } from '../../../../shared/characterPlace.ts';
import './StageScene.css';
import type { SceneProps } from './sceneMode.ts';
import { factor, inkOf, px, stageSizeOf } from './sceneValues.ts';
import type { Point } from './stage.ts';

interface StageSceneProps extends SceneProps<{ phase: string; reducedMotion: boolean }> {
  className: string;
  /** More data attributes of the scene, for style sheets and tests. */
  data: Record<`data-${string}`, string | number | boolean>;
  style: CSSProperties;
  /** The size of the drawn pet, and the place of its middle. That is home by default. */
  characterSize: number;
  characterAt?: Point;
  home: Point;
  children: ReactNode;
}

const corners = ['top-left', 'top-right', 'bottom-right', 'bottom-left'];

/** The frame of all scenes that cover the screen: marked corners, a hint and the scene itself. */
export function StageScene(props: StageSceneProps) {
  const { characterId, visual, stage, hintVisible, hintText } = props;
  const { className, data, style, characterSize, characterAt = props.home, home, children } = props;
  const { width, height } = stageSizeOf(stage);
  const isLow = characterAt.y > 230;
  const shared: CSSProperties = {
    '--ink': inkOf(characterId),
    '--window-scale': factor(petSizePx / characterSize),
    '--window-x': px(home.x - characterAt.x),
    '--window-y': px(home.y - characterAt.y),
    '--hint-x': px(characterAt.x),
    '--hint-y': px(characterAt.y + (isLow ? -170 : 170)),
  };
  return (
    <>
      {/* The corners never change. Inside the scene, every frame would repaint them. */}
      {corners.map((corner) => (
        <div
          key={corner}
          className={`pet-stage-corner pet-stage-corner-${corner}`}
          style={{ color: inkOf(characterId) }}
        />
      ))}
      <div
        className={`pet-stage-scene ${className}`}
        aria-hidden="true"
        style={{ ...shared, ...style }}
        data-phase={visual.phase}
        data-character-id={characterId}
        data-stage-width={Math.round(width)}
        data-stage-height={Math.round(height)}
        data-reduced-motion={visual.reducedMotion}
        {...data}
      >
        {hintVisible && <div className="pet-stage-hint">{hintText}</div>}
        {children}
      </div>
    </>
  );
}
