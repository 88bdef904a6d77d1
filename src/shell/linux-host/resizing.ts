import type Gtk from 'gi://Gtk?version=3.0';
import type { Rectangle, Size } from '../desktop.ts';
import type { ClearPage } from './clearPage.ts';
import { intersection, sameSize } from './geometry.ts';
import { pause } from './pause.ts';
import { StandIn } from './standIn.ts';

/** Two frames: in this time a compositor shows a change. */
const seen = 33;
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
  readonly #place: (bounds: Rectangle) => void;
  readonly #askPage: (size: Size) => void;
  #wanted: Rectangle;
  #placed: Rectangle;
  #stage: 'resting' | 'covering' | 'drawing' | 'uncovering' = 'resting';
  #standIn: StandIn | undefined;
  #drawn: (() => void) | undefined;
  #waiting: (() => void)[] = [];

  constructor(needs: {
    window: Gtk.Window;
    page: ClearPage;
    bounds: Rectangle;
    place(bounds: Rectangle): void;
    /** The page shall call `drawn` when it has drawn itself at this size. */
    askPage(size: Size): void;
  }) {
    this.#window = needs.window;
    this.#page = needs.page;
    this.#wanted = needs.bounds;
    this.#placed = needs.bounds;
    this.#place = needs.place;
    this.#askPage = needs.askPage;
  }

  get resting(): boolean {
    return this.#stage === 'resting';
  }

  to(bounds: Rectangle): void {
    const before = this.#wanted;
    this.#wanted = bounds;
    if (!this.#window.get_visible() || !this.#window.get_screen().is_composited()) this.#put(bounds);
    else if (sameSize(before, bounds)) this.#moveBy(bounds.x - before.x, bounds.y - before.y);
    else if (this.#stage === 'resting') void this.#run();
    else if (this.#stage === 'drawing') this.#change();
  }

  /** Runs what belongs to the new size, which the page must not hear of before the window has it. */
  whenPlaced(run: () => void): void {
    if (this.#stage === 'covering' || !sameSize(this.#placed, this.#wanted)) this.#waiting.push(run);
    else run();
  }

  drawn(size: Size): void {
    if (sameSize(size, this.#wanted)) this.#drawn?.();
  }

  async #run(): Promise<void> {
    this.#stage = 'covering';
    const part = intersection(this.#placed, this.#wanted);
    this.#standIn = part ? new StandIn(this.#window, this.#placed, part) : undefined;
    await this.#standIn?.whenSeen();
    this.#page.hide();
    this.#stage = 'drawing';
    const drawn = new Promise<void>((resolve) => (this.#drawn = resolve));
    this.#change();
    for (const run of this.#waiting.splice(0)) run();
    await Promise.race([drawn, pause(patience)]);
    this.#stage = 'uncovering';
    await this.#page.show();
    await pause(seen);
    this.#standIn?.destroy();
    this.#standIn = undefined;
    this.#stage = 'resting';
    // Somebody was quicker than the eye.
    if (!sameSize(this.#placed, this.#wanted)) void this.#run();
  }

  #change(): void {
    this.#put(this.#wanted);
    this.#askPage({ width: this.#wanted.width, height: this.#wanted.height });
  }

  #moveBy(x: number, y: number): void {
    this.#standIn?.moveBy(x, y);
    if (this.#stage !== 'covering') this.#put({ ...this.#placed, x: this.#placed.x + x, y: this.#placed.y + y });
  }

  #put(bounds: Rectangle): void {
    this.#placed = bounds;
    this.#place(bounds);
  }
}
