import type { CharacterFace, Point } from '../src/shared/characterResources/faces.ts';
import type { CharacterId } from '../src/shared/values.ts';
import type { Shape } from './parts/shapes.ts';
import type { Pen } from './pen.ts';

/** Where the parts of a face are in a view. */
export interface FacePlaces {
  /** `side` is -1 at the viewer's left. `narrow` is below 1 for an eye that is turned away. */
  eyes: readonly { at: Point; side: -1 | 1; narrow?: number }[];
  /** `atEdge`: in the side view, the edge of the body cuts it off. */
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
  /** The parts that stand on the ground, and the x of the axis that they bend about. */
  body: readonly Shape[];
  middle: number;
  face?: FacePlaces;
  draw(pen: Pen): string;
}

export interface Character {
  id: CharacterId;
  /** The pale edge round the figure, and the colour of the strokes where it hits something. */
  rim: string;
  accent: string;
  /** The shapes that form the outer edge of the neutral picture. */
  outline: readonly Shape[];
  /** Springs of the loose parts (`parts/follow.ts`): the two points that they hang on, their frequency and damping. */
  loose: { top: Point; side: Point; quick: number; calm: number };
  /** From the side the drawing faces right, from behind it is the mirror image of the front. */
  views: Record<'front' | 'side' | 'back', ViewOfCharacter>;
}
