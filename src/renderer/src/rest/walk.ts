import type { Clock } from '../../../shared/clock.ts';
import type { Off } from '../../../shared/emitter.ts';
import { Live } from '../kit/live.ts';

/** Smooth enough. At a height of 1080 pixels the near layers move by whole pixels, the same number each time. */
const stepMs = 50;

export class WalkTime extends Live<number> {
  readonly #clock: Clock;
  readonly #began: number;

  constructor(clock: Clock, elapsedMs: number) {
    super(elapsedMs);
    this.#clock = clock;
    this.#began = clock.now() - elapsedMs;
  }

  start(): Off {
    return this.#clock.every(stepMs, () =>
      this.become(Math.round((this.#clock.now() - this.#began) / stepMs) * stepMs),
    );
  }
}

/**
 * The layers of the playground, from back to front, for a window with a height of 1080 pixels: the time in which a
 * layer moves by the length of its picture, the picture's size, and its height above the lower edge. Parts that nearer
 * layers hide are cut off.
 */
export const layers = {
  distant: { periodMs: 240_000, length: 2400, height: 112, raised: 252 },
  midground: { periodMs: 90_000, length: 2700, height: 112, raised: 252 },
  track: { periodMs: 30_000, length: 1800, height: 252, raised: 112 },
  foreground: { periodMs: 18_000, length: 1800, height: 64, raised: 112 },
} as const;
export type LayerName = keyof typeof layers;

/** The highest point of the moving layers, for the same window. */
export const groundHeight = 364;

/** How far a layer has moved to the left, in whole pixels, modulo the length of its picture. */
export function scrolled(layer: LayerName, elapsedMs: number, length: number): number {
  const { periodMs } = layers[layer];
  // Multiplied before divided: exact where the result is a whole pixel.
  return Math.floor(((elapsedMs % periodMs) * length) / periodMs);
}

const hopMs = 1100;
/** The share of a hop that is spent on the ground. */
const restPart = 0.36;

export interface Hop {
  /** Height above the ground, 0 to 1. */
  up: number;
  /** From -1 to 1. On the ground the character moves back with the track, in the air it catches up. */
  forward: number;
  /** Negative when squashed (on the ground), positive when stretched (in the air). */
  stretch: number;
}

export const standing: Hop = { up: 0, forward: 0, stretch: 0 };

/** The two characters hop alternately. */
export function hopAt(elapsedMs: number, isSecond: boolean): Hop {
  const turn = (elapsedMs / hopMs + (isSecond ? 0.5 : 0)) % 1;
  if (turn < restPart) {
    const part = turn / restPart;
    return { up: 0, forward: 1 - 2 * part, stretch: -Math.sin(Math.PI * part) };
  }
  const part = (turn - restPart) / (1 - restPart);
  return { up: 4 * part * (1 - part), forward: 2 * part - 1, stretch: 0.5 * Math.sin(Math.PI * part) };
}

/** The largest value of `forward` in pixels: half of what the track moves during the time on the ground. */
export const hopReach = ((layers.track.length / layers.track.periodMs) * hopMs * restPart) / 2;
