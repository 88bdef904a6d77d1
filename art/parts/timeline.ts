import { characterFaces } from '../../src/shared/characterResources/faces.ts';
import type { CharacterId } from '../../src/shared/values.ts';
import { type BodyPose, type FaceSketch, type Pose, restingBody, spelt } from '../pose.ts';
import { characters, draw } from '../rig.ts';
import { restingFace } from './face.ts';
import { follow } from './follow.ts';

const eases = {
  /** Gathers speed. */
  in: (t: number) => t * t,
  /** Comes to rest. */
  out: (t: number) => 1 - (1 - t) ** 3,
  /** Shoots past its goal and comes back. */
  over: (t: number) => 1 + 2.7 * (t - 1) ** 3 + 1.7 * (t - 1) ** 2,
  /** Keeps the old value until the key, then jumps. */
  cut: () => 0,
};
type Ease = keyof typeof eases;

/**
 * A time, the changes of the pose at that time, and how they are reached. Without an ease, a number moves smoothly
 * through its keys and stops only where it turns back.
 */
export type Key<Part> = readonly [at: number, change: Partial<Part>, ease?: Ease];

/** An animation. It starts from the resting pose and returns to it, without keys for that. */
export interface Clip {
  length: number;
  body: readonly Key<BodyPose>[];
  face: readonly Key<FaceSketch>[];
  /** Time of the pose that is used as a still picture. */
  still?: number;
  /** Repeats without the resting pose: the last key leads to the first. */
  loop?: boolean;
  /** Shortest time for a drawing, in milliseconds. Few drawings keep an idle pet cheap. */
  slow?: number;
  /** Number of drawings, all equally long. By default there is one for every visible movement. */
  count?: number;
  /** Fields of the pose that stay the same in the whole clip. */
  pose?: Pose;
}

export interface Drawing {
  svg: string;
  ms: number;
}

/** The grid of all times, the shortest drawing, and how long the resting pose stands at the end. */
const step = 10;
const shortest = 20;
const ending = 60;

/** Whether a movement, in pixels of the page, is worth a drawing of its own after so many milliseconds. */
const worthDrawing = (moved: number, lasted: number) => moved > (lasted < 30 ? 50 : 3);

interface Stop {
  at: number;
  value: number;
  ease: Ease | undefined;
}

/** The value of a number at a time between its stops. */
function travel(stops: readonly Stop[], time: number): number {
  const i = stops.findLastIndex(({ at }) => at <= time);
  const [from, to] = [stops[i]!, stops[i + 1]];
  if (!to) return from.value;
  const span = to.at - from.at;
  const t = (time - from.at) / span;
  if (to.ease) return from.value + (to.value - from.value) * eases[to.ease](t);
  const slope = (a?: Stop, b?: Stop) => (a && b && !b.ease ? (b.value - a.value) / (b.at - a.at) : 0);
  /** The speed in passing a stop: none where the number turns or rests. */
  const passing = (before: number, after: number) => (before * after > 0 ? (2 * before * after) / (before + after) : 0);
  const start = passing(slope(stops[i - 1], from), slope(from, to)) * span;
  const end = passing(slope(from, to), slope(to, stops[i + 2])) * span;
  const rest = 1 - t;
  return (from.value * (1 + 2 * t) + start * t) * rest ** 2 + (to.value * (3 - 2 * t) - end * rest) * t ** 2;
}

type Posture = Record<string, number | boolean | string | readonly number[]>;

/** Returns a function for the posture at any time, from the keys of a body or a face. */
function track<Part extends Posture>(rest: Part, keys: readonly Key<Part>[], { length, loop }: Clip) {
  const poses: { at: number; pose: Part; ease?: Ease | undefined; mouth?: boolean }[] = loop
    ? []
    : [{ at: 0, pose: rest }];
  for (const [at, change, ease] of keys) {
    poses.push({ at, pose: { ...(poses.at(-1)?.pose ?? rest), ...change }, ease, mouth: 'mouth' in change });
  }
  poses.push({ at: loop ? length : length - ending, pose: poses[0]?.pose ?? rest });

  const courses = Object.entries(rest).map(([name, value]) => {
    const stops = (pick: (value: Posture[string]) => unknown) =>
      poses.map(({ at, pose, ease, mouth }): Stop => {
        // The shape of the mouth changes at once, so its size and place must not glide.
        return { at, value: Number(pick(pose[name]!)), ease: mouth && name.startsWith('mouth') ? 'cut' : ease };
      });
    if (typeof value === 'number') {
      const course = stops((each) => each);
      return [name, (time: number) => travel(course, time)] as const;
    }
    if (typeof value === 'object') {
      const course = value.map((_, axis) => stops((each) => (typeof each === 'object' ? each[axis] : 0)));
      return [name, (time: number) => course.map((each) => travel(each, time))] as const;
    }
    return [name, (time: number) => poses.findLast(({ at }) => at <= time)?.pose[name]] as const;
  });
  return (time: number) => Object.fromEntries(courses.map(([name, at]) => [name, at(time)])) as Part;
}

/** The poses of a clip at every step of the grid. */
function poses(id: CharacterId, clip: Clip) {
  const body = track(restingBody, clip.body, clip);
  const faceKeys = clip.face.map(([at, change, ease]) => [at, spelt(change), ease] as const);
  const face = track(restingFace(characterFaces[id]), faceKeys, clip);
  const count = clip.length / step + (clip.loop ? 0 : 1);
  const grid = Array.from({ length: count }, (_, i) => ({ ...body(i * step), face: face(i * step), ...clip.pose }));
  return follow(characters[id], grid, step / 1000, clip.loop ?? false);
}

export const stillOf = (id: CharacterId, clip: Clip): Pose => poses(id, clip)[(clip.still ?? 0) / step]!;

/** How far two drawings are apart: the largest difference between their numbers. */
function apart(a: string, b: string): number {
  const [from, to] = [a.split(/(-?\d+\.?\d*)/), b.split(/(-?\d+\.?\d*)/)];
  if (from.length !== to.length) return Number.POSITIVE_INFINITY;
  return from.reduce((most, part, i) => {
    const other = to[i]!;
    if (part === other) return most;
    return i % 2 ? Math.max(most, Math.abs(Number(part) - Number(other))) : Number.POSITIVE_INFINITY;
  }, 0);
}

export function drawings(id: CharacterId, clip: Clip): Drawing[] {
  const { length, count, pose, slow = shortest } = clip;
  const grid = poses(id, clip);
  const at = (time: number) => draw(id, grid[time / step]);
  if (count) return Array.from({ length: count }, (_, i) => ({ svg: at((i * length) / count), ms: length / count }));

  const end = length - ending;
  const resting = draw(id, pose);
  const shown = [{ svg: resting, from: 0 }];
  for (let now = slow; now <= end - slow; now += step) {
    const last = shown.at(-1)!;
    if (now - last.from < slow) continue;
    const svg = at(now);
    if (worthDrawing(apart(last.svg, svg), now - last.from)) shown.push({ svg, from: now });
  }
  shown.push({ svg: resting, from: end });
  return shown.map(({ svg, from }, i) => ({ svg, ms: (shown[i + 1]?.from ?? length) - from }));
}
