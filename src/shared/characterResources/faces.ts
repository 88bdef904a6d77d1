import type { CharacterId } from '../values.ts';

/**
 * Positions of the face in the neutral pictures, in pixels of 1024 x 1024. The drawing tool draws from this table, and
 * the pages place moving faces and fins by it.
 */

export type Point = readonly [x: number, y: number];

/** As the viewer sees them. */
export interface Pair {
  left: Point;
  right: Point;
}

/** A part of the picture that a page can rotate by up to 6 degrees in both directions. */
export interface MovingPiece {
  /** The centre of the rotation. */
  root: Point;
  /** Polygons, written as `x,y x,y`: the part, and the slightly smaller hole that it leaves in the body. */
  piece: string;
  hole: string;
}

export interface FaceColours {
  ink: string;
  /** The flat colour around eyes and mouth. Painting with it removes them. */
  skin: string;
  /** The lighter area in the lower part of the eye. */
  iris: string;
  brow: string;
  cheek: string;
  mouth: string;
  tongue: string;
  /** Missing for a character without a tooth. */
  tooth?: string;
}

export interface CharacterFace {
  /** Centres of the open eyes; `eyeSize` is their width and height. */
  eyes: Pair;
  eyeSize: Point;
  /** How far the lids cover the open eyes, 0 to 1; `slant` is their tilt in degrees, outer end down. */
  lid: number;
  slant: number;
  mouth: Point;
  cheeks: Pair;
  cheekSize: Point;
  colours: FaceColours;
  /** Mossbell's fin, or Brindel's two buds (the large one first). */
  pieces: readonly MovingPiece[];
}

export const characterFaces: Readonly<Record<CharacterId, CharacterFace>> = {
  mossbell: {
    eyes: { left: [470, 588], right: [742, 588] },
    eyeSize: [126, 160],
    lid: 0,
    slant: 0,
    mouth: [608, 650],
    cheeks: { left: [368, 690], right: [834, 690] },
    cheekSize: [96, 58],
    colours: {
      ink: '#173f49',
      skin: '#bdf2a8',
      iris: '#3fae90',
      brow: '#2f8c7a',
      cheek: '#ff9f86',
      mouth: '#8c2438',
      tongue: '#ff8468',
      tooth: '#ffffff',
    },
    pieces: [
      {
        root: [262, 522],
        piece: '0,280 300,280 302,370 294,414 296,424 279,460 269,500 262,540 261,600 248,618 204,650 150,668 0,668',
        hole: '0,280 296,280 298,370 290,412 286,424 270,460 260,500 253,540 251,600 246,618 200,650 150,668 0,668',
      },
    ],
  },
  brindel: {
    eyes: { left: [254, 646], right: [508, 646] },
    eyeSize: [122, 146],
    lid: 0.17,
    slant: 1.6,
    mouth: [382, 700],
    cheeks: { left: [170, 742], right: [594, 742] },
    cheekSize: [84, 52],
    colours: {
      ink: '#38213f',
      skin: '#ffeed8',
      iris: '#8b5a86',
      brow: '#38213f',
      cheek: '#ffa48f',
      mouth: '#8c2438',
      tongue: '#ff8a86',
    },
    pieces: [
      {
        root: [810, 660],
        piece: '1024,540 860,540 846,576 824,592 802,660 780,712 792,726 850,739 1024,752',
        hole: '1024,540 860,540 846,576 832,596 810,662 789,712 798,727 850,739 1024,752',
      },
      {
        root: [744, 774],
        piece: '1024,752 850,739 792,726 768,730 742,764 706,796 712,822 730,860 1024,860',
        hole: '1024,752 850,739 798,727 776,735 748,770 713,802 714,824 730,860 1024,860',
      },
    ],
  },
};

const percent = (value: number) => `${((value / 1024) * 100).toFixed(2)}%`;
const corners = (polygon: string) =>
  polygon.split(' ').map((corner) => {
    const [x, y] = corner.split(',');
    return `${percent(Number(x))} ${percent(Number(y))}`;
  });

/**
 * Styles that cut a neutral picture into the body, with holes, and its moving parts, which are rotated below it. So a
 * rotated part leaves no copy of itself at its old place.
 */
export function cutOut({ pieces }: CharacterFace) {
  const whole = '0 0, 100% 0, 100% 100%, 0 100%, 0 0';
  const holes = pieces.map(({ hole }) => `${corners(hole).join(', ')}, ${corners(hole)[0]}, 0 0`);
  return {
    body: { clipPath: `polygon(evenodd, ${[whole, ...holes].join(', ')})` },
    pieces: pieces.map(({ root, piece }) => ({
      clipPath: `polygon(${corners(piece).join(', ')})`,
      transformOrigin: root.map(percent).join(' '),
    })),
  };
}
