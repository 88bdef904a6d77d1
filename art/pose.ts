import type { EyeName, MouthName } from '../src/shared/characterResources/faceMarks.ts';
import type { Point } from '../src/shared/characterResources/faces.ts';
import type { Box } from './parts/shapes.ts';

/** What a body can do. Distances are pixels of the 1024 x 1024 page, directions are the viewer's. */
export type BodyPose = {
  /** Above 0 low and wide, below 0 tall and thin. */
  squash: number;
  /** Degrees that the top bends to the right. */
  lean: number;
  /** Degrees that the whole body rolls. */
  turn: number;
  /** 1 bends far towards the viewer, -1 far back. */
  bow: number;
  /** Of the whole figure; 1 is the neutral one. */
  size: number;
  /** Above the ground. */
  lift: number;
  /** To the right. */
  shift: number;
  /** 0 to 1: the underside hangs free and rounds. */
  air: number;
  /** The lower half swings out to the right, or to the left below 0. */
  kick: number;
  /** Degrees that the fin or the buds are raised. */
  marker: number;
  /** How far the fin is held out to the viewer, from 1. */
  reach: number;
  /** The shell has slipped to the right, down, and by so many degrees. */
  shell: readonly [right: number, down: number, degrees: number];
  /** 0 to 1: how far the rim of the shell is pulled down over the face. */
  hood: number;
  /** How far the tip of the tuft sways to the right. */
  tuft: number;
  /** All that is loose trails behind, to the right and up; clips work it out (parts/follow.ts). */
  drag: Point;
  /** 1: strokes where it hits something: over its head or, in a kick, in front of its foot. */
  knock: number;
  /** A spanner, from 0, hidden behind the body, to 1, held up by the fin or the buds. */
  tool: number;
};

export type FacePose = {
  leftEye: EyeName;
  rightEye: EyeName;
  eyeSize: number;
  /** 0 open to 1 shut. */
  lids: Point;
  /** Degrees that the outer ends of the lids hang lower. */
  slant: number;
  /** Where open eyes look, -1 to 1 to the right and down. */
  look: Point;
  /** Pixels that the whole face moves. */
  gaze: Point;
  /** How high the brows are raised, and the degrees that their outer ends hang lower; both 0 for none. */
  brows: Point;
  /** A tear at the right eye. */
  tear: boolean;
  mouth: MouthName;
  mouthSize: number;
  /** From its place to the right and down. */
  mouthShift: Point;
  /** The size of a sleeper's bubble. */
  mouthBubble: number;
};

/** A face in short: one value where both eyes do the same, and all of the mouth at once. */
export interface FaceSketch extends Partial<FacePose> {
  eyes?: EyeName;
  lid?: number;
  mouth?: MouthName;
}

export interface View {
  view?: 'front' | 'side' | 'back';
  /** From the side only; it faces right if nothing else is said. */
  facing?: 'left' | 'right';
}

/** All that is left out is as in the neutral picture. */
export interface Pose extends Partial<BodyPose>, View {
  /** Null leaves the face away. */
  face?: FaceSketch | null;
  /** The part of the page that the picture shows: left, top, width, height. */
  frame?: Box;
  /** The weight of the outline, for small pictures. */
  line?: number;
}

export const restingBody: BodyPose = {
  squash: 0,
  lean: 0,
  turn: 0,
  bow: 0,
  size: 1,
  lift: 0,
  shift: 0,
  air: 0,
  kick: 0,
  marker: 0,
  reach: 1,
  shell: [0, 0, 0],
  hood: 0,
  tuft: 0,
  drag: [0, 0],
  knock: 0,
  tool: 0,
};

/** What a sketch says, spelt out. A new mouth has its own size and place. */
export function spelt({ eyes, lid, ...face }: FaceSketch): Partial<FacePose> {
  return {
    ...(eyes && { leftEye: eyes, rightEye: eyes }),
    ...(lid !== undefined && { lids: [lid, lid] }),
    ...(face.mouth && { mouthSize: 1, mouthShift: [0, 0], mouthBubble: 0 }),
    ...face,
  };
}
