/*
 * Draws one frame of the burrow from a `BurrowVisual`: a hole at home, an exit at the target, a
 * dotted link between them and the pet in one of the two. The pet seems to sink because its
 * picture is shifted down and clipped at the rim, while the near half of the rim is drawn over it.
 * One number, `row`, drives both the shift and the clipping, so the two have to be changed
 * together.
 */
import { petSizePx } from '../../../../../shared/characterPlace.ts';
import { clampShare } from '../../../../../shared/curves.ts';
import { StageScene } from '../StageScene.tsx';
import { Stroke } from '../Stroke.tsx';
import type { SceneProps } from '../sceneMode.ts';
import { deg, factor, neutralUrlOf, percent, px, sizeOnStage, stageSizeOf } from '../sceneValues.ts';
import './BurrowScene.css';
import type { BurrowPhase, BurrowVisual } from './burrowModel.ts';

/**
 * In these phases the pet is clipped by a hole and gets the lip in front. In others it is drawn
 * whole.
 */
const holePhases: readonly BurrowPhase[] = ['diving', 'tunneling', 'target-peek', 'target-hide', 'home-emerge'];

/** The height in the pet's picture at which it stands, 0 top to 1 bottom. */
const standing = 0.78;

/** The height in the picture that is level with the hole's rim. Rises fast at first, so that the low eyes can peek. */
const rowAtRim = (visibleFraction: number) => standing * (1 - (1 - clampShare(visibleFraction)) ** 2.3);

/** The hole at home stays open until the pet comes back. */
const homeScaleOf = ({ phase, homeHoleScale }: BurrowVisual) =>
  holePhases.includes(phase) && phase !== 'home-emerge' ? Math.max(1, homeHoleScale) : homeHoleScale;

/** A clip path: the picture above a height, and below it the part that shows in the opening of the hole. */
function aboveHole(size: number, row: number, holeWidth: number): string {
  // Half the width and half the height of the opening. 0.42 matches the dark ellipse in `Hole`,
  // with a radius of 84 in a box 200 wide.
  const [across, down] = [0.42 * holeWidth, 0.1 * holeWidth];
  const y = row * size;
  // The outline reaches one size beyond the picture on three sides, so that only the rim cuts it.
  // The arc runs from right to left through the bottom. With a size and a hole of 150 and a row of
  // 0.78, it goes from 138 to 12 at a height of 117 and dips 15 lower.
  return `path("M${-size} ${-size}H${2 * size}V${y}H${size / 2 + across}A${across} ${down} 0 0 1 ${size / 2 - across} ${y}H${-size}Z")`;
}

export function BurrowScene(scene: SceneProps<BurrowVisual>) {
  const { characterId, visual, stage } = scene;
  const size = stageSizeOf(stage);
  // The model's anchors are fractions of the stage, and this turns them into pixels.
  const place = ({ x, y }: { x: number; y: number }) => ({ x: x * size.width, y: y * size.height });
  const characterSize = sizeOnStage(size, 0.18, 132, 178);
  const holeWidth = sizeOnStage(size, 0.17, 124, 186);
  const pet = place(visual.homeAnchor);
  // The hole opens under the feet of the pet, where they are in its own window.
  const home = { x: pet.x, y: pet.y + (standing - 0.5) * petSizePx };
  const exit = place(visual.target);
  const linkLength = Math.hypot(exit.x - home.x, exit.y - home.y);
  // Only peeking and hiding happen at the exit. In all other phases the pet is placed at the home
  // hole.
  const isAtExit = visual.phase === 'target-peek' || visual.phase === 'target-hide';
  const character = isAtExit ? exit : home;
  const isInHole = holePhases.includes(visual.phase);
  // Outside a hole the row is `standing`, which makes the depth shift zero. With half of the pet
  // visible the row is about 0.62, so a picture of 160 pixels moves down by some 25.
  const row = isInHole ? rowAtRim(visual.characterVisibleFraction) : standing;
  // The order of the elements matters: the holes come before the pet and the lip after it, so that
  // the pet stands between the far and the near rim. The lip takes the exit's class along with the
  // pet, or it would stay at the home hole. `StageScene` gets the middle of the pet as home, not
  // the hole under its feet.
  return (
    <StageScene
      {...scene}
      className="pet-burrow-scene"
      characterSize={characterSize}
      home={pet}
      data={{
        'data-target-x': factor(visual.target.x),
        'data-target-y': factor(visual.target.y),
        'data-wrong-way': visual.wrongWayDirection < 0 ? 'left' : 'right',
        'data-character-hole-plane': isInHole,
      }}
      style={{
        '--burrow-character-x': px(character.x),
        '--burrow-character-y': px(character.y),
        '--burrow-character-size': px(characterSize),
        '--burrow-character-hidden': percent(isInHole ? 100 - 100 * row : 0),
        '--burrow-character-depth-shift': px((standing - row) * characterSize),
        '--burrow-character-offset-y': px(visual.characterOffsetY),
        '--burrow-character-rotation': deg(visual.characterRotationDeg),
        '--burrow-character-opacity': factor(visual.characterOpacity),
        '--burrow-hole-width': px(holeWidth),
        '--burrow-home-x': px(home.x),
        '--burrow-home-y': px(home.y),
        '--burrow-home-opacity': factor(visual.homeHoleOpacity),
        '--burrow-home-scale': factor(homeScaleOf(visual)),
        '--burrow-target-x': px(exit.x),
        '--burrow-target-y': px(exit.y),
        '--burrow-target-opacity': factor(visual.targetHoleOpacity),
        '--burrow-target-scale': factor(visual.targetHoleScale),
        '--burrow-target-pulse': factor(visual.targetPulse),
        '--burrow-link-length': px(linkLength),
        '--burrow-link-angle': deg((Math.atan2(exit.y - home.y, exit.x - home.x) * 180) / Math.PI),
        '--burrow-link-opacity': factor(visual.linkOpacity),
      }}
    >
      <svg className="pet-burrow-link" aria-hidden="true">
        <Stroke d={`M0 7H${Math.round(linkLength)}`} dotted />
      </svg>
      <Hole className="pet-burrow-hole" />
      <Hole className="pet-burrow-hole pet-burrow-exit">
        <ellipse className="pet-burrow-ring" cx="100" cy="30" rx="46" ry="14" />
        <circle className="pet-burrow-dot" cx="100" cy="30" r="9" />
      </Hole>
      <div className="pet-burrow-character">
        <div className="pet-stage-actor" style={isInHole ? { clipPath: aboveHole(characterSize, row, holeWidth) } : {}}>
          <img src={neutralUrlOf(characterId)} alt="" draggable={false} />
        </div>
        <svg className="pet-burrow-wrong-look" viewBox="0 0 40 60" aria-hidden="true">
          <Stroke d="M6 26 L24 10 M10 46 L34 40" width={4} />
        </svg>
      </div>
      {isInHole && <Lip className={isAtExit ? 'pet-burrow-lip pet-burrow-exit' : 'pet-burrow-lip'} />}
    </StageScene>
  );
}

/**
 * Used for both holes. The children come before the earth, so the heaps can cover the exit's ring
 * and dot.
 */
function Hole({ className, children }: { className: string; children?: React.ReactNode }) {
  return (
    <svg className={className} viewBox="0 0 200 60" aria-hidden="true">
      <ellipse className="pet-burrow-rim" cx="100" cy="30" rx="98" ry="28" />
      <ellipse className="pet-burrow-depth" cx="100" cy="31" rx="84" ry="21" />
      <path className="pet-burrow-wall" d="M16 31 A84 21 0 0 1 184 31 A92 17 0 0 0 16 31" />
      {children}
      <Earth />
    </svg>
  );
}

/** Drawn in front of the pet: the near half of the rim, and the heaps of earth. */
function Lip({ className }: { className: string }) {
  // The path follows the lower halves of the two ellipses in `Hole`, out along the rim and back
  // along the opening. If those change, this has to change with them, or the near rim no longer
  // lies on the hole.
  return (
    <svg className={className} viewBox="0 0 200 60" aria-hidden="true">
      <path className="pet-burrow-rim" d="M2 30 A98 28 0 0 0 198 30 L184 31 A84 21 0 0 1 16 31 Z" />
      <Earth />
    </svg>
  );
}

/**
 * Drawn by the hole and again by the lip. When a pet is in the hole, the second drawing keeps the
 * heaps in front of it.
 */
function Earth() {
  return (
    <>
      <path className="pet-burrow-earth" d="M8 43 q-4 -13 9 -14 q5 -8 13 -1 q12 0 9 12 q-2 9 -15 8 q-13 1 -16 -5 Z" />
      <path className="pet-burrow-earth" d="M164 46 q-3 -10 8 -11 q9 -6 14 3 q6 8 -6 11 q-12 2 -16 -3 Z" />
    </>
  );
}
