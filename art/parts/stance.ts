import { frozenCharacterCatalog } from '../../src/shared/characterResources/catalog.ts';
import type { Character, ViewOfCharacter } from '../character.ts';
import { type Pose, restingBody } from '../pose.ts';
import { motion } from './motion.ts';
import { type Box, bounds, type Mover, moved } from './shapes.ts';

export const pageSize = 1024;
export const outlineWidth = 22;
/** A pale edge round the whole figure keeps it apart from dark ground. */
export const rimWidth = 7;

/** How a character's points are placed in a pose. */
export interface Stance {
  view: ViewOfCharacter;
  ground: number;
  mirrored: boolean;
  /** From the pixels of the neutral picture onto the page. */
  seen: Mover;
  /** From the character's points onto the page. */
  onPage: Mover;
  /** From the resting figure on the page into the pose. */
  move: Mover;
  /** Degrees that the body is turned at a point. */
  tilt: (x: number, y: number) => number;
}

/** The box of the outline's middle, with which its outer edge fills the box of the neutral picture. */
function lineBox({ id }: Character): Box {
  const { x, y, width, height } = frozenCharacterCatalog.characters[id].toss.alphaBounds;
  const edge = outlineWidth / 2 + rimWidth + 0.1;
  return [x + edge, y + edge, x + width - edge, y + height - edge];
}

/** Scales the outline into that box. Several rounds, since its curves change a little when they are stretched. */
function fitting(character: Character): Mover {
  const box = lineBox(character);
  let [ax, bx, ay, by] = [1, 0, 1, 0];
  const onPage: Mover = (x, y) => [ax * x + bx, ay * y + by];
  for (let round = 0; round < 4; round++) {
    const now = bounds(character.outline.map((each) => moved(each, onPage)));
    const [wider, higher] = [(box[2] - box[0]) / (now[2] - now[0]), (box[3] - box[1]) / (now[3] - now[1])];
    [ax, bx, ay, by] = [ax * wider, (bx - now[0]) * wider + box[0], ay * higher, (by - now[1]) * higher + box[1]];
  }
  return onPage;
}

const fits = new Map<Character, Mover>();

export function stance(character: Character, pose: Pose): Stance {
  const view = character.views[pose.view ?? 'front'];
  const fitted = fits.get(character) ?? fitting(character);
  fits.set(character, fitted);

  const mirrored = pose.view === 'back' || (pose.view === 'side' && pose.facing === 'left');
  const seen: Mover = (x, y) => [mirrored ? pageSize - x : x, y];
  const onPage: Mover = (x, y) => seen(...fitted(x, y));
  const [, top, , ground] = lineBox(character);
  const [middle] = onPage(view.middle, 0);
  const body = view.body.map((each) => moved(each, onPage));
  const move = motion({ ...restingBody, ...pose }, { body, middle, ground, tall: ground - top });
  const tilt = (x: number, y: number) => {
    const [from, to] = [move(x, y), move(x + 20, y)];
    return (Math.atan2(to[1] - from[1], to[0] - from[0]) * 180) / Math.PI;
  };
  return { view, ground, mirrored, seen, onPage, move, tilt };
}
