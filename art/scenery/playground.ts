import type { Point } from '../../src/shared/characterResources/faces.ts';
import { moved, type Shape, shape } from '../parts/shapes.ts';
import type { Tones } from '../pen.ts';
import { box, chance, crown, disc, flat, ink, land, picture, solid, straight, stroke, tile } from './brush.ts';

/**
 * A school's sports ground when everybody has gone home. All pictures are measured for a window 1080 high and stand
 * on its lower edge.
 */

/** How far one comes before everything begins again. */
const around = 2160;

/** The evening round a low sun, in flat rings like the ground behind the two on the README's picture. */
export function sky(): string {
  const [width, height] = [3840, 3240];
  const sun = [2240, height - 452] as const;
  const rings = [
    [1560, '#2f2856'],
    [1300, '#382e60'],
    [1080, '#443669'],
    [840, '#563f70'],
    [640, '#6e4b76'],
    [470, '#8c5b7a'],
    [325, '#b0717c'],
    [205, '#d68e80'],
    [112, '#f4b58c'],
    [58, '#ffdcae'],
  ] as const;
  const between = chance(11);
  const stars = Array.from({ length: 220 }, () => {
    const [x, y] = [between(0, width), between(0, height - 640)];
    const far = Math.hypot(x - sun[0], y - sun[1]);
    return far < 700 ? '' : disc(Math.round(x), Math.round(y), Math.round(between(10, 26)) / 10, '#ffefd9', 0.75);
  });
  const cloud = (x: number, y: number, size: number, colour: string) =>
    flat(
      moved(
        shape('-170 14! -150 -6 -104 -14 -84 -34 -40 -42 -8 -28 26 -48 76 -40 92 -16 140 -12 176 14! 60 20 -60 20'),
        (dx, dy) => [x + dx * size, y + dy * size],
      ),
      colour,
    );
  return picture(
    width,
    height,
    [
      box(0, 0, width, height, '#28224c'),
      rings.map(([radius, colour]) => disc(...sun, radius, colour)).join(''),
      stars.join(''),
      cloud(1530, height - 660, 1.25, '#6a4773'),
      cloud(1830, height - 560, 0.8, '#9a6379'),
      cloud(2700, height - 720, 1.5, '#64446f'),
      cloud(2420, height - 590, 0.7, '#c98480'),
      cloud(1180, height - 540, 1.1, '#584070'),
      cloud(3280, height - 590, 1.2, '#553e6f'),
    ].join(''),
  );
}

/** Hills, and the town where lights go on. */
export function distant(): string {
  const height = 480;
  const between = chance(5);
  const houses = Array.from({ length: 26 }, (_, i) => {
    const x = 700 + i * 37 + between(-8, 8);
    const [wide, high] = [between(26, 46), between(24, 84)];
    const windows = Array.from({ length: 3 }, () =>
      between(0, 1) < 0.5
        ? box(Math.round(x + between(5, wide - 9)), Math.round(212 - between(8, high - 8)), 4, 5, '#ffcf98')
        : '',
    );
    return box(Math.round(x), Math.round(212 - high), Math.round(wide), 120, '#543f6e') + windows.join('');
  });
  return tile(around, height, [
    flat(
      land(around, height, 150, [
        [1, 46, 0.6],
        [2, 22, 2],
        [5, 6, 1],
      ]),
      '#6b4a75',
    ),
    houses.join(''),
    flat(
      land(around, height, 236, [
        [2, 26, 4],
        [3, 14, 1],
        [7, 4, 2],
      ]),
      '#47385f',
    ),
  ]);
}

const leaves: Tones = ['#35586a', '#27435a'];
const darkLeaves: Tones = ['#2c4a5e', '#213a51'];

function tree(x: number, foot: number, size: number, tones: Tones, between: ReturnType<typeof chance>): string {
  const trunk = moved(shape('-9 0! -6 -70 -8 -130! 8 -130! 6 -70 10 0!'), (dx, dy) => [
    x + dx * size,
    foot + dy * size,
  ]);
  const leafy = (dx: number, dy: number, wide: number, high: number) =>
    solid(crown(x + dx * size, foot + dy * size, wide * size, high * size, between), tones, [14 * size, 12 * size]);
  return flat(trunk, '#2b2846') + leafy(30, -150, 62, 52) + leafy(-28, -162, 66, 58) + leafy(6, -204, 60, 50);
}

/** The school, its trees, swings and a slide. */
export function midground(): string {
  const height = 620;
  const foot = 330;
  const between = chance(23);
  const window = (x: number, y: number, isLit: boolean) =>
    box(x, y, 26, 34, isLit ? '#ffd08e' : '#5d4d7c', 4) + (isLit ? box(x + 12, y, 3, 34, '#c98a72') : '');
  const lit = [2, 3, 9, 12, 17, 18];
  const school = [
    solid(shape('300 330! 300 150! 700 150! 700 330!'), ['#54456f', '#453a62'], [16, 0]),
    solid(shape('284 152! 300 122! 700 122! 716 152!'), ['#6b4a75', '#553e6a'], [0, 8]),
    solid(shape('452 124! 452 74! 500 40! 548 74! 548 124!'), ['#54456f', '#453a62'], [14, 0]),
    disc(500, 88, 19, '#ffe3b8') +
      stroke(
        [
          [500, 88],
          [500, 76],
        ],
        ink,
        3,
      ) +
      stroke(
        [
          [500, 88],
          [508, 92],
        ],
        ink,
        3,
      ),
    Array.from({ length: 24 }, (_, i) =>
      window(322 + (i % 8) * 46, 172 + Math.floor(i / 8) * 50, lit.includes(i)),
    ).join(''),
  ];
  const swings = [
    straight(
      [
        [1180, foot],
        [1204, 190],
        [1228, foot],
      ],
      '#2b2846',
      8,
    ),
    straight(
      [
        [1400, foot],
        [1424, 190],
        [1448, foot],
      ],
      '#2b2846',
      8,
    ),
    straight(
      [
        [1204, 192],
        [1424, 192],
      ],
      '#2b2846',
      8,
    ),
    ...[1256, 1350].map(
      (x) =>
        straight(
          [
            [x, 194],
            [x - 3, 292],
            [x + 23, 292],
            [x + 26, 194],
          ],
          '#2b2846',
          3,
        ) + box(x - 10, 290, 40, 7, '#8c5b7a', 3),
    ),
  ];
  const trees = [
    [90, 1.15],
    [232, 0.9],
    [800, 1.25],
    [930, 0.95],
    [1050, 0.8],
    [1560, 1],
    [1700, 1.3],
    [1850, 0.95],
    [2030, 1.1],
  ] as const;
  return tile(around, height, [
    flat(
      land(around, height, 300, [
        [1, 8, 1],
        [3, 5, 2],
      ]),
      '#2c4a58',
    ),
    school.join(''),
    trees.map(([x, size], i) => tree(x, foot + 8, size, i % 2 ? leaves : darkLeaves, between)).join(''),
    swings.join(''),
    flat(
      land(around, height, foot, [
        [2, 6, 3],
        [5, 3, 1],
      ]),
      '#33595f',
    ),
  ]);
}

/** Where the track begins, from the top of its picture. */
const trackTop = 400;

function lamp(x: number, foot: number): string {
  const head = [x + 46, foot - 268] as const;
  const at = (text: string) => moved(shape(text), (dx, dy) => [head[0] + dx, head[1] + dy]);
  const post: Shape = [
    [x, foot - 4],
    [x, foot - 250, true],
    [x + 12, foot - 280],
    [x + 46, foot - 288],
  ];
  const glow = [
    [104, 0.1],
    [70, 0.14],
    [40, 0.2],
  ] as const;
  return [
    stroke(post, ink, 17),
    stroke(post, '#6d5a8c', 7),
    solid(at('-28 2! -19 -17 0 -25 19 -17 28 2!'), ['#8b76b8', '#5d4d7c'], [6, 4], 5),
    solid(at('-18 4! 18 4! 11 18 0 22 -11 18'), ['#fff0cf', '#ffd08e'], [4, 3], 5),
    solid(
      moved(shape('-16 4! -12 -16! 12 -16! 16 4!'), (dx, dy) => [x + dx, foot + dy]),
      ['#6d5a8c', '#4a3f68'],
      [5, 0],
      5,
    ),
    ...glow.map(([radius, opacity]) => disc(head[0], head[1] + 6, radius, '#ffd9a3', opacity)),
  ].join('');
}

function bench(x: number, foot: number): string {
  const plank = (y: number, wide: number, tones: Tones) =>
    solid(
      moved(shape(`0 0! ${wide} 0! ${wide} 15! 0 15!`), (dx, dy) => [x + dx, y + dy]),
      tones,
      [0, 5],
      5,
    );
  const leg = (dx: number) =>
    stroke(
      [
        [x + dx, foot - 92],
        [x + dx, foot],
      ],
      ink,
      15,
    ) +
    stroke(
      [
        [x + dx, foot - 90],
        [x + dx, foot - 1],
      ],
      '#6d5a8c',
      6,
    );
  const coral: Tones = ['#f08a72', '#c9635f'];
  return (
    leg(26) + leg(194) + plank(foot - 98, 220, coral) + plank(foot - 74, 220, coral) + plank(foot - 42, 220, coral)
  );
}

function goal(x: number, foot: number): string {
  const [wide, high, deep] = [330, 178, 40];
  const frame: Point[] = [
    [x, foot],
    [x, foot - high],
    [x + wide, foot - high],
    [x + wide, foot],
  ];
  const thread = (points: Point[]) => straight(points, '#b9b3cf', 1.8);
  const upright = Array.from({ length: 13 }, (_, i) => {
    const part = i / 12;
    return thread([
      [x + part * wide, foot - high],
      [x + deep + part * (wide - 2 * deep), foot - deep],
    ]);
  });
  const level = Array.from({ length: 7 }, (_, i) => {
    const part = (i + 1) / 7;
    const [inwards, y] = [part * deep, foot - high + part * (high - deep)];
    const post = foot - high + part * high;
    return thread([
      [x, post],
      [x + inwards, y],
      [x + wide - inwards, y],
      [x + wide, post],
    ]);
  });
  return `<g opacity="0.7">${upright.join('')}${level.join('')}</g>${straight(frame, ink, 18)}${straight(frame, '#fff3e0', 9)}`;
}

/** Grass, four lanes, and what stands beside them. */
export function track(): string {
  const height = 720;
  const between = chance(41);
  const lanes = [0, 46, 98, 158].map((y) => box(-10, trackTop + 14 + y, around + 20, 4 + y / 60, '#e3a08b'));
  const flecks = Array.from({ length: 90 }, () => {
    const y = between(trackTop + 26, trackTop + 212);
    const wide = between(8, 26);
    return box(
      Math.round(between(0, around)),
      Math.round(y),
      Math.round(wide),
      3,
      between(0, 1) < 0.5 ? '#a35254' : '#c4716a',
      1.5,
    );
  });
  const tufts = Array.from({ length: 46 }, () => {
    const [x, y] = [between(0, around), between(trackTop - 84, trackTop - 8)];
    return (
      straight(
        [
          [x - 7, y - 9],
          [x, y],
          [x + 1, y - 14],
        ],
        '#5f9a80',
        3,
      ) +
      straight(
        [
          [x, y],
          [x + 8, y - 8],
        ],
        '#5f9a80',
        3,
      )
    );
  });
  return tile(around, height, [
    flat(
      land(around, height, trackTop - 96, [
        [1, 5, 0],
        [4, 3, 1],
      ]),
      '#3f7068',
    ),
    flat(
      land(around, height, trackTop - 58, [
        [2, 5, 2],
        [3, 3, 1],
      ]),
      '#4a8071',
    ),
    tufts.join(''),
    goal(1000, trackTop - 28),
    lamp(1730, trackTop - 22),
    bench(330, trackTop - 10),
    box(-10, trackTop, around + 20, 330, '#b5615d'),
    box(-10, trackTop, around + 20, 7, '#8a464d'),
    flecks.join(''),
    lanes.join(''),
    flat(
      [
        [1466, trackTop + 14, true],
        [1474, trackTop + 14, true],
        [1440, trackTop + 330, true],
        [1424, trackTop + 330, true],
      ],
      '#e3a08b',
    ),
  ]);
}

/** Grass close to the eye, dark, so that words can be read on it. */
export function foreground(): string {
  const height = 210;
  const between = chance(77);
  const blade = (x: number, colour: string) => {
    const [high, lean, wide] = [between(30, 96), between(-26, 30), between(5, 9)];
    const y = 110;
    return flat(
      [
        [x - wide, y + 30, true],
        [x + lean * 0.3 - wide * 0.4, y - high * 0.5],
        [x + lean, y - high, true],
        [x + lean * 0.3 + wide * 0.6, y - high * 0.5],
        [x + wide, y + 30, true],
      ],
      colour,
    );
  };
  const blades = (count: number, colour: string) =>
    Array.from({ length: count }, (_, i) => blade((i * around) / count + between(-9, 9), colour)).join('');
  const flowers = Array.from({ length: 13 }, (_, i) => {
    const [x, y] = [(i + 0.5) * (around / 13) + between(-60, 60), between(44, 84)];
    const colour = ['#e58a7c', '#cfc5e1', '#ffd9a3'][i % 3]!;
    const petals = [0, 72, 144, 216, 288].map((degrees) => {
      const angle = (degrees * Math.PI) / 180;
      return disc(Math.round(x + 8 * Math.sin(angle)), Math.round(y - 8 * Math.cos(angle)), 6.5, colour);
    });
    return (
      stroke(
        [
          [x, y],
          [x + 3, 140],
        ],
        '#1d3f48',
        5,
      ) +
      petals.join('') +
      disc(Math.round(x), Math.round(y), 5, '#7a4a5e')
    );
  });
  return tile(around, height, [
    blades(120, '#24505a'),
    flowers.join(''),
    blades(150, '#1a3d49'),
    flat(
      land(around, height, 112, [
        [2, 6, 0],
        [5, 4, 2],
      ]),
      '#1a3d49',
    ),
  ]);
}
