import GLib from 'gi://GLib?version=2.0';
import type { PointerPlace } from '../../shared/pageMessages.ts';
import type { Rectangle } from '../desktop.ts';
import { readCursor } from './displays.ts';
import { contains } from './geometry.ts';

const slow = 100;
const fast = 16;
/** So close to a window the pointer may be on it soon. */
const margin = 60;
/** A pointer that rests for so many looks needs no close attention. */
const rest = 60;

/**
 * A window that lets clicks through gets no pointer events. This looks where the
 * pointer is instead, often while it moves on the window and seldom otherwise.
 */
export class PointerWatch {
  readonly #bounds: () => Rectangle;
  readonly #moved: (place: PointerPlace | null) => void;
  /** Undefined until the first look, which always tells. */
  #last: PointerPlace | null | undefined;
  #still = 0;
  #timer: number | null = null;
  #pace = 0;

  /** `moved` gets places inside of the window, and null when the pointer leaves it. */
  constructor(bounds: () => Rectangle, moved: (place: PointerPlace | null) => void) {
    this.#bounds = bounds;
    this.#moved = moved;
  }

  start(): void {
    if (this.#timer === null) this.#look();
  }

  stop(): void {
    if (this.#timer !== null) GLib.source_remove(this.#timer);
    this.#timer = null;
    this.#last = undefined;
    this.#pace = 0;
  }

  /** Whether the timer that called may go on. */
  #look(): boolean {
    const cursor = readCursor();
    const bounds = this.#bounds();
    const place = contains(bounds, cursor)
      ? { x: cursor.x - bounds.x, y: cursor.y - bounds.y, screenX: cursor.x, screenY: cursor.y }
      : null;
    const moved = this.#last === undefined || place?.x !== this.#last?.x || place?.y !== this.#last?.y;
    this.#still = moved ? 0 : this.#still + 1;
    this.#last = place;
    if (moved) this.#moved(place);

    const near = {
      x: bounds.x - margin,
      y: bounds.y - margin,
      width: bounds.width + 2 * margin,
      height: bounds.height + 2 * margin,
    };
    const pace = contains(near, cursor) && this.#still < rest ? fast : slow;
    if (pace === this.#pace) return GLib.SOURCE_CONTINUE;
    this.#pace = pace;
    this.#timer = GLib.timeout_add(GLib.PRIORITY_DEFAULT, pace, () => this.#look());
    return GLib.SOURCE_REMOVE;
  }
}
