/** Sprite sheets for pet surfaces of other applications: nine small loops of each character. */
import type { CharacterId } from '../src/shared/values.ts';
import { grid } from './parts/film.ts';
import { type Clip, drawings } from './parts/timeline.ts';
import type { BodyPose, FaceSketch, Pose } from './pose.ts';

/**
 * Size of one cell in pixels. `frame` derives the visible area from it and `spriteSheet` lays out
 * the grid with it, so both follow a change here.
 */
const cell: [width: number, height: number] = [192, 208];
/**
 * Pixels for one unit of a drawing. A smaller number shows more room round the character, since
 * `frame` divides by it: 192 pixels cover about 1011 units.
 */
const scale = 0.19;
/** From the ground to the lower edge of a cell. */
const ground = 10;
/**
 * Left, top, width and height of the part of the drawing that a cell shows. It is centred on 512,
 * and the ground at 845 comes to lie 10 pixels above the lower edge. In numbers that is about 7,
 * -197, 1011 and 1095. The negative top gives the leaps their room: without it, a character lifted
 * by 250 would have far less space above its head.
 */
const frame = [512 - cell[0] / 2 / scale, 845 - (cell[1] - ground) / scale, cell[0] / scale, cell[1] / scale] as const;

/** A loop from one pose for each cell. As in a clip, what a pose does not name stays as it was. */
function cells(poses: (Partial<BodyPose> & { face?: FaceSketch })[], pose: Pose = {}): Clip {
  // Turns the list into the two tracks of a clip, one for the body and one for the face, with a
  // key every 100 ms. Six poses give a length of 600 and keys from 0 to 500. The face is taken out
  // of each pose first, so it does not end up in the body's track; a pose without one gets an
  // empty key, which keeps both tracks equally long. `frame` is set after the common pose is
  // spread, so a pose cannot replace it and all cells show the same area.
  return {
    count: poses.length,
    length: poses.length * 100,
    loop: true,
    pose: { ...pose, frame },
    body: poses.map(({ face: _, ...body }, i) => [i * 100, body]),
    face: poses.map(({ face = {} }, i) => [i * 100, face]),
  };
}

/** Two bounds, the second one rolled to the other side. */
const run = (facing: 'left' | 'right', deep: number, shift = 0): Clip => {
  // Turns the leaning round for the other direction, so that the body tilts forward both ways.
  // Squash and lift need no sign, and the rolling in `turn` keeps its own.
  const way = facing === 'left' ? -1 : 1;
  // Crouch, push off, highest point and descent, with `deep` setting how strongly the body is
  // pressed and stretched: 0.13 gives 0.13, -0.104, -0.052 and -0.078. The crouch has to name
  // `turn`, `lift` and `air` as 0, because the second bound starts from the descent of the first
  // and would otherwise keep its lift of 46. The other way round, the second pose leaves out the
  // mouth to keep the smile, and the fourth has no face at all, so the mouth stays open.
  const bound = (turn: number) => [
    { squash: deep, lean: 4 * way, turn: 0, lift: 0, air: 0, face: { mouth: 'smile', gaze: [0, 6] } as const },
    { squash: -deep * 0.8, lean: 15 * way, lift: 16, air: 0.4, face: { gaze: [0, -4] } as const },
    { squash: -deep * 0.4, lean: 12 * way, turn, lift: 92, air: 1, face: { mouth: 'open', mouthSize: 0.8 } as const },
    { squash: -deep * 0.6, lean: 2 * way, turn: turn * 0.4, lift: 46, air: 0.6 },
  ];
  // Two bounds of four poses make eight cells, the full width of the sheet. The rolling goes to 5
  // and then 2 in the first bound, to -5 and -2 in the second.
  return cells([...bound(5), ...bound(-5)], { view: 'side', facing, shift });
};

/**
 * The order of this list is the order of the rows in the sheet, so moving an entry changes which
 * loop a reader of the sheet finds in a row. Rows may have different lengths, here from 4 to 8
 * cells, but not more than the 8 across. Because values carry over, whatever a pose changes for a
 * moment has to be taken back by name: `blink` is followed by `eyes: 'open'`, and a landing sets
 * `lift` and `air` to 0. In the failed loop mossbell's eyes stay `asleep` for three cells for the
 * same reason.
 */
const rows: Record<CharacterId, Clip>[] = [
  // Idle.
  {
    mossbell: cells([
      {},
      { squash: -0.015, bow: -0.04, marker: 3 },
      { squash: -0.035, bow: -0.08, marker: 8 },
      { squash: -0.03, bow: -0.06, marker: 8, face: { eyes: 'blink' } },
      { squash: 0.005, bow: 0, marker: 2, face: { eyes: 'open' } },
      { squash: 0.02, bow: 0.03, marker: -3 },
    ]),
    brindel: cells([
      {},
      { squash: -0.01, shell: [2, -8, 1] },
      { squash: -0.025, shell: [4, -20, 3], marker: 6 },
      { squash: -0.02, shell: [4, -18, 3], face: { eyes: 'blink' } },
      { squash: 0.005, shell: [0, -4, 0], marker: 2, face: { eyes: 'open' } },
      { squash: 0.02, shell: [-3, 6, -1.5], marker: -3 },
    ]),
  },
  // Running to the right, and to the left.
  { mossbell: run('right', 0.13), brindel: run('right', 0.09) },
  { mossbell: run('left', 0.13), brindel: run('left', 0.09) },
  // Waving, "received".
  {
    mossbell: cells([
      { lean: 5, marker: 14, reach: 1.3, squash: -0.02, face: { eyes: 'happy', mouth: 'open', mouthSize: 0.8 } },
      { lean: 9, marker: 44, squash: -0.06 },
      { lean: 6, marker: 18, squash: -0.03, face: { mouth: 'open' } },
      { lean: 8, marker: 40, squash: -0.05 },
    ]),
    brindel: cells([
      { shell: [2, -14, 2], face: { eyes: 'happy' } },
      { squash: -0.03, shell: [8, -48, 8], marker: 16 },
      { squash: 0.06, bow: 0.25, shell: [-18, 20, -6], hood: 0.34, marker: -4 },
      { squash: 0.02, bow: 0.12, shell: [-8, 6, -2], hood: 0.16 },
    ]),
  },
  // Jumping for joy, "completed".
  {
    mossbell: cells([
      { squash: 0.2, bow: 0.1, marker: -10, face: { eyes: 'happy', mouth: 'open', mouthSize: 0.9 } },
      {
        squash: -0.2,
        bow: -0.1,
        lift: 30,
        air: 0.4,
        marker: 0,
        face: { eyes: 'squeezed', mouth: 'open', mouthSize: 1.2 },
      },
      { squash: -0.05, lift: 250, air: 1.1, lean: -12, marker: 44 },
      { squash: -0.12, lift: 110, air: 0.8, lean: 4, marker: 40 },
      { squash: 0.14, lift: 0, air: 0, lean: 0, bow: 0, marker: 20, face: { eyes: 'happy' } },
    ]),
    brindel: cells([
      { squash: 0.14, shell: [-6, 16, -3], face: { eyes: 'happy' } },
      { squash: -0.12, lift: 24, air: 0.4, shell: [0, 0, 0], face: { mouth: 'open', mouthSize: 0.8 } },
      { squash: -0.03, lift: 190, air: 1, lean: 7, shell: [12, -70, 10], marker: 24 },
      { squash: -0.06, lift: 80, air: 0.6, lean: 0, shell: [10, -90, 8] },
      { squash: 0.13, lift: 0, air: 0, shell: [-8, -10, 0], hood: 0.1, marker: 0, face: { mouth: 'smile' } },
    ]),
  },
  // Failed.
  {
    mossbell: cells(
      [
        {
          squash: 0.14,
          bow: 0.25,
          marker: -18,
          face: { brows: [4, 20], mouth: 'wavy', mouthSize: 0.9, mouthShift: [0, 14], gaze: [0, 10], tear: true },
        },
        { squash: 0.17, lean: -3 },
        { squash: 0.19, lean: -5, face: { eyes: 'asleep' } },
        { squash: 0.18, lean: -2 },
        { squash: 0.15, lean: 3 },
        { squash: 0.12, lean: 5, bow: 0.2, face: { eyes: 'open' } },
        { squash: 0.1, lean: 3 },
        { squash: 0.12, lean: 0, bow: 0.25 },
      ],
      { shift: 4, size: 0.97 },
    ),
    brindel: cells([
      {
        squash: 0.05,
        shell: [-8, 14, -3],
        hood: 0.16,
        face: { mouth: 'wavy', mouthSize: 0.6, mouthShift: [0, 4], tear: true, slant: 5, lid: 0.3 },
      },
      { squash: 0.08, shell: [-12, 20, -4], hood: 0.3 },
      { squash: 0.12, shell: [-14, 26, -5], hood: 0.52 },
      { squash: 0.13, lean: -3 },
      { squash: 0.12, lean: 3 },
      { squash: 0.12, lean: -2 },
      { squash: 0.1, lean: 0, shell: [-12, 22, -4], hood: 0.42 },
      { squash: 0.07, shell: [-10, 18, -3], hood: 0.26 },
    ]),
  },
  // Waiting, "needs input".
  {
    mossbell: cells([
      { bow: 0.2, lean: 7, marker: 20, face: { eyeSize: 1.12, mouth: 'oh', brows: [8, 6] } },
      { lean: 8, squash: -0.02, marker: 26 },
      { lean: 4, squash: 0.02, face: { eyes: 'blink' } },
      { lean: -6, squash: 0, marker: 8, face: { eyes: 'open' } },
      { lean: -8, squash: -0.02, marker: 4 },
      { lean: 0, squash: 0.02, marker: 12 },
    ]),
    brindel: cells([
      { bow: 0.1, shell: [6, -10, 6], face: { lid: 0, eyeSize: 1.06, mouth: 'oh' } },
      { shell: [8, -14, 9] },
      { shell: [2, -8, 3], face: { eyes: 'blink' } },
      { shell: [-6, -8, -5], face: { eyes: 'open' } },
      { shell: [-8, -12, -8] },
      { shell: [0, -4, 0] },
    ]),
  },
  // Busy with a tool.
  {
    mossbell: cells(
      [
        {
          squash: 0.09,
          bow: 0.2,
          marker: 12,
          lean: -3,
          face: { brows: [-4, -14], lid: 0.12, slant: -4.5, gaze: [-8, 10] },
        },
        { squash: -0.07, bow: 0, marker: 42, lean: 4, face: { gaze: [-8, -4] } },
        { squash: -0.04, marker: 46, lean: 5 },
        { squash: 0.09, bow: 0.2, marker: 12, lean: -3, face: { gaze: [-8, 10], mouth: 'open', mouthSize: 0.6 } },
        { squash: -0.07, bow: 0, marker: 42, lean: 4, face: { gaze: [-8, -4] } },
        { squash: -0.03, marker: 34, lean: 3 },
      ],
      { tool: 1 },
    ),
    brindel: cells(
      [
        { squash: 0.06, shell: [-6, 12, -3], hood: 0.2, marker: 16, face: { lid: 0.16, slant: -4.5, gaze: [8, 0] } },
        { squash: -0.04, shell: [-4, -14, 2], hood: 0.14, marker: -8 },
        { squash: -0.02, shell: [-5, -8, 0], hood: 0.17, marker: -10 },
        { squash: 0.06, shell: [-6, 12, 3], hood: 0.2, marker: 16 },
        { squash: -0.04, shell: [-4, -14, -4], hood: 0.14, marker: -8 },
        { squash: 0, shell: [-5, 0, 0], hood: 0.17, marker: 0 },
      ],
      { tool: 1, shift: -20 },
    ),
  },
  // Working with concentration.
  {
    mossbell: cells([
      { bow: 0.3, squash: 0.03, lean: -2, face: { look: [-1, 1], gaze: [-26, 8], mouth: 'loll', mouthSize: 0.75 } },
      { lean: -1, face: { gaze: [-9, 10], look: [-0.3, 1] } },
      { lean: 1, squash: 0.02, face: { gaze: [9, 10], look: [0.3, 1] } },
      { lean: 3, squash: 0.03, face: { gaze: [26, 8], look: [1, 1] } },
      { lean: 1, squash: 0.05, bow: 0.36, face: { eyes: 'blink' } },
      { lean: -1, squash: 0.04, bow: 0.32, face: { eyes: 'open', gaze: [-14, 10], look: [-1, 1] } },
    ]),
    brindel: cells([
      { bow: 0.16, shell: [-6, 8, -2], hood: 0.1, face: { look: [-1, 1], gaze: [-22, 6], lid: 0.26 } },
      { face: { gaze: [-8, 6], look: [-0.3, 1] } },
      { shell: [-4, 6, 0], face: { gaze: [8, 6], look: [0.3, 1] } },
      { shell: [-2, 6, 2], face: { gaze: [22, 6], look: [1, 1] } },
      { squash: 0.02, shell: [-4, 10, 0], hood: 0.13, face: { eyes: 'blink' } },
      { squash: 0.01, shell: [-6, 9, -1], face: { eyes: 'open', gaze: [-6, 6], look: [-1, 1] } },
    ]),
  },
];

/** All loops of a character as one picture, 8 cells across. */
export const spriteSheet = (id: CharacterId) =>
  grid(
    rows.map((row) => drawings(id, row[id])),
    cell,
    8,
  );
