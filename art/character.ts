import type { CharacterFace, Point } from '../src/shared/characterResources/faces.ts';
import type { CharacterId } from '../src/shared/values.ts';
import type { Shape } from './parts/shapes.ts';
import type { Pen } from './pen.ts';

/** Where the parts of a face are in a view. */
export interface FacePlaces {
  /** The viewer's left one has side -1; what is turned away is narrower than 1. */
  eyes: readonly { at: Point; side: -1 | 1; narrow?: number }[];
  /** From the side it lies at the front edge of the body and is cut off there. */
  mouth: { at: Point; atEdge?: boolean };
  cheeks: readonly Point[];
}

export const fromTheFront = ({ eyes, mouth, cheeks }: CharacterFace): FacePlaces => ({
  eyes: [
    { at: eyes.left, side: -1 },
    { at: eyes.right, side: 1 },
  ],
  mouth: { at: mouth },
  cheeks: [cheeks.left, cheeks.right],
});

export interface ViewOfCharacter {
  /** What stands on the ground, and the axis that it bends about. */
  body: readonly Shape[];
  middle: number;
  face?: FacePlaces;
  draw(pen: Pen): string;
}

export interface Character {
  id: CharacterId;
  /** The pale edge round the figure, and the colour of the strokes where it hits the glass. */
  rim: string;
  accent: string;
  /** All that makes the outer edge of the neutral picture. */
  outline: readonly Shape[];
  /** Two points that tear at what hangs on them, and how quick it swings and how soon it calms down. */
  loose: { top: Point; side: Point; quick: number; calm: number };
  /** From the side the drawing faces right, from behind it is the mirror image of the front. */
  views: Record<'front' | 'side' | 'back', ViewOfCharacter>;
}
