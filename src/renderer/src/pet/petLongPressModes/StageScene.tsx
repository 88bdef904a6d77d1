import type { CSSProperties, ReactNode } from 'react';
import { petSizePx } from '../../../../shared/characterPlace.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import './StageScene.css';
import { factor, inkOf, px } from './sceneValues.ts';
import type { Point } from './stage.ts';

export interface StageSceneProps {
  className: string;
  characterId: CharacterId;
  /** What the scene tells about itself. */
  data: Record<`data-${string}`, string | number | boolean>;
  style: CSSProperties;
  /** How large the pet is drawn, and where its middle is, when that is not home. */
  characterSize: number;
  characterAt?: Point;
  home: Point;
  hint: string | null;
  children: ReactNode;
}

const corners = ['top-left', 'top-right', 'bottom-right', 'bottom-left'];

/** The whole window as a stage, with what to do on it when the pet plays there for the first time. */
export function StageScene(props: StageSceneProps) {
  const { className, characterId, data, style, characterSize, characterAt = props.home, home, hint, children } = props;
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
      {/* They never change, and must not lie in what does: everything in it is drawn anew for every frame. */}
      {corners.map((corner) => (
        <div
          key={corner}
          className={`pet-stage-corner pet-stage-corner-${corner}`}
          style={{ color: inkOf(characterId) }}
        />
      ))}
      <div className={`pet-stage-scene ${className}`} aria-hidden="true" style={{ ...shared, ...style }} {...data}>
        {hint !== null && <div className="pet-stage-hint">{hint}</div>}
        {children}
      </div>
    </>
  );
}
