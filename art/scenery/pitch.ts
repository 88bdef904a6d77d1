import type { Point } from '../../src/shared/characterResources/faces.ts';
import { box, chance, disc, flat, land, picture, straight } from './brush.ts';

const [width, height] = [3840, 1080];
const middle = width / 2;
/** Where the grass begins. The players stand at 929, the ball rolls along the lower edge. */
const horizon = 742;

/** All lines that lead away from the eye meet there. */
const towardsEye = (x: number, y: number): Point => [middle + (x - middle) * ((y - 420) / (height - 420)), y];

const corner = ([x, y]: Point) => [x, y, true] as const;

const oval = (x: number, y: number, wide: number, high: number, colour: string, opacity: number) =>
  `<ellipse cx="${x}" cy="${y}" rx="${wide}" ry="${high}" fill="${colour}" opacity="${opacity}"/>`;

function floodlight(x: number, top: number): string {
  const lamps = [0, 1, 2, 3, 4, 5].map((i) =>
    disc(x - 26 + (i % 3) * 26, top - 11 + Math.floor(i / 3) * 23, 8, '#fff3d6'),
  );
  const light = [
    [400, 0.05],
    [270, 0.06],
    [165, 0.08],
    [86, 0.12],
  ] as const;
  return [
    ...light.map(([radius, opacity]) => disc(x, top, radius, '#cfd8ea', opacity)),
    straight(
      [
        [x - 11, horizon + 6],
        [x - 6, top],
      ],
      '#17142f',
      5,
    ),
    straight(
      [
        [x + 11, horizon + 6],
        [x + 6, top],
      ],
      '#17142f',
      5,
    ),
    box(x - 45, top - 26, 90, 54, '#17142f', 9),
    ...lamps,
  ].join('');
}

/** The same ground at night, under its lights, and one glow for each of the two. */
export function pitch(): string {
  const between = chance(3);
  const stars = Array.from({ length: 150 }, () =>
    disc(Math.round(between(0, width)), Math.round(between(0, 560)), Math.round(between(9, 24)) / 10, '#e9e2f5', 0.6),
  );
  const stripes = Array.from({ length: 16 }, (_, i) => {
    const left = middle - 3840 + i * 480;
    return flat(
      [
        towardsEye(left, horizon),
        towardsEye(left + 240, horizon),
        towardsEye(left + 240, height),
        towardsEye(left, height),
      ].map(corner),
      '#21504f',
    );
  });
  const line = '#6f9a90';
  const circle = [
    `<ellipse cx="${middle}" cy="838" rx="330" ry="52" fill="none" stroke="${line}" stroke-width="5"/>`,
    straight(
      [
        [middle, horizon + 22],
        [middle, height],
      ],
      line,
      6,
    ),
    straight(
      [
        [0, horizon + 22],
        [width, horizon + 22],
      ],
      line,
      4,
    ),
  ];
  const glows = (
    [
      [-690, '#bdf2a8'],
      [690, '#b6a6d8'],
    ] as const
  ).flatMap(([x, colour]) => [1, 0.7, 0.42].map((part) => oval(middle + x, 985, 560 * part, 130 * part, colour, 0.06)));
  const grain = Array.from({ length: 2600 }, () => {
    const [x, y] = [Math.round(between(0, width)), Math.round(between(0, height))];
    return `M${x} ${y}h2`;
  });
  return picture(
    width,
    height,
    [
      box(0, 0, width, height, '#1d1a3b'),
      disc(middle, 760, 1250, '#232048') + disc(middle, 760, 900, '#2a2653') + disc(middle, 760, 600, '#332c5c'),
      ...stars,
      flat(
        land(width, height, 660, [
          [3, 24, 1],
          [7, 12, 2],
          [11, 5, 0],
        ]),
        '#221e44',
      ),
      flat(
        land(width, height, 706, [
          [5, 14, 4],
          [16, 7, 1],
        ]),
        '#1a1c3a',
      ),
      box(0, horizon, width, height, '#1c4548'),
      ...stripes,
      ...circle,
      floodlight(middle - 400, 470),
      floodlight(middle + 400, 470),
      ...glows,
      `<path d="${grain.join('')}" stroke="#fff6e6" stroke-width="1.6" opacity="0.05"/>`,
    ].join(''),
  );
}
