/*
 * Lists the still poses of both figures for a match, by the name of the frame. Each pose spreads a
 * base that fixes the side view, the direction and the frame, then adds how the body bends and
 * what the face does. The bases share one foot point, so the figure stands at the same spot of the
 * picture from frame to frame unless a pose lifts it.
 */
import type { FootballFrames } from '../src/shared/characterResources/catalog.ts';
import type { CharacterId } from '../src/shared/values.ts';
import type { Box } from './parts/shapes.ts';
import type { Pose } from './pose.ts';

/** The poses of a football match. Without legs, the hem kicks: it swings out below while the body leans back above. */

/** The frame that shows the figure at this scale, with its foot at 512, 850. */
const pitch = (scale: number, ground: number): Box => [
  512 - 512 / scale,
  ground - 850 / scale,
  1024 / scale,
  1024 / scale,
];
/**
 * The second number is the height in the drawing that lands on 850 in the picture. Here the frame
 * starts at about -180, -304 and is 1384 wide; the foot at 512, 845 is then 692 and 1149 from its
 * corner, and times 0.74 that gives 512, 850.
 */
const mossbellRight: Pose = { view: 'side', frame: pitch(0.74, 845) };
/**
 * Facing alone does not turn a pose round: between moveLeft and moveRight the lean, the drag and
 * the tuft or shell change sign as well, while squash, marker and gaze stay the same.
 */
const mossbellLeft: Pose = { ...mossbellRight, facing: 'left' };
/**
 * The smaller scale needs a larger frame, about 1442 wide from -209, -344, and the ground lies 8
 * lower in the drawing than Mossbell's.
 */
const brindelRight: Pose = { view: 'side', frame: pitch(0.71, 853) };
const brindelLeft: Pose = { ...brindelRight, facing: 'left' };

/**
 * Both figures must be here, but each may leave out frames: Mossbell has the kick to the right,
 * Brindel the kick to the left, so a reader of this table has to cope with a missing one. The sign
 * of a kick is its direction: Mossbell swings from -0.5 to 1 and eases to 0.4, Brindel from 0.5 to
 * -0.4 and then -0.3. At contact the lean goes against the kick, -22 against 1 and 8 against -0.4,
 * and just these two poses set a knock.
 */
export const football: Record<CharacterId, { [Frame in keyof FootballFrames]?: Pose }> = {
  mossbell: {
    moveLeft: {
      ...mossbellLeft,
      lean: -17,
      air: 0.5,
      squash: -0.02,
      marker: 10,
      tuft: 30,
      drag: [24, 0],
      face: { mouth: 'open', mouthSize: 0.8, gaze: [4, -6] },
    },
    moveRight: {
      ...mossbellRight,
      lean: 17,
      air: 0.5,
      squash: -0.02,
      marker: 10,
      tuft: -30,
      drag: [-24, 0],
      face: { mouth: 'open', mouthSize: 0.8, gaze: [4, -6] },
    },
    kickRightWindup: {
      ...mossbellRight,
      kick: -0.5,
      lean: 16,
      squash: 0.04,
      marker: -20,
      tuft: -30,
      face: { brows: [-4, -14], mouth: 'aside', gaze: [0, 14] },
    },
    kickRightContact: {
      ...mossbellRight,
      kick: 1,
      knock: 1,
      lean: -22,
      squash: -0.02,
      marker: 40,
      tuft: 50,
      face: { eyes: 'squeezed', mouth: 'open', mouthSize: 1.1 },
    },
    kickRightRecover: {
      ...mossbellRight,
      kick: 0.4,
      lean: 8,
      squash: 0.07,
      marker: 26,
      tuft: -24,
      face: { eyes: 'happy', mouth: 'open', mouthSize: 0.9 },
    },
    dodgeLeftAnticipate: {
      ...mossbellLeft,
      lean: 14,
      squash: 0.04,
      marker: -16,
      tuft: 20,
      face: { look: [-1, 0], gaze: [-12, 8], mouth: 'oh', eyeSize: 1.12 },
    },
    dodgeLeftAirborne: {
      ...mossbellLeft,
      lean: -16,
      turn: -12,
      lift: 60,
      air: 1,
      squash: 0.01,
      marker: 30,
      tuft: 50,
      drag: [30, 10],
      face: { eyes: 'squeezed', mouth: 'open' },
    },
    dodgeLeftSettle: {
      ...mossbellLeft,
      lean: 10,
      squash: 0.03,
      marker: 10,
      tuft: -30,
      face: { look: [1, 0], gaze: [10, 0] },
    },
  },
  brindel: {
    moveLeft: {
      ...brindelLeft,
      lean: -13,
      air: 0.4,
      squash: 0.01,
      shell: [14, -12, 6],
      marker: 10,
      face: { lid: 0.1, gaze: [6, 0] },
    },
    moveRight: {
      ...brindelRight,
      lean: 13,
      air: 0.4,
      squash: 0.01,
      shell: [-14, -12, -6],
      marker: 10,
      face: { lid: 0.1, gaze: [6, 0] },
    },
    kickLeftWindup: {
      ...brindelLeft,
      kick: 0.5,
      lean: -12,
      squash: 0.05,
      shell: [14, -4, 6],
      face: { lid: 0.2, slant: -3, gaze: [0, 8] },
    },
    kickLeftContact: {
      ...brindelLeft,
      kick: -0.4,
      knock: 1,
      turn: 12,
      lean: 8,
      squash: 0.04,
      shell: [-20, -14, -8],
      marker: 20,
      face: { eyes: 'squeezed', mouth: 'oh' },
    },
    kickLeftRecover: {
      ...brindelLeft,
      kick: -0.3,
      lean: -6,
      squash: 0.05,
      shell: [10, 10, 4],
      face: { eyes: 'happy' },
    },
    dodgeLeftAnticipate: {
      ...brindelLeft,
      lean: 10,
      squash: 0.02,
      shell: [8, 8, 3],
      face: { lid: 0, look: [-1, 0], gaze: [-10, 4], mouth: 'oh' },
    },
    dodgeLeftAirborne: {
      ...brindelLeft,
      lean: -12,
      turn: -10,
      lift: 50,
      air: 1,
      squash: 0.05,
      shell: [20, -20, 9],
      marker: 24,
      face: { eyes: 'squeezed' },
    },
    dodgeLeftSettle: {
      ...brindelLeft,
      lean: 8,
      squash: 0.02,
      shell: [-16, 10, -6],
      face: { lid: 0.1, look: [1, 0] },
    },
    dodgeRightSettle: {
      ...brindelRight,
      lean: -8,
      squash: 0.02,
      shell: [16, 10, 6],
      face: { lids: [0.7, 0.1], look: [-1, 0] },
    },
  },
};
