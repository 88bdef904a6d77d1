/*
 * Draws one moment of the shot put scene from its visual. Places arrive as fractions of the stage,
 * become pixels here, and reach the stylesheet as custom properties along with scales, angles and
 * opacities. The phase and the return direction choose among pictures that were loaded on the
 * first render, the only state kept here. The sag of the membrane is worked out once and used
 * twice, for the bands and for how low the ball sits in them, so that the two move together.
 */
import { useState } from 'react';
import { petSizePx } from '../../../../../shared/characterPlace.ts';
import { frozenCharacterCatalog } from '../../../../../shared/characterResources/catalog.ts';
import { clamp, clampShare, lerp } from '../../../../../shared/curves.ts';
import type { CharacterId } from '../../../../../shared/values.ts';
import { resolveBundledAssetUrl } from '../../../kit/characterResources.ts';
import { filmStripFor } from '../../character/characterPictures.ts';
import { Film } from '../../character/Film.tsx';
import { StageDrawing } from '../StageDrawing.tsx';
import { StageScene } from '../StageScene.tsx';
import { Stroke } from '../Stroke.tsx';
import type { SceneProps } from '../sceneMode.ts';
import { deg, factor, px, sizeOnStage, stageSizeOf } from '../sceneValues.ts';
import './ShotPutScene.css';
import { farScaleOf, powerOf, type ShotPutVisual } from './shotPutModel.ts';

type Pose = 'knock' | 'flight' | 'neutral';

/**
 * Any phase other than these two shows the neutral picture.
 */
const poseOf = ({ phase }: ShotPutVisual): Pose =>
  phase === 'far-knock' ? 'knock' : phase === 'return-flight' ? 'flight' : 'neutral';

/** Loads a picture early, or the pet would vanish for a moment when its pose changes. */
function load(path: string) {
  // A path without frame times is shown as a plain image. Setting `src` starts the download at
  // once, before the picture is on the page.
  const film = filmStripFor(path);
  const picture = new Image();
  picture.src = film.times.length ? film.animatedUrl : resolveBundledAssetUrl(path);
  return { picture, film: film.times.length ? film : null };
}

/** The pet's pictures for one throw. */
function loadPictures(characterId: CharacterId, reducedMotion: boolean) {
  const { reactions, renderer, shotPut } = frozenCharacterCatalog.characters[characterId];
  const knock = reactions['are-you-there'];
  const neutral = load(renderer.neutralPath);
  // With reduced motion nothing animated is loaded: the knock is a still and both flights reuse
  // the neutral picture.
  if (reducedMotion) return { neutral, knock: load(knock.staticPath), flight: neutral, flightLeft: neutral };
  // Some characters have one return picture for both directions, others one for each side.
  const [left, right] =
    'returnFlight' in shotPut
      ? [shotPut.returnFlight, shotPut.returnFlight]
      : [shotPut.returnLeft, shotPut.returnRight];
  // `flight` holds the right-hand picture, which also serves a return to the front.
  return { neutral, knock: load(knock.animatedPath), flight: load(right), flightLeft: load(left) };
}

/**
 * Degrees by which the pet turns on its way home; in the other phases it faces straight ahead.
 */
const returnYaw = (characterId: CharacterId, { phase, returnDirection }: ShotPutVisual) => {
  if (phase !== 'return-flight') return 0;
  return { left: characterId === 'mossbell' ? -5 : -16, right: 16, front: 0 }[returnDirection];
};

/** On its way home the ball shrinks to the size of the pet in its own window. */
function returnScale({ charge, ballScale }: ShotPutVisual, ballSize: number) {
  // The share is 0 while the ball still has its far scale and 1 once that scale is back at 1. If
  // the far scale were 0.2, a ball scale of 0.6 would be half way between 1 and the small size.
  // The far scale must not be 1, or the division fails.
  const far = farScaleOf(charge);
  return lerp(1, petSizePx / ballSize, clampShare((ballScale - far) / (1 - far)));
}

/** The angle of the speed lines: below the ball on its way out, behind it on its way home. They do not spin with it. */
const trailDeg = ({ phase, returnDirection, ballRotationDeg }: ShotPutVisual) =>
  (phase === 'return-flight' ? { left: 0, right: 180, front: -90 }[returnDirection] : 90) - ballRotationDeg;

/** How deep the membrane sags, and how far the ball sinks below its place, in pixels. */
function sagOf({ phase, charge, membraneDepression }: ShotPutVisual, height: number) {
  // 8.5% of the height within limits: 76.5 px at 900, 58 px at 600 and 86 px at 1080.
  const deepest = clamp(height * 0.085, 58, 86);
  const isCharging = phase === 'charging';
  // The membrane springs back from the depth to which it was pulled.
  const depth = deepest * membraneDepression * (isCharging ? 1 : 0.12 + 0.88 * powerOf(charge));
  // While charging, the ball sits a fixed 26 px deeper than the sag: at a height of 900 and a
  // depression of 0.5 that is 38.25 + 26 = 64.25 px. Afterwards the 26 px shrink with the
  // depression, so a flat membrane leaves the ball exactly at its own place. At full depression
  // and full power both formulas agree, so the ball does not jump on release.
  return { depth, seat: isCharging ? 26 + depth : 26 * membraneDepression + depth };
}

export function ShotPutScene(scene: SceneProps<ShotPutVisual>) {
  const { characterId, visual, stage } = scene;
  const { width, height } = stageSizeOf(stage);
  // The initializer runs on the first render only, so frames do not load pictures again. A later
  // change of character or of reduced motion has no effect here until the component is mounted
  // anew.
  const [pictures] = useState(() => loadPictures(characterId, visual.reducedMotion));
  const pose = poseOf(visual);
  // Only a flight to the left has its own entry; otherwise the pose is the key.
  const { film, picture } = pictures[pose === 'flight' && visual.returnDirection === 'left' ? 'flightLeft' : pose];
  // 23% of the smaller side within limits: about 248 px on a stage of 1920 by 1080.
  const ballSize = sizeOnStage({ width, height }, 0.23, 180, 260);
  const ball = { x: visual.ballX * width, y: visual.ballY * height };
  const landing = { x: visual.landingX * width, y: visual.landingY * height };
  const sag = sagOf(visual, height);
  // Without a stage there is no home anchor, so the ball's place is used.
  const home = stage ? { x: stage.homeAnchor.x * width, y: stage.homeAnchor.y * height } : ball;
  return (
    <StageScene
      {...scene}
      className="pet-shot-put-scene"
      characterSize={ballSize}
      characterAt={{ x: ball.x, y: ball.y + sag.seat }}
      home={home}
      data={{
        'data-character-pose': pose,
        'data-return-direction': visual.returnDirection,
        'data-lane-angle': visual.laneAngleDeg.toFixed(2),
        'data-power': powerOf(visual.charge).toFixed(3),
      }}
      style={{
        '--shot-ball-x': px(ball.x, 3),
        '--shot-ball-y': px(ball.y, 3),
        '--shot-ball-size': px(ballSize, 3),
        '--shot-ball-scale': factor(visual.ballScale),
        '--shot-ball-opacity': factor(visual.ballOpacity),
        '--shot-ball-rotation': deg(visual.ballRotationDeg, 3),
        '--shot-landing-x': px(landing.x, 3),
        '--shot-landing-y': px(landing.y, 3),
        '--shot-landing-opacity': factor(visual.landingShadowOpacity),
        '--shot-membrane-opacity': factor(visual.membraneOpacity),
        '--shot-speed-cue-opacity': factor(visual.speedCueOpacity),
        '--shot-return-yaw': deg(returnYaw(characterId, visual), 0),
        '--shot-glint-x': px(landing.x, 3),
        '--shot-glint-y': px(landing.y, 3),
        '--shot-glint-core-opacity': factor(visual.glintCoreOpacity),
        '--shot-glint-ray-opacity': factor(visual.glintRayOpacity),
        '--shot-glint-echo-opacity': factor(visual.glintEchoOpacity),
        '--shot-return-scale': factor(returnScale(visual, ballSize)),
        '--shot-trail': deg(trailDeg(visual), 0),
        '--shot-seat': px(sag.seat),
      }}
    >
      <div className="pet-shot-put-landing" />
      <Membrane visual={visual} width={width} height={height} depth={sag.depth} />
      {visual.phase !== 'return-flight' && (
        <svg className="pet-shot-put-waves" viewBox="-50 0 100 40" aria-hidden="true">
          <Stroke d="M-44 4 Q0 22 44 4" width={3} />
          <Stroke d="M-28 20 Q0 34 28 20" width={3} />
        </svg>
      )}
      <div className="pet-shot-put-ball">
        <div className="pet-shot-put-speed" />
        <div className="pet-shot-put-speed" />
        <div className="pet-stage-actor">
          {film ? (
            <Film key={pose} className="pet-shot-put-ball-character" strip={film} />
          ) : (
            <img className="pet-shot-put-ball-character" src={picture.src} alt="" draggable={false} />
          )}
        </div>
      </div>
      <svg className="pet-shot-put-glint" viewBox="-65 -65 130 130" aria-hidden="true">
        <circle className="pet-shot-put-echo" r="34" />
        <path className="pet-shot-put-ray" d="M0 -58 L6 -6 L58 0 L6 6 L0 58 L-6 6 L-58 0 L-6 -6 Z" />
        <path className="pet-shot-put-ray" d="M-22 -22 L0 -7 L22 -22 L7 0 L22 22 L0 7 L-22 22 L-7 0 Z" />
        <path className="pet-shot-put-core" d="M0 -20 L5 -5 L20 0 L5 5 L0 20 L-5 5 L-20 0 L-5 -5 Z" />
      </svg>
    </StageScene>
  );
}

interface MembraneProps {
  visual: ShotPutVisual;
  width: number;
  height: number;
  depth: number;
}

/**
 * Matched by index to the three band widths in `Membrane`; a further band needs a further colour.
 */
const bandColours = ['var(--coral)', 'var(--sun)', 'var(--leaf)'];

function Membrane({ visual, width, height, depth }: MembraneProps) {
  const x = visual.membraneX * width;
  const y = visual.membraneY * height;
  // Distance between the two pegs, which the widest band spans in full: 371.2 px on a stage 1280
  // px wide.
  const across = clamp(width * 0.29, 300, 440);
  // Each narrower band hangs 7 px lower, and up to 5 px more at a rebound of 1, so the bands
  // spread as they spring back. They also sag less: a depth of 100 gives 100, 87 and 74.
  const bands = [1, 0.78, 0.57].map((share, index) => ({
    line: y + 7 * index + 5 * index * visual.membraneRebound,
    width: across * share,
    depth: depth * (1 - 0.13 * index),
  }));
  // The second corner lies 30 px below the depth, which leaves room under the widest band's lowest
  // point at 5 px below it. The bands are reversed after their colours are picked, so the widest
  // is painted last and lies on top.
  return (
    <StageDrawing
      className="pet-shot-put-membrane"
      points={[
        { x: x - across / 2, y },
        { x: x + across / 2, y: y + depth + 30 },
      ]}
    >
      {bands
        .map((band, index) => (
          <Stroke
            key={band.width}
            d={shotPutMembranePath(x, band.line, band.width, band.depth)}
            colour={bandColours[index]}
            width={7}
          />
        ))
        .reverse()}
      <circle className="pet-shot-put-peg" cx={x - across / 2} cy={y} r="9" />
      <circle className="pet-shot-put-peg" cx={x + across / 2} cy={y} r="9" />
    </StageDrawing>
  );
}

/** A line that hangs between two points and sags in the middle. */
export function shotPutMembranePath(x: number, y: number, width: number, depth: number): string {
  // The extra 5 px keep a slight curve even at depth 0.
  const lowest = 5 + depth;
  const at = (share: number, down: number) => `${(x + share * width).toFixed(2)} ${(y + down * lowest).toFixed(2)}`;
  // The handles at -0.18 and 0.18 are level with the lowest point, so the two halves join without
  // a kink. For x 500, y 300, width 400 and depth 95, the line runs from (300, 300) through (500,
  // 400) to (700, 300).
  const left = `M ${at(-0.5, 0)} C ${at(-0.3, 0.1)} ${at(-0.18, 1)} ${at(0, 1)}`;
  return `${left} C ${at(0.18, 1)} ${at(0.3, 0.1)} ${at(0.5, 0)}`;
}
