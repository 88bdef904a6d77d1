/*
 * Lays a face sketch over the resting face and turns the result into SVG groups that sit on the
 * posed body. Each mark is drawn about its own origin, and `put` finds its place on the page
 * through the stance, then adds the tilt and scale of the body there.
 */
import {
  cheekMark,
  type EyeState,
  eyeMarks,
  type Mark,
  mouthMarks,
  snoreBubble,
} from '../../src/shared/characterResources/faceMarks.ts';
import type { CharacterFace, Point } from '../../src/shared/characterResources/faces.ts';
import type { FacePlaces } from '../character.ts';
import { type BodyPose, type FacePose, type FaceSketch, spelt } from '../pose.ts';
import type { Stance } from './stance.ts';

/** The face of the neutral picture. */
export const restingFace = ({ lid, slant }: CharacterFace): FacePose => ({
  leftEye: 'open',
  rightEye: 'open',
  eyeSize: 1,
  lids: [lid, lid],
  slant,
  look: [0, 0],
  gaze: [0, 0],
  brows: [0, 0],
  tear: false,
  mouth: 'smile',
  mouthSize: 1,
  mouthShift: [0, 0],
  mouthBubble: 0,
});

const mark = ({ d, fill = 'none', stroke, width }: Mark) =>
  `<path d="${d}" fill="${fill}"${stroke ? ` stroke="${stroke}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"` : ''}/>`;

const tear = 'M0 -26C15 -4 20 4 20 13A20 20 0 0 1 -20 13C-20 4 -15 -4 0 -26Z';

/** The face in two parts: what lies in the body and is cut off at its edge, and what is drawn over it. */
export function drawFace(
  face: CharacterFace,
  places: FacePlaces,
  sketch: FaceSketch,
  { squash, bow, size }: BodyPose,
  { mirrored, seen, move, tilt }: Stance,
) {
  const pose = { ...restingFace(face), ...spelt(sketch) };
  const { gaze, brows, mouthShift } = pose;
  const { colours } = face;
  // `seen` flips x in a mirrored view, so sideways shifts are negated beforehand and keep their
  // direction on the page. With a gaze of 10, an eye at 680 becomes 670 and lands at 354 instead
  // of 344, still 10 to the right.
  const way = mirrored ? -1 : 1;
  const near = size * (1 + 0.1 * bow);
  /** A face gives way to a squash less than the body does, and slides down the front as the body bows. */
  const put = ([x, y]: Point, marks: Mark[], { by = 1, narrow = 1, turned = 0 } = {}) => {
    const at = seen(x + gaze[0] * way, y + gaze[1]);
    const [px, py] = move(at[0], at[1] + 60 * bow);
    // A squash of 0.5 makes a mark 1.2 times as wide and 0.8 times as high.
    const scale = [narrow * (1 + 0.4 * squash), 1 - 0.4 * squash].map((each) => (each * by * near).toFixed(3));
    const turn = (tilt(...at) + turned).toFixed(1);
    // SVG applies these from right to left: scale and turn act about the mark's origin, so the
    // move must stand first.
    const where = `translate(${px.toFixed(1)} ${py.toFixed(1)}) rotate(${turn}) scale(${scale.join(' ')})`;
    return `<g transform="${where}">${marks.map(mark).join('')}</g>`;
  };

  const cheeks = places.cheeks.map((at) => put(at, [cheekMark(face.cheekSize, colours)]));

  const lips: Point = [places.mouth.at[0] + mouthShift[0] * way, places.mouth.at[1] + mouthShift[1]];
  // `seen` flips only the place of a mark, so the negative width flips the shape of the mouth.
  const mouth = put(lips, mouthMarks(pose.mouth, colours), { by: pose.mouthSize, narrow: way });
  const [inside, features] = places.mouth.atEdge ? [[...cheeks, mouth], []] : [cheeks, [mouth]];
  for (const { at, narrow = 1, side } of places.eyes) {
    const seenSide = side * way < 0 ? -1 : 1;
    // The pose's eye and lid follow the character's own side, while `seenSide` is the side on the
    // page after mirroring.
    const [eye, lid] = side < 0 ? [pose.leftEye, pose.lids[0]] : [pose.rightEye, pose.lids[1]];
    const [w, h] = [face.eyeSize[0] * narrow, face.eyeSize[1]];
    const state: EyeState = { size: [w, h], side: seenSide, look: pose.look, lid, slant: pose.slant };
    features.push(put(at, eyeMarks(eye, state, colours), { by: pose.eyeSize }));
    if (brows[0] || brows[1]) {
      const brow = { d: 'M-28 5Q0 -9 28 5', stroke: colours.brow, width: 17 };
      // A positive first value raises the brow. The second turns the brows opposite ways: 10 gives
      // -10 degrees on the left of the page and 10 on the right.
      features.push(put([at[0], at[1] - h * 0.72 - brows[0]], [brow], { turned: brows[1] * seenSide }));
    }
    if (pose.tear && side > 0) {
      const drop = { d: tear, fill: '#8fd6f2', stroke: colours.ink, width: 10 };
      features.push(put([at[0] + w * 0.62, at[1] + h * 0.34], [drop]));
    }
  }
  // Goes over the body even when the mouth itself is cut off at its edge.
  if (pose.mouthBubble > 0) features.push(put([lips[0], lips[1] + 4], snoreBubble(pose.mouthBubble, colours)));
  return { inside: inside.join(''), features: features.join('') };
}
