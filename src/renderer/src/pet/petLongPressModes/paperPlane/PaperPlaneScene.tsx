/*
 * Draws one frame of the paper plane with the pet riding on it, and the dotted route while that is
 * visible. The visual's anchors and route points are fractions of the stage; they become pixels
 * here and reach the stylesheet as custom properties. The component keeps no state, so the motion
 * comes entirely from the visuals it is given.
 */
import { StageDrawing } from '../StageDrawing.tsx';
import { StageScene } from '../StageScene.tsx';
import { Stroke } from '../Stroke.tsx';
import type { SceneProps } from '../sceneMode.ts';
import { deg, factor, neutralUrlOf, px, sizeOnStage, stageSizeOf } from '../sceneValues.ts';
import './PaperPlaneScene.css';
import type { Attitude } from './attitude.ts';
import type { PaperPlaneVisual } from './paperPlaneModel.ts';

/**
 * The flight model knows only the plane's heading; the mode adds the smoothed attitude before a
 * frame is drawn.
 */
export interface FlyingPlaneVisual extends PaperPlaneVisual {
  attitude: Attitude;
}

/**
 * The plane is split into two drawings with the rider between them, so in plain document order the
 * body lies behind the pet and the keel and fold in front. Keep that order, or the pet no longer
 * sits inside the plane.
 */
export function PaperPlaneScene(scene: SceneProps<FlyingPlaneVisual>) {
  const { characterId, visual, stage } = scene;
  const size = stageSizeOf(stage);
  const characterSize = sizeOnStage(size, 0.14, 112, 148);
  const { planeAnchor, homeAnchor, routePoints } = visual;
  // The path joins these points with straight lines, rounded to a tenth of a pixel: (960, 540) and
  // (1060, 540) become `M960.0,540.0L1060.0,540.0`.
  const route = routePoints.map(({ x, y }) => ({ x: x * size.width, y: y * size.height }));
  // The character is placed 0.196 of its size above this point, about 27 px for a size of 140.
  const plane = { x: planeAnchor.x * size.width, y: planeAnchor.y * size.height };
  return (
    <StageScene
      {...scene}
      className="pet-paper-plane-scene"
      characterSize={characterSize}
      characterAt={{ x: plane.x, y: plane.y - 0.196 * characterSize }}
      home={{ x: homeAnchor.x * size.width, y: homeAnchor.y * size.height }}
      data={{
        'data-control-count': routePoints.length,
        'data-default-route': visual.defaultRoute,
      }}
      style={{
        '--paper-plane-x': px(plane.x),
        '--paper-plane-y': px(plane.y),
        '--paper-plane-character-size': px(characterSize),
        '--paper-plane-width': px(1.58 * characterSize),
        '--paper-plane-rotation': deg(visual.planeRotationDeg),
        '--paper-plane-facing': factor(visual.attitude.facing),
        '--paper-plane-pitch': deg(visual.attitude.pitchDeg),
        '--paper-plane-tilt': deg(visual.planeTiltDeg),
        '--paper-plane-character-rotation': deg(visual.characterRotationDeg),
        '--paper-plane-opacity': factor(visual.planeOpacity),
        '--paper-plane-character-opacity': factor(visual.characterOpacity),
        '--paper-plane-route-opacity': factor(visual.routeOpacity),
      }}
    >
      {visual.routeOpacity > 0 && (
        <StageDrawing className="pet-paper-plane-route" points={route}>
          <Stroke d={`M${route.map(({ x, y }) => `${x.toFixed(1)},${y.toFixed(1)}`).join('L')}`} dotted />
        </StageDrawing>
      )}
      <div className="pet-paper-plane-actor">
        <svg className="pet-paper-plane-dart" viewBox="0 0 220 90" aria-hidden="true">
          <path className="pet-paper-plane-body" d="M4 10 L216 42 L48 62 Z" />
          <g opacity="0.56">
            <Stroke d="M-34 28 H-10 M-52 46 H-6" width={4} />
          </g>
        </svg>
        <div className="pet-paper-plane-rider">
          <div className="pet-stage-actor">
            <img src={neutralUrlOf(characterId)} alt="" draggable={false} />
          </div>
        </div>
        <svg className="pet-paper-plane-dart" viewBox="0 0 220 90" aria-hidden="true">
          <path className="pet-paper-plane-keel" d="M216 42 L48 62 L72 88 Z" />
          <path className="pet-paper-plane-fold" d="M216 42 L48 62 L18 82 Z" />
        </svg>
      </div>
    </StageScene>
  );
}
