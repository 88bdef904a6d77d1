import type { CharacterId } from '../values.ts';

/**
 * Where things are in the neutral pictures, in their pixels (1024 x 1024). The drawing tool draws from this
 * table, and a page that lays a moving face over a picture, or turns a fin in it, reads the same one.
 */

export type Point = readonly [x: number, y: number];

/** Left and right are the viewer's. */
export interface Pair {
  left: Point;
  right: Point;
}

/** A part that a page moves as a clipped copy over the picture: up to 4 degrees either way show no double edge. */
export interface MovingPiece {
  /** The point that it turns about. */
  root: Point;
  /** What cuts it out of the picture, as the points of an SVG polygon. */
  clip: string;
}

export interface FaceColours {
  ink: string;
  /** The one flat colour round eyes and mouth: what is painted over with it is gone. */
  skin: string;
  /** The glow low in an eye. */
  iris: string;
  brow: string;
  cheek: string;
  mouth: string;
  tongue: string;
  /** Only for the character that has one. */
  tooth?: string;
}

export interface CharacterFace {
  /** The middles of the open eyes, and their width and height. */
  eyes: Pair;
  eyeSize: Point;
  /** How far the lids hang over the open eyes, 0 to 1, and the degrees that their outer ends hang lower. */
  lid: number;
  slant: number;
  mouth: Point;
  cheeks: Pair;
  cheekSize: Point;
  colours: FaceColours;
  /** Mossbell's fin; Brindel's large bud and its small one. */
  pieces: readonly MovingPiece[];
}

export const characterFaces: Readonly<Record<CharacterId, CharacterFace>> = {
  mossbell: {
    eyes: { left: [470, 588], right: [742, 588] },
    eyeSize: [106, 136],
    lid: 0,
    slant: 0,
    mouth: [608, 632],
    cheeks: { left: [376, 682], right: [828, 682] },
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
        clip: '0,280 296,280 298,370 288,414 292,424 275,460 265,500 258,540 257,600 244,618 200,650 150,668 0,668',
      },
    ],
  },
  brindel: {
    eyes: { left: [254, 646], right: [508, 646] },
    eyeSize: [98, 120],
    lid: 0.2,
    slant: 7,
    mouth: [382, 696],
    cheeks: { left: [176, 736], right: [590, 736] },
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
      { root: [810, 660], clip: '1024,540 860,540 846,576 824,592 802,660 780,712 792,726 850,739 1024,752' },
      { root: [744, 774], clip: '1024,752 850,739 792,726 768,730 742,764 706,796 712,822 730,860 1024,860' },
    ],
  },
};
