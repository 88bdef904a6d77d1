/*
 * Draws a school's sports ground at dusk as five separate layers, from the sky to the grass in
 * front. Each exported function builds one layer: it places its things with numbers from its own
 * `chance`, then joins them from back to front into a `picture` or a `tile`. Things drawn round
 * their own origin are brought to their place by `put`, which shifts the points, or by `away`,
 * which wraps finished SVG in a transform. The layers share no state, only colours and the width
 * `around`.
 */
import { moved, type Shape, shape } from '../parts/shapes.ts';
import type { Tones } from '../pen.ts';
import { box, chance, crown, disc, flat, ink, land, picture, solid, straight, stroke, tile } from './brush.ts';

/**
 * A school's sports ground when everybody has gone home. All pictures are measured for a window 1080 high. All that
 * moves lies in one low band, since each of its rows is drawn anew at every step; the sky above rests.
 */

/** Width after which the near layers repeat. */
const around = 1800;

/** The evening round a low sun, in flat rings like the ground behind the two on the README's picture. */
export function sky(): string {
  const [width, height] = [3840, 3240];
  // The sun stands at 2836, two units above the level of the hills at the end of the picture. They
  // are drawn over the rings and hide the lower part.
  const sun = [2240, height - 404] as const;
  // Radius and colour, from the widest ring to the sun itself. The order matters: each disc is
  // filled, so a larger one drawn later would cover those before it.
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
    // Keeps the rings up to 640 free of stars, with 60 to spare, so fewer than 220 may appear.
    // Sizes are rounded to tenths, from 1 to 2.6.
    return far < 700 ? '' : disc(Math.round(x), Math.round(y), Math.round(between(10, 26)) / 10, '#ffefd9', 0.75);
  });
  // The outline is scaled first and then shifted, so x and y stay the cloud's own place whatever
  // its size. The colours follow the light: the cloud at 2420, nearest to the sun, is the palest.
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
      cloud(1530, height - 640, 1.25, '#6a4773'),
      cloud(1830, height - 530, 0.8, '#9a6379'),
      cloud(2700, height - 700, 1.5, '#64446f'),
      cloud(2420, height - 560, 0.7, '#c98480'),
      cloud(1180, height - 520, 1.1, '#584070'),
      cloud(3280, height - 570, 1.2, '#553e6f'),
      flat(land(width, height, height - 402, '3 20 2', '5 12 0.4', '11 6 1'), '#74507a'),
    ].join(''),
  );
}

/** Hills, and the town where lights go on. */
export function distant(): string {
  const [length, height] = [2400, 112];
  const between = chance(5);
  const houses = Array.from({ length: 34 }, (_, i) => {
    // Houses begin about 21 apart but are up to 27 wide, so neighbours can overlap and form a
    // closed row. With 34 of them the town lies between about 895 and 1625, clear of both ends of
    // the tile.
    const x = Math.round(900 + i * 21 + between(-5, 5));
    const [wide, high] = [Math.round(between(15, 27)), Math.round(between(12, 40))];
    const lights = Array.from({ length: 3 }, () => {
      // Keeps a light inside its house. In the narrowest, 15 wide, it begins between 3 and 9 and
      // is 3 wide, so at least 3 remain on the right.
      const [right, up] = [between(3, wide - 6), between(5, high - 5)].map(Math.round) as [number, number];
      return between(0, 1) < 0.5 ? box(x + right, 76 - up, 3, 4, '#ffcf98') : '';
    });
    // The box is 60 deep whatever the height of the house, so its foot lies at 136 - `high`,
    // between 96 and 124, and the nearer hill is drawn over it. The lights go with their own
    // house, so that the next one can cover them too.
    return box(x, 76 - high, wide, 60, '#543f6e') + lights.join('');
  });
  return tile(length, height, [
    flat(land(length, height, 42, '1 16 0.6', '2 11 2', '5 4 1'), '#654672'),
    houses.join(''),
    flat(land(length, height, 84, '2 14 4', '3 8 1', '7 3 2'), '#47385f'),
  ]);
}

const leaves: Tones = ['#35586a', '#27435a'];
const darkLeaves: Tones = ['#2c4a5e', '#213a51'];
const shadow = '#2b2846';

/** Moves what is drawn round 0 0. */
const put = (text: string, x: number, y: number, size = 1): Shape =>
  moved(shape(text), (dx, dy) => [x + dx * size, y + dy * size]);

function tree(x: number, foot: number, size: number, tones: Tones, between: ReturnType<typeof chance>): string {
  // Offsets and radii are given for a tree of size 1, with negative `dy` above the foot. At size
  // 0.42 and foot 112, the centre of the top crown lies at 112 - 204 × 0.42, about 26.
  const leafy = (dx: number, dy: number, wide: number, high: number) =>
    solid(crown(x + dx * size, foot + dy * size, wide * size, high * size, between), tones, [14 * size, 12 * size]);
  return [
    flat(put('-9 0! -6 -70 -8 -130! 8 -130! 6 -70 10 0!', x, foot, size), shadow),
    leafy(30, -150, 62, 52) + leafy(-28, -162, 66, 58) + leafy(6, -204, 60, 50),
  ].join('');
}

function school(): string {
  const wall: Tones = ['#54456f', '#453a62'];
  // Indices into the 24 windows, counted row by row with eight in each. Window 9 is the second one
  // in the second row, at 368 and 222.
  const lit = [2, 3, 9, 12, 17, 18];
  const windows = Array.from({ length: 24 }, (_, i) => {
    const [x, y] = [322 + (i % 8) * 46, 172 + Math.floor(i / 8) * 50];
    return lit.includes(i)
      ? box(x, y, 26, 34, '#ffd08e', 4) + box(x + 12, y, 3, 34, '#c98a72')
      : box(x, y, 26, 34, '#5d4d7c', 4);
  });
  return [
    solid(shape('300 330! 300 150! 700 150! 700 330!'), wall, [16, 0]),
    solid(shape('284 152! 300 122! 700 122! 716 152!'), ['#6b4a75', '#553e6a'], [0, 8]),
    solid(shape('452 124! 452 74! 500 40! 548 74! 548 124!'), wall, [14, 0]),
    disc(500, 88, 19, '#ffe3b8') + straight('500 76 500 88 508 92', ink, 3),
    ...windows,
  ].join('');
}

/**
 * Two pairs of legs, the beam across them, then two seats. Each seat is one line that runs down a
 * rope, along the board and up the other rope.
 */
const swings = [
  straight('1180 330 1204 190 1228 330', shadow, 8),
  straight('1400 330 1424 190 1448 330', shadow, 8),
  straight('1204 192 1424 192', shadow, 8),
  straight('1256 194 1253 268 1279 268 1282 194', shadow, 3),
  straight('1350 194 1347 268 1373 268 1376 194', shadow, 3),
].join('');

/** Things that are drawn large, further away. */
const away = (drawing: string, x: number, y: number, size: number): string =>
  `<g transform="translate(${x} ${y}) scale(${size})">${drawing}</g>`;

/** The school, its trees and the swings. Their feet are hidden behind the grass of the next layer. */
export function midground(): string {
  const [length, height] = [2700, 112];
  const between = chance(23);
  // Pairs of place and size. The gaps are deliberate room: the school covers about 308 to 472,
  // between the trees at 236 and 520, and the swings about 1648 to 1750, between those at 1530 and
  // 1790. Moving either means moving trees as well.
  const trees = shape(
    [
      '60 0.37 150 0.29 236 0.4 520 0.33 640 0.41 716 0.3 1130 0.35 1216 0.42 1300 0.31',
      '1530 0.39 1790 0.32 1870 0.41 1950 0.28 2240 0.37 2320 0.31 2560 0.42 2630 0.33',
    ].join(' '),
  );
  // The scaled feet reach the lower end of the tile: the school's 330 becomes 330 × 0.38 - 12,
  // about 113, and that of the swings about 109.
  return tile(length, height, [
    away(school(), 200, -12, 0.38),
    trees.map(([x, size], i) => tree(x, height, size, i % 2 ? leaves : darkLeaves, between)).join(''),
    away(swings, 1200, -16, 0.38),
  ]);
}

/** Where the track begins, from the top of its picture. */
const trackTop = 140;

/** Beside the track. They stand on 0 0. */
const lamp = [
  stroke(shape('0 -4 0 -228! 12 -258 46 -266'), ink, 17),
  stroke(shape('0 -4 0 -228! 12 -258 46 -266'), '#6d5a8c', 7),
  solid(shape('18 -244! 27 -263 46 -271 65 -263 74 -244!'), ['#8b76b8', '#5d4d7c'], [6, 4], 5),
  solid(shape('28 -242! 64 -242! 57 -228 46 -224 35 -228'), ['#fff0cf', '#ffd08e'], [4, 3], 5),
  solid(shape('-16 4! -12 -16! 12 -16! 16 4!'), ['#6d5a8c', '#4a3f68'], [5, 0], 5),
  ...shape('70 0.1 52 0.14 34 0.2').map(([radius, opacity]) => disc(46, -240, radius, '#ffd9a3', opacity)),
].join('');

/**
 * Legs are drawn twice, 15 wide in ink and then 6 wide in colour, which leaves an outline of 4.5
 * on both sides. The boards follow and cover the legs; their upper edges are 98, 74 and 42 above
 * the ground.
 */
const bench = [
  ...[26, 194].map((x) => straight(`${x} -92 ${x} 0`, ink, 15) + straight(`${x} -90 ${x} -1`, '#6d5a8c', 6)),
  ...[98, 74, 42].map((up) => solid(put('0 0! 220 0! 220 15! 0 15!', 0, -up), ['#f08a72', '#c9635f'], [0, 5], 5)),
].join('');

function goal(): string {
  const [wide, high, deep] = [330, 178, 40];
  // Takes heights measured down from the crossbar and turns them into heights above the ground,
  // where 0 is the foot of the posts and the bar lies at -178.
  const thread = (points: (readonly [number, number])[]) =>
    straight(points.map(([x, down]) => `${Math.round(x)} ${Math.round(down - high)}`).join(' '), '#b9b3cf', 1.8);
  // Threads from the crossbar down to the back of the net, which is 40 narrower on either side and
  // ends 40 above the feet. The first runs from (0, 0) to (40, 138), the middle one straight down
  // at 165.
  const upright = Array.from({ length: 13 }, (_, i) => {
    const part = i / 12;
    return thread([
      [part * wide, 0],
      [deep + part * (wide - 2 * deep), high - deep],
    ]);
  });
  // Threads from post to post round the back. Their corners lie on the outermost upright threads,
  // since both use the same share of `deep` and of `high - deep`. The count starts at 1 / 7
  // because the crossbar already closes the top.
  const level = Array.from({ length: 7 }, (_, i) => {
    const part = (i + 1) / 7;
    const [inwards, down] = [part * deep, part * (high - deep)];
    return thread([
      [0, part * high],
      [inwards, down],
      [wide - inwards, down],
      [wide, part * high],
    ]);
  });
  const frame = `0 0 0 ${-high} ${wide} ${-high} ${wide} 0`;
  // The frame comes last and hides the ends of the threads on the posts and the bar.
  return `<g opacity="0.7">${upright.join('')}${level.join('')}</g>${straight(frame, ink, 18)}${straight(frame, '#fff3e0', 9)}`;
}

/** Grass, the lanes, and what stands beside them. */
export function track(): string {
  const height = 252;
  const between = chance(41);
  const chalk = '#e3a08b';
  // Distances of 22, 28 and 34 and widths growing from about 3.2 to 5 make the lanes look nearer
  // towards the eye. They overrun the tile by 10 at both ends, as the track does, so that no gap
  // shows where it repeats.
  const lanes = [8, 30, 58, 92].map((down) => box(-10, trackTop + down, around + 20, 3 + down / 46, chalk));
  const flecks = Array.from({ length: 70 }, () => {
    const [x, y, wide] = [between(0, around), between(trackTop + 14, trackTop + 108), between(6, 20)].map(Math.round);
    return box(x!, y!, wide!, 2, between(0, 1) < 0.5 ? '#a35254' : '#c4716a', 1);
  });
  const tufts = Array.from({ length: 44 }, () => {
    const [x, y] = [between(0, around), between(trackTop - 30, trackTop - 4)].map(Math.round) as [number, number];
    // Three blades in one line, which goes back to the root at x, y after each tip.
    return straight(`${x - 5} ${y - 6} ${x} ${y} ${x + 1} ${y - 9} ${x} ${y} ${x + 5} ${y - 5}`, '#5f9a80', 2);
  });
  // Goal, lamp and bench stand on 126, 131 and 134, just above the track at 140. The slanting mark
  // at 1690 begins on the first lane, at 148, and widens from 6 to 10 on its way down.
  return tile(around, height, [
    flat(land(around, height, trackTop - 40, '1 3 0', '4 2 1'), '#3f7068'),
    flat(land(around, height, trackTop - 24, '2 3 2', '3 2 1'), '#4a8071'),
    tufts.join(''),
    away(goal(), 1300, trackTop - 14, 0.57),
    away(lamp, 215, trackTop - 9, 0.38),
    away(bench, 570, trackTop - 6, 0.58),
    box(-10, trackTop, around + 20, height, '#b5615d'),
    box(-10, trackTop, around + 20, 5, '#8a464d'),
    flecks.join(''),
    lanes.join(''),
    flat(put('0 8! 6 8! -12 112! -22 112!', 1690, trackTop), chalk),
  ]);
}

/** Grass close to the eye. The page goes on with its dark colour below, where words are to be read. */
export function foreground(): string {
  const height = 64;
  const between = chance(77);
  const dark = '#1a3d49';
  const blades = (count: number, colour: string) =>
    Array.from({ length: count }, (_, i) => {
      // Even steps with a small shift keep the grass dense without bare patches: 150 blades stand
      // 12 apart, 190 about 9.5, each moved by up to 6.
      const x = (i * around) / count + between(-6, 6);
      const [high, lean, wide] = [between(18, 50), between(-15, 18), between(3, 5.5)];
      const bent = lean * 0.3;
      return flat(
        put(
          `${-wide} 20! ${bent - wide * 0.4} ${-high / 2} ${lean} ${-high}! ${bent + wide * 0.6} ${-high / 2} ${wide} 20!`,
          x,
          54,
        ),
        colour,
      );
    }).join('');
  const flowers = Array.from({ length: 13 }, (_, i) => {
    // One flower for each thirteenth of the width, about 138, moved by up to 50. Neighbours
    // therefore stay at least 38 apart, and the outer ones keep clear of the ends.
    const x = Math.round((i + 0.5) * (around / 13) + between(-50, 50));
    const y = Math.round(between(18, 38));
    const petals = shape('0 -5 5 -1 3 4.5 -3 4.5 -5 -1').map(([right, down]) =>
      disc(x + right, y + down, 4, ['#e58a7c', '#cfc5e1', '#ffd9a3'][i % 3]!),
    );
    return straight(`${x} ${y} ${x + 2} 70`, '#1d3f48', 3) + petals.join('') + disc(x, y, 3, '#7a4a5e');
  });
  // The flowers lie between the two rows of blades, so the dark ones in front hide parts of their
  // stems. Stems and blades reach below 64, so their lower ends are out of sight.
  return tile(around, height, [
    blades(150, '#24505a'),
    flowers.join(''),
    blades(190, dark),
    flat(land(around, height, 56, '2 3 0', '5 2 2'), dark),
  ]);
}
