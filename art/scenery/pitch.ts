/*
 * Draws a floodlit pitch at night as one still picture. `pitch` collects strings of SVG from the
 * helpers here and from the brush, and joins them from back to front: sky, stars, hills, grass,
 * lines, lights, grain. Nothing else orders the parts, so a part's place in that list decides what
 * it covers.
 */
import { shape } from '../parts/shapes.ts';
import { box, chance, disc, flat, land, picture, straight } from './brush.ts';

const [width, height] = [3840, 1080];
const middle = width / 2;
/** Where the grass begins. The players stand at 929, the ball rolls along the lower edge. */
const horizon = 742;
const chalk = '#6f9a90';
const steel = '#17142f';

const oval = (x: number, y: number, wide: number, high: number, look: string) =>
  `<ellipse cx="${x}" cy="${y}" rx="${wide}" ry="${high}" ${look}/>`;

/** A stripe of mown grass. Its edges lead to a point far behind the ground. */
function stripe(from: number, wide: number): string {
  // Draws x towards the point (1920, 420). At the lower edge the factor is 1, at the horizon 322 /
  // 660 or about 0.49, so a stripe 240 wide below is about 117 wide where the grass begins.
  const at = (x: number, y: number) => `${middle + x * ((y - 420) / (height - 420))} ${y}!`;
  const [left, right] = [from, from + wide];
  return flat(shape([at(left, horizon), at(right, horizon), at(right, height), at(left, height)].join(' ')), '#21504f');
}

function floodlight(x: number, top: number): string {
  const lamps = shape('-26 -11 0 -11 26 -11 -26 12 0 12 26 12').map(([right, down]) =>
    disc(x + right, top + down, 8, '#fff3d6'),
  );
  // Halos come first, then masts, housing and lamps, so that the bright discs end up on top. The
  // pairs from `shape` serve here as radius and opacity, not as points.
  return [
    ...shape('400 0.05 270 0.06 165 0.08 86 0.12').map(([radius, opacity]) => disc(x, top, radius, '#cfd8ea', opacity)),
    straight(`${x - 11} ${horizon + 6} ${x - 6} ${top}`, steel, 5),
    straight(`${x + 11} ${horizon + 6} ${x + 6} ${top}`, steel, 5),
    box(x - 45, top - 26, 90, 54, steel, 9),
    ...lamps,
  ].join('');
}

/** The same ground at night, under its lights, and one glow for each of the two. */
export function pitch(): string {
  const between = chance(3);
  const stars = Array.from({ length: 150 }, () => {
    const [x, y, size] = [between(0, width), between(0, 560), between(9, 24)].map(Math.round) as [
      number,
      number,
      number,
    ];
    return disc(x, y, size / 10, '#e9e2f5', 0.6);
  });
  // Three ovals round one centre, with half widths of 560, 392 and about 235. Where all overlap,
  // their 6 % add up to about 17 %, which softens the edge without a gradient.
  const glow = (x: number, colour: string) =>
    [1, 0.7, 0.42].map((part) => oval(x, 985, 560 * part, 130 * part, `fill="${colour}" opacity="0.06"`)).join('');
  // Dashes three units long. They are joined into one path below, so 700 specks need only one
  // element.
  const grain = Array.from(
    { length: 700 },
    () => `M${Math.round(between(0, width))} ${Math.round(between(0, height))}h3`,
  );
  return picture(
    width,
    height,
    [
      box(0, 0, width, height, '#1d1a3b'),
      disc(middle, 760, 1250, '#232048') + disc(middle, 760, 900, '#2a2653') + disc(middle, 760, 600, '#332c5c'),
      ...stars,
      flat(land(width, height, 660, '3 24 1', '7 12 2', '11 5 0'), '#221e44'),
      flat(land(width, height, 706, '5 14 4', '16 7 1'), '#1a1c3a'),
      box(0, horizon, width, height, '#1c4548'),
      ...Array.from({ length: 16 }, (_, i) => stripe(i * 480 - 3840, 240)),
      oval(middle, 838, 330, 52, `fill="none" stroke="${chalk}" stroke-width="5"`),
      straight(`${middle} ${horizon + 22} ${middle} ${height}`, chalk, 6),
      straight(`0 ${horizon + 22} ${width} ${horizon + 22}`, chalk, 4),
      floodlight(middle - 400, 470) + floodlight(middle + 400, 470),
      glow(middle - 690, '#bdf2a8') + glow(middle + 690, '#b6a6d8'),
      `<path d="${grain.join('')}" stroke="#fff6e6" stroke-width="2" opacity="0.06"/>`,
    ].join(''),
  );
}
