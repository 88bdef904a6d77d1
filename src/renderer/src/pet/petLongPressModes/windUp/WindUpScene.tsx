/*
 * Draws one wind-up visual as a shadow, a ring with a dot and the pet's picture, and hands its
 * numbers to the stylesheet as custom properties. It keeps no state of its own, so a new pose has
 * to come in as a new visual.
 */
import type { SceneProps } from '../sceneMode.ts';
import { deg, factor, inkOf, neutralUrlOf } from '../sceneValues.ts';
import './WindUpScene.css';
import type { WindUpVisual } from './windUpModel.ts';

export function WindUpScene({ characterId, visual }: SceneProps<WindUpVisual>) {
  // The three circles share the middle (90, 90) and radius 76, and the dot's y of 14 is 90 - 76,
  // so unrotated it sits at the ring's top, where dotAngleDeg is 0.
  return (
    <div
      className="pet-wind-up-scene"
      aria-hidden="true"
      data-phase={visual.phase}
      data-direction={visual.direction > 0 ? 'clockwise' : 'counter-clockwise'}
      data-energy={factor(visual.energy)}
      data-reduced-motion={visual.reducedMotion}
      style={{
        '--ink': inkOf(characterId),
        '--wind-up-rotation': deg(visual.rotationDeg),
        '--wind-up-dot-angle': deg(visual.dotAngleDeg),
        '--wind-up-energy': factor(visual.energy),
        '--wind-up-ring-progress': factor(visual.ringProgress),
        '--wind-up-ring-opacity': factor(visual.ringOpacity),
        '--wind-up-shadow-scale': factor(visual.shadowScale),
      }}
    >
      <div className="pet-wind-up-shadow" />
      <svg className="pet-wind-up-ring" viewBox="0 0 180 180" aria-hidden="true">
        <circle className="pet-wind-up-track" cx="90" cy="90" r="76" />
        <circle className="pet-wind-up-outline" cx="90" cy="90" r="76" />
        <circle className="pet-wind-up-value" cx="90" cy="90" r="76" />
        <g className="pet-wind-up-dot">
          <circle cx="90" cy="14" r="8" />
        </g>
      </svg>
      <img src={neutralUrlOf(characterId)} alt="" draggable={false} />
    </div>
  );
}
