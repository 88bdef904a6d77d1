import type { CharacterId } from '../src/shared/values.ts';
import type { Pose } from './pose.ts';

/**
 * What each character does in a still picture. Mossbell throws its whole body into everything, Brindel lets its
 * shell do the talking. The stills of the reactions are moments of their clips.
 */

const flat: Pose = { squash: 0.36, size: 0.86, marker: -16, tuft: 34 };
const onItsBack: Pose = { turn: -156, squash: 0.04, size: 0.96 };

export const poses = {
  neutral: { mossbell: {}, brindel: {} },
  sleeping: {
    mossbell: {
      squash: 0.24,
      size: 0.94,
      bow: 0.2,
      marker: -20,
      tuft: 20,
      face: { eyes: 'asleep', mouth: 'snore', mouthBubble: 1.2, mouthShift: [-30, 10] },
    },
    brindel: {
      squash: 0.16,
      size: 0.97,
      bow: 0.1,
      marker: -8,
      shell: [-26, 30, -7],
      hood: 0.32,
      face: { eyes: 'asleep', mouth: 'snore', mouthBubble: 1.05, mouthShift: [-14, 0] },
    },
  },
  dizzy: {
    mossbell: {
      squash: 0.1,
      lean: 18,
      turn: 6,
      marker: -18,
      tuft: -30,
      face: { eyes: 'spiral', mouth: 'wavy', mouthShift: [0, 14] },
    },
    brindel: {
      squash: 0.08,
      lean: -12,
      turn: -4,
      marker: -12,
      shell: [26, -6, 16],
      face: { eyes: 'spiral', mouth: 'wavy', mouthShift: [0, 6] },
    },
  },
  // One lies as flat as a dropped glove, the other on its back like a beetle.
  feignClosed: {
    mossbell: { ...flat, face: { eyes: 'cross', mouth: 'loll' } },
    brindel: { ...onItsBack, face: { eyes: 'cross', lid: 0, mouth: 'fallen', mouthSize: 1.1 } },
  },
  feignPeek: {
    mossbell: { ...flat, face: { leftEye: 'cross', rightEye: 'open', mouth: 'loll', look: [1, 0.4] } },
    brindel: {
      ...onItsBack,
      face: { leftEye: 'cross', rightEye: 'open', lid: 0, mouth: 'fallen', mouthSize: 1.1, look: [0.6, 0] },
    },
  },
  back: { mossbell: { view: 'back' }, brindel: { view: 'back' } },
} satisfies Record<string, Record<CharacterId, Pose>>;

export const sideRight: Record<CharacterId, Pose> = {
  mossbell: { view: 'side', lean: 13, air: 0.4, squash: -0.03, marker: 4, drag: [-16, 0], tuft: -16 },
  brindel: { view: 'side', lean: 5, squash: -0.01, shell: [-6, -8, -3] },
};
export const brindelSideLeft: Pose = {
  view: 'side',
  facing: 'left',
  lean: -5,
  squash: -0.01,
  shell: [6, -8, 3],
};

/** Home through the air after a throw, against the wind. */
export const mossbellReturnLeft: Pose = {
  view: 'side',
  facing: 'left',
  lift: 50,
  size: 0.95,
  air: 1,
  turn: -22,
  lean: -12,
  squash: -0.06,
  marker: 20,
  tuft: 40,
  drag: [60, 30],
  face: { eyes: 'happy', mouth: 'open', mouthSize: 1.2, gaze: [10, -16] },
};

/** Small pictures want large eyes and no empty margin. */
const portrait: Pose = { frame: [46, 4, 924, 924], squash: -0.13, shell: [0, -20, 0] };
export const brindelAvatar: Pose = { ...portrait, line: 26, face: { eyeSize: 1.04 } };
export const brindelSmallAvatar: Pose = { ...portrait, line: 34, face: { eyes: 'happy', eyeSize: 1.04 } };
