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
  const height = 285;
  const between = chance(5);
  const houses = Array.from({ length: 26 }, (_, i) => {
    const x = Math.round(700 + i * 37 + between(-8, 8));
    const [wide, high] = [Math.round(between(26, 46)), Math.round(between(24, 84))];
    const lights = Array.from({ length: 3 }, () => {
      const [right, up] = [between(5, wide - 9), between(8, high - 8)].map(Math.round) as [number, number];
      return between(0, 1) < 0.5 ? box(x + right, 212 - up, 4, 5, '#ffcf98') : '';
    });
    return box(x, 212 - high, wide, 120, '#543f6e') + lights.join('');
  });
  return tile(around, height, [
    flat(land(around, height, 150, '1 46 0.6', '2 22 2', '5 6 1'), '#6b4a75'),
    houses.join(''),
    flat(land(around, height, 236, '2 26 4', '3 14 1', '7 4 2'), '#47385f'),
  ]);
}

const leaves: Tones = ['#35586a', '#27435a'];
const darkLeaves: Tones = ['#2c4a5e', '#213a51'];
const shadow = '#2b2846';

/** Moves what is drawn round 0 0. */
const put = (text: string, x: number, y: number, size = 1): Shape =>
  moved(shape(text), (dx, dy) => [x + dx * size, y + dy * size]);

function tree(x: number, foot: number, size: number, tones: Tones, between: ReturnType<typeof chance>): string {
  const leafy = (dx: number, dy: number, wide: number, high: number) =>
    solid(crown(x + dx * size, foot + dy * size, wide * size, high * size, between), tones, [14 * size, 12 * size]);
  return [
    flat(put('-9 0! -6 -70 -8 -130! 8 -130! 6 -70 10 0!', x, foot, size), shadow),
    leafy(30, -150, 62, 52) + leafy(-28, -162, 66, 58) + leafy(6, -204, 60, 50),
  ].join('');
}

function school(): string {
  const wall: Tones = ['#54456f', '#453a62'];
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

const swings = [
  straight('1180 330 1204 190 1228 330', shadow, 8),
  straight('1400 330 1424 190 1448 330', shadow, 8),
  straight('1204 192 1424 192', shadow, 8),
  straight('1256 194 1253 268 1279 268 1282 194', shadow, 3),
  straight('1350 194 1347 268 1373 268 1376 194', shadow, 3),
].join('');

/** The school, its trees and the swings. Their feet are hidden behind the grass of the next layer. */
export function midground(): string {
  const between = chance(23);
  const trees = shape('90 1.15 232 0.9 800 1.25 930 0.95 1050 0.8 1560 1 1700 1.3 1850 0.95 2030 1.1');
  return tile(around, 285, [
    school(),
    trees.map(([x, size], i) => tree(x, 338, size, i % 2 ? leaves : darkLeaves, between)).join(''),
    swings,
  ]);
}

/** Where the track begins, from the top of its picture. */
const trackTop = 366;

function lamp(x: number, foot: number): string {
  const [headX, headY] = [x + 46, foot - 246];
  const post = put('0 -4 0 -228! 12 -258 46 -266', x, foot);
  const glow = shape('92 0.1 64 0.14 38 0.2');
  return [
    stroke(post, ink, 17),
    stroke(post, '#6d5a8c', 7),
    solid(put('-28 2! -19 -17 0 -25 19 -17 28 2!', headX, headY), ['#8b76b8', '#5d4d7c'], [6, 4], 5),
    solid(put('-18 4! 18 4! 11 18 0 22 -11 18', headX, headY), ['#fff0cf', '#ffd08e'], [4, 3], 5),
    solid(put('-16 4! -12 -16! 12 -16! 16 4!', x, foot), ['#6d5a8c', '#4a3f68'], [5, 0], 5),
    ...glow.map(([radius, opacity]) => disc(headX, headY + 6, radius, '#ffd9a3', opacity)),
  ].join('');
}

function bench(x: number, foot: number): string {
  const leg = (at: number) =>
    straight(`${at} ${foot - 92} ${at} ${foot}`, ink, 15) +
    straight(`${at} ${foot - 90} ${at} ${foot - 1}`, '#6d5a8c', 6);
  const planks = [98, 74, 42].map((up) =>
    solid(put('0 0! 220 0! 220 15! 0 15!', x, foot - up), ['#f08a72', '#c9635f'], [0, 5], 5),
  );
  return leg(x + 26) + leg(x + 194) + planks.join('');
}

function goal(x: number, foot: number): string {
  const [wide, high, deep] = [330, 178, 40];
  const top = foot - high;
  const thread = (points: (readonly [number, number])[]) =>
    straight(
      points.map(([right, down]) => `${Math.round(x + right)} ${Math.round(top + down)}`).join(' '),
      '#b9b3cf',
      1.8,
    );
  const upright = Array.from({ length: 13 }, (_, i) => {
    const part = i / 12;
    return thread([
      [part * wide, 0],
      [deep + part * (wide - 2 * deep), high - deep],
    ]);
  });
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
  const frame = `${x} ${foot} ${x} ${top} ${x + wide} ${top} ${x + wide} ${foot}`;
  return `<g opacity="0.7">${upright.join('')}${level.join('')}</g>${straight(frame, ink, 18)}${straight(frame, '#fff3e0', 9)}`;
}

/** Grass, the lanes, and what stands beside them. */
export function track(): string {
  const height = 606;
  const between = chance(41);
  const chalk = '#e3a08b';
  const lanes = [0, 46, 98, 158].map((down) => box(-10, trackTop + 14 + down, around + 20, 4 + down / 60, chalk));
  const flecks = Array.from({ length: 90 }, () => {
    const [x, y, wide] = [between(0, around), between(trackTop + 26, trackTop + 212), between(8, 26)].map(Math.round);
    return box(x!, y!, wide!, 3, between(0, 1) < 0.5 ? '#a35254' : '#c4716a', 1.5);
  });
  const tufts = Array.from({ length: 46 }, () => {
    const [x, y] = [between(0, around), between(trackTop - 84, trackTop - 8)].map(Math.round) as [number, number];
    return straight(`${x - 7} ${y - 9} ${x} ${y} ${x + 1} ${y - 14} ${x} ${y} ${x + 8} ${y - 8}`, '#5f9a80', 3);
  });
  return tile(around, height, [
    flat(land(around, height, trackTop - 96, '1 5 0', '4 3 1'), '#3f7068'),
    flat(land(around, height, trackTop - 58, '2 5 2', '3 3 1'), '#4a8071'),
    tufts.join(''),
    goal(1000, trackTop - 28),
    lamp(1730, trackTop - 22),
    bench(330, trackTop - 10),
    box(-10, trackTop, around + 20, 250, '#b5615d'),
    box(-10, trackTop, around + 20, 7, '#8a464d'),
    flecks.join(''),
    lanes.join(''),
    flat(put('0 14! 8 14! -23 250! -38 250!', 1466, trackTop), chalk),
  ]);
}

/** Grass close to the eye. The page goes on with its dark colour below, where words are to be read. */
export function foreground(): string {
  const height = 126;
  const between = chance(77);
  const dark = '#1a3d49';
  const blades = (count: number, colour: string) =>
    Array.from({ length: count }, (_, i) => {
      const x = (i * around) / count + between(-9, 9);
      const [high, lean, wide] = [between(30, 96), between(-26, 30), between(5, 9)];
      const bent = lean * 0.3;
      return flat(
        put(
          `${-wide} 30! ${bent - wide * 0.4} ${-high / 2} ${lean} ${-high}! ${bent + wide * 0.6} ${-high / 2} ${wide} 30!`,
          x,
          110,
        ),
        colour,
      );
    }).join('');
  const flowers = Array.from({ length: 13 }, (_, i) => {
    const x = Math.round((i + 0.5) * (around / 13) + between(-60, 60));
    const y = Math.round(between(44, 84));
    const petals = shape('0 -8 8 -2 5 7 -5 7 -8 -2').map(([right, down]) =>
      disc(x + right, y + down, 6.5, ['#e58a7c', '#cfc5e1', '#ffd9a3'][i % 3]!),
    );
    return straight(`${x} ${y} ${x + 3} 140`, '#1d3f48', 5) + petals.join('') + disc(x, y, 5, '#7a4a5e');
  });
  return tile(around, height, [
    blades(120, '#24505a'),
    flowers.join(''),
    blades(150, dark),
    flat(land(around, height, 112, '2 6 0', '5 4 2'), dark),
  ]);
}
