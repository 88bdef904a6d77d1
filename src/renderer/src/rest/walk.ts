import type { Clock } from '../../../shared/clock.ts';
import type { Off } from '../../../shared/emitter.ts';
import { Live } from '../kit/live.ts';

/** Often enough for slow moves. In a window 1080 high the near layers then take whole pixels, and as many every time. */
const stepMs = 50;

/** Milliseconds since the walk began. */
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
 * The playground from back to front: how long each layer takes for the length of its picture, and how large that is and
 * how high it stands in a window 1080 high. What a nearer layer hides is not in the picture.
 */
export const layers = {
  distant: { periodMs: 240_000, length: 2400, height: 112, raised: 252 },
  midground: { periodMs: 90_000, length: 2700, height: 112, raised: 252 },
  track: { periodMs: 30_000, length: 1800, height: 252, raised: 112 },
  foreground: { periodMs: 18_000, length: 1800, height: 64, raised: 112 },
} as const;
export type LayerName = keyof typeof layers;

/** Nothing moves above it, in a window 1080 high. */
export const groundHeight = 364;

/** The way that a layer has gone to the left, within the length of its picture and in whole pixels. */
export function scrolled(layer: LayerName, elapsedMs: number, length: number): number {
  const { periodMs } = layers[layer];
  // In this order it is exact where whole pixels come out.
  return Math.floor(((elapsedMs % periodMs) * length) / periodMs);
}

const hopMs = 1100;
/** The part of a hop that is spent on the ground. */
const restPart = 0.36;

export interface Hop {
  /** Above the ground, 0 to 1. */
  up: number;
  /** On the ground it goes with the track, in the air it catches up: -1 to 1. */
  forward: number;
  /** Flat when it lands and before it leaps, long in the air. */
  stretch: number;
}

export const standing: Hop = { up: 0, forward: 0, stretch: 0 };

/** Both hop in turn. */
export function hopAt(elapsedMs: number, isSecond: boolean): Hop {
  const turn = (elapsedMs / hopMs + (isSecond ? 0.5 : 0)) % 1;
  if (turn < restPart) {
    const part = turn / restPart;
    return { up: 0, forward: 1 - 2 * part, stretch: -Math.sin(Math.PI * part) };
  }
  const part = (turn - restPart) / (1 - restPart);
  return { up: 4 * part * (1 - part), forward: 2 * part - 1, stretch: 0.5 * Math.sin(Math.PI * part) };
}

/** How far a hop leads from its middle, in a window 1080 high: as far as the track moves meanwhile. */
export const hopReach = ((layers.track.length / layers.track.periodMs) * hopMs * restPart) / 2;
