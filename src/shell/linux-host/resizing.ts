import type Gtk from 'gi://Gtk?version=3.0';
import type { Rectangle, Size } from '../desktop.ts';
import type { ClearPage } from './clearPage.ts';
import { intersection, sameSize } from './geometry.ts';
import { pause } from './pause.ts';
import { StandIn } from './standIn.ts';

/** The time in which a compositor shows a change. */
const seen = 25;
/** A page that has not drawn itself by then is shown as it is. */
const patience = 1500;

/**
 * Gives a transparent window another size. Its old picture would stand at the
 * new corner until the page has drawn itself, and the pet would jump: meanwhile
 * the window is clear, and a picture stands in at the old place.
 */
export class Resizing {
  readonly #window: Gtk.Window;
  readonly #page: ClearPage;
  readonly #apply: (bounds: Rectangle) => void;
  #bounds: Rectangle;
  #stage: 'resting' | 'covering' | 'drawing' | 'uncovering' = 'resting';
  #standIn: StandIn | undefined;
  #drawn: (() => void) | undefined;
  #waiting: (() => void)[] = [];

  constructor(needs: { window: Gtk.Window; page: ClearPage; bounds: Rectangle; apply(bounds: Rectangle): void }) {
    this.#window = needs.window;
    this.#page = needs.page;
    this.#bounds = needs.bounds;
    this.#apply = needs.apply;
  }

  get resting(): boolean {
    return this.#stage === 'resting';
  }

  to(bounds: Rectangle): void {
    const before = this.#bounds;
    this.#bounds = bounds;
    if (sameSize(before, bounds)) {
      if (this.#stage !== 'covering') this.#apply(bounds);
      this.#standIn?.moveBy(bounds.x - before.x, bounds.y - before.y);
    } else if (!this.#window.get_visible() || !this.#window.get_screen().is_composited()) this.#apply(bounds);
    else if (this.#stage === 'resting') void this.#run(before);
    else if (this.#stage === 'drawing') this.#apply(bounds);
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
    await pause(seen);
    this.#page.hide();
    this.#stage = 'drawing';
    this.#apply(this.#bounds);
    for (const run of this.#waiting.splice(0)) run();
    await Promise.race([new Promise<void>((resolve) => (this.#drawn = resolve)), pause(patience)]);
    this.#stage = 'uncovering';
    const now = this.#bounds;
    await this.#page.show();
    await pause(seen);
    this.#standIn?.destroy();
    this.#standIn = undefined;
    this.#stage = 'resting';
    // Somebody was quicker than the eye.
    if (!sameSize(now, this.#bounds)) void this.#run({ ...this.#bounds, width: now.width, height: now.height });
  }
}
