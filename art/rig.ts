/*
 * Composes the SVG of a character in a pose. The stance settles where points land, the pen draws
 * with it, and the view decides which parts are drawn. Rim, figure and impact strokes are then
 * stacked in that order.
 */
import { characterFaces } from '../src/shared/characterResources/faces.ts';
import type { CharacterId } from '../src/shared/values.ts';
import { brindel } from './brindel.ts';
import type { Character } from './character.ts';
import { mossbell } from './mossbell.ts';
import { bounds, moved, rotate } from './parts/shapes.ts';
import { pageSize, type Stance, stance } from './parts/stance.ts';
import { Pen } from './pen.ts';
import type { Pose } from './pose.ts';

export const characters: Record<CharacterId, Character> = { mossbell, brindel };

/** A pose in, the text of an SVG picture out. */
export function draw(id: CharacterId, pose: Pose = {}, prefix: string = id): string {
  const character = characters[id];
  const stands = stance(character, pose);
  const pen = new Pen(pose, stands, characterFaces[id], prefix);
  // This must run before the rim is asked for, since the pen collects the outlines while it draws,
  // though the rim lies underneath.
  const figure = stands.view.draw(pen);
  const hit = pose.knock && pose.knock > 0.5 ? strokes(character, stands, pose.kick) : '';
  const frame = pose.frame ?? [0, 0, pageSize, pageSize];
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${frame[2]}" height="${frame[3]}" viewBox="${frame.join(' ')}">${pen.rim(character.rim)}${figure}${hit}</svg>`;
}

/** Short strokes where it hits something: over its head or, in a kick, in front of its foot. */
function strokes({ id, accent }: Character, { view, onPage, move }: Stance, kick = 0): string {
  // Placed as the pen places shapes without a root, so the strokes follow the posed body.
  const outline = view.body.flatMap((each) => moved(moved(each, onPage), move));
  const [left, top, right, bottom] = bounds([outline]);
  // The rays start from a point two thirds down: 700 for a body from 300 to 900.
  const [x, y] = [(left + right) / 2, (top + bottom * 2) / 3];
  const rays = [-27, 0, 27].map((degrees) => {
    // Only the sign of the kick counts: 0 keeps the fan at -27, 0 and 27 degrees, above 0 makes it
    // 57, 84 and 111.
    const [dx, dy] = rotate([0, -1], [0, 0], degrees + Math.sign(kick) * 84);
    // The body's farthest reach along this ray, so that a stroke begins 40 units clear of it.
    const edge = Math.max(...outline.map((point) => (point[0] - x) * dx + (point[1] - y) * dy));
    return `M${[edge + 40, edge + 84].map((far) => `${(x + dx * far).toFixed(1)} ${(y + dy * far).toFixed(1)}`).join('L')}`;
  });
  const stroke = (colour: string, width: number) =>
    `<path d="${rays.join('')}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="round"/>`;
  // The ink shows 13 units wide on either side of the accent.
  return stroke(characterFaces[id].colours.ink, 46) + stroke(accent, 20);
}
