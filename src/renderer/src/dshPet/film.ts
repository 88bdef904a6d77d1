/*
 * Turns the pet's activity into a row and a frame of the sprite sheet, driven by the clock. `play`
 * takes the whole scene each time and works out what changed: another activity or change picks a
 * strip, another pace or stillness restarts only the frames. Two timers run side by side, one
 * stepping the frames and one moving on from a strip that plays once, and each is stopped before
 * it is set again.
 */
import type { Clock } from '../../../shared/clock.ts';
import { type Off, together } from '../../../shared/emitter.ts';
import { Live } from '../kit/live.ts';
import { isFresh, type Transition } from './overlayStatus.ts';
import type { ActivityLevel } from './preferences.ts';

interface Strip {
  row: number;
  frames: number;
  /** The strip plays once, and this one follows. */
  next?: string;
}

const idle: Strip = { row: 0, frames: 6 };
const animationRows = new Map<string, Strip>([
  ['idle', idle],
  ['received', { row: 3, frames: 4, next: 'working' }],
  ['working', { row: 8, frames: 6 }],
  ['tooling', { row: 7, frames: 6 }],
  ['recovering', { row: 8, frames: 6, next: 'working' }],
  ['completed', { row: 4, frames: 5, next: 'idle' }],
  ['failed', { row: 5, frames: 8, next: 'idle' }],
  ['cancelled', { row: 6, frames: 6, next: 'idle' }],
  ['running', { row: 7, frames: 6 }],
  ['ready', { row: 4, frames: 5, next: 'idle' }],
  ['blocked', { row: 5, frames: 8, next: 'idle' }],
  ['needs_input', { row: 6, frames: 6 }],
]);
/**
 * An activity without a strip of its own, perhaps from a newer observer, shows `idle`.
 */
const stripFor = (activity: string) => animationRows.get(activity) ?? idle;

const frameTimes: Readonly<Record<ActivityLevel, number>> = { quiet: 260, standard: 180, lively: 140 };

export interface Scene {
  activity: string;
  /** The change that led to the activity. */
  transition: Transition | undefined;
  /** The observer reports changes, so a strip that plays once does so only after a fresh one. */
  isStrict: boolean;
  level: ActivityLevel;
  isStill: boolean;
}

/** Picks the frame of the sprite sheet that the small pet shows. */
export class Film extends Live<{ row: number; frame: number }> {
  readonly #clock: Clock;
  #scene: Scene | undefined;
  #shown = '';
  #stopFrames: Off = () => {};
  #cancelNextStrip: Off = () => {};

  constructor(clock: Clock) {
    super({ row: 0, frame: 0 });
    this.#clock = clock;
  }

  start(): Off {
    if (this.#scene) this.#startFrames();
    return together(
      () => this.#stopFrames(),
      () => this.#cancelNextStrip(),
    );
  }

  play(scene: Scene): void {
    const before = this.#scene;
    // Transitions are compared by id, because a new status brings a new object for the same
    // change.
    const isSame =
      before?.activity === scene.activity &&
      before.transition?.id === scene.transition?.id &&
      before.isStrict === scene.isStrict &&
      before.level === scene.level;
    const isSameMotion = before?.isStill === scene.isStill && before.level === scene.level;
    this.#scene = scene;
    // The strip comes first, since the frames are counted for the one shown.
    if (!isSame) this.#chooseStrip(scene);
    if (!isSameMotion) this.#startFrames();
  }

  #chooseStrip({ activity, transition, isStrict, level }: Scene): void {
    this.#cancelNextStrip();
    const { next, frames } = stripFor(activity);
    const isNews = transition !== undefined && isFresh(transition, this.#clock.now());
    // In a strict scene a stale change, or none, goes straight to the strip that follows.
    const isOver = next !== undefined && isStrict && !isNews;
    this.#show(isOver ? next : activity);
    if (next === undefined || isOver) return;
    // For `completed` at the standard pace this is 5 * 180 = 900 ms, one full pass.
    this.#cancelNextStrip = this.#clock.after(frames * frameTimes[level], () => this.#show(next));
  }

  #show(activity: string): void {
    // A strip that is already on show runs on instead of jumping back to its first frame.
    if (activity === this.#shown) return;
    this.#shown = activity;
    this.become({ row: stripFor(activity).row, frame: 0 });
    this.#startFrames();
  }

  #startFrames(): void {
    this.#stopFrames();
    const { isStill = true, level = 'standard' } = this.#scene ?? {};
    const { row, frames } = stripFor(this.#shown);
    if (isStill || frames < 2) {
      this.become({ row, frame: 0 });
      return;
    }
    // Counts on from the current frame, so a new pace does not restart the strip.
    this.#stopFrames = this.#clock.every(frameTimes[level], () => {
      this.become({ row, frame: (this.state.frame + 1) % frames });
    });
  }
}
