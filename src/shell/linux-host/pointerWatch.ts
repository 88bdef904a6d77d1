import GLib from 'gi://GLib?version=2.0';
import type { PointerPlace } from '../../shared/pageMessages.ts';
import type { Point, Rectangle } from '../desktop.ts';
import { density } from './density.ts';
import { readCursor } from './displays.ts';
import { distance } from './geometry.ts';

/** Milliseconds between two looks: with the pointer on the window, and far away from it. */
const shortest = 16;
const longest = 250;
/** Pixels a millisecond. A pointer that will stop on the window comes no faster. */
const speed = 3;
/** After so many looks without a move the pointer rests, and the pauses are longer: on the window, and elsewhere. */
const rest = 40;
const resting = { here: 100, elsewhere: 250 };

/**
 * Polls the pointer for a click-through window, which gets no pointer events.
 * The farther away the pointer is, the longer are the pauses.
 */
export class PointerWatch {
  readonly #bounds: () => Rectangle;
  readonly #moved: (place: PointerPlace | null) => void;
  /** Undefined before the first look, which always calls `moved`. */
  #last: PointerPlace | null | undefined;
  #cursor: Point = { x: 0, y: 0 };
  #still = 0;
  #timer: number | null = null;
  #pause = 0;

  /** `bounds` are in GTK's pixels. `moved` gets places inside of the window, and null when the pointer leaves it. */
  constructor(bounds: () => Rectangle, moved: (place: PointerPlace | null) => void) {
    this.#bounds = bounds;
    this.#moved = moved;
  }

  start(): void {
    if (this.#timer === null) this.#look();
  }

  /** Looks at once: the pointer has come to another window of ours, and may be on its way here. */
  wake(): void {
    if (this.#timer === null) return;
    GLib.source_remove(this.#timer);
    this.#pause = 0;
    this.#look();
  }

  stop(): void {
    if (this.#timer !== null) GLib.source_remove(this.#timer);
    this.#timer = null;
    this.#pause = 0;
    this.#last = undefined;
  }

  /** Returns whether the timer that called it goes on. */
  #look(): boolean {
    const cursor = readCursor();
    const bounds = this.#bounds();
    const away = distance(bounds, cursor);
    const { x, y, buttons } = cursor;
    const pixel = 1 / density();
    const place = away
      ? null
      : {
          x: (x - bounds.x) * pixel,
          y: (y - bounds.y) * pixel,
          screenX: x * pixel,
          screenY: y * pixel,
          buttons,
        };
    const news = this.#last === undefined || place?.x !== this.#last?.x || place?.y !== this.#last?.y;
    this.#still = x === this.#cursor.x && y === this.#cursor.y ? this.#still + 1 : 0;
    this.#cursor = cursor;
    this.#last = place;
    const goesOn = this.#setPause(this.#nextPause(away));
    if (news) this.#moved(place);
    return goesOn;
  }

  #setPause(pause: number): boolean {
    if (pause === this.#pause) return GLib.SOURCE_CONTINUE;
    this.#pause = pause;
    this.#timer = GLib.timeout_add(GLib.PRIORITY_DEFAULT, pause, () => this.#look());
    return GLib.SOURCE_REMOVE;
  }

  #nextPause(away: number): number {
    if (this.#still > rest) return away ? resting.elsewhere : resting.here;
    return Math.min(Math.max(Math.round(away / speed), shortest), longest);
  }
}
