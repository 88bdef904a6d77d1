import type Gtk from 'gi://Gtk?version=3.0';
import type { Rectangle, Size } from '../desktop.ts';
import { intersection, sameSize } from './geometry.ts';
import { pause } from './pause.ts';
import { StandIn } from './standIn.ts';

/** The time in which a compositor shows a change. */
const shown = 25;
/** A page that has not drawn itself by then is shown as it is. */
const patience = 250;

/**
 * Gives a transparent window another size. Its old picture would stand at the
 * new corner until the page has drawn itself, and the pet would jump: meanwhile
 * a picture of the window stands in at the old place.
 */
export class Resizing {
  readonly #window: Gtk.Window;
  readonly #apply: (bounds: Rectangle) => void;
  #bounds: Rectangle;
  #stage: 'resting' | 'covering' | 'drawing' | 'uncovering' = 'resting';
  #standIn: StandIn | undefined;
  #drawn: (() => void) | undefined;
  #waiting: (() => void)[] = [];

  constructor(window: Gtk.Window, bounds: Rectangle, apply: (bounds: Rectangle) => void) {
    this.#window = window;
    this.#bounds = bounds;
    this.#apply = apply;
    apply(bounds);
  }

  get resting(): boolean {
    return this.#stage === 'resting';
  }

  to(bounds: Rectangle): void {
    const before = this.#bounds;
    this.#bounds = bounds;
    const visible = this.#window.get_visible() && this.#window.get_screen().is_composited();
    if (this.#stage === 'resting' && !sameSize(before, bounds) && visible) void this.#run(before);
    else if (this.#stage !== 'covering') this.#apply(bounds);
    if (sameSize(before, bounds)) this.#standIn?.moveBy(bounds.x - before.x, bounds.y - before.y);
  }

  /** Runs what belongs to the new size, which the page must not hear of before the window has it. */
  whenPlaced(run: () => void): void {
    if (this.#stage === 'covering') this.#waiting.push(run);
    else run();
  }

  /** The page has drawn itself at this size. */
  drawn(size: Size): void {
    if (sameSize(size, this.#bounds)) this.#drawn?.();
  }

  async #run(before: Rectangle): Promise<void> {
    this.#stage = 'covering';
    const part = intersection(before, this.#bounds);
    this.#standIn = part ? new StandIn(this.#window, before, part) : undefined;
    await pause(shown);
    this.#window.set_opacity(0);
    await pause(shown);
    this.#stage = 'drawing';
    this.#apply(this.#bounds);
    for (const run of this.#waiting.splice(0)) run();
    await Promise.race([new Promise<void>((resolve) => (this.#drawn = resolve)), pause(patience)]);
    this.#stage = 'uncovering';
    this.#window.set_opacity(1);
    await pause(shown);
    this.#standIn?.destroy();
    this.#standIn = undefined;
    this.#stage = 'resting';
  }
}
