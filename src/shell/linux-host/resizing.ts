import type Gtk from 'gi://Gtk?version=3.0';
import type { Rectangle, Size } from '../desktop.ts';
import type { ClearPage } from './clearPage.ts';
import { intersection, sameSize } from './geometry.ts';
import { pause } from './pause.ts';
import { ResizeStages } from './resizeStages.ts';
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
  readonly #stages: ResizeStages;
  readonly #askPage: (size: Size) => void;
  /** As large as the page's last picture. */
  #pictured: Size;
  /** Tells that a page which changed unseen has drawn itself. */
  #fresh = () => {};
  #standIn: StandIn | undefined;
  /** Counts the changes, so that the end of an old one is not taken for that of a new one. */
  #round = 0;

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
    this.#askPage = needs.askPage;
    this.#pictured = needs.bounds;
    this.#stages = new ResizeStages(needs.bounds, {
      place: needs.place,
      askPage: (size) => this.#draw(size),
      cover: (from, to) => this.#cover(from, to),
      moveCover: (x, y) => this.#standIn?.moveBy(x, y),
      clear: () => this.#page.hide(),
      uncover: () => this.#uncover(),
      cancel: () => {
        this.stop();
        void this.#page.show();
      },
    });
  }

  get resting(): boolean {
    return this.#stages.resting;
  }

  to(bounds: Rectangle): void {
    if (this.#window.get_visible() && this.#window.get_screen().is_composited()) {
      this.#stages.to(bounds);
      this.#pictured = bounds;
    } else this.#stages.jumpTo(bounds);
  }

  /** To be called before a hidden window is shown: its old picture would stand at the wrong place. */
  appear(size: Size): void {
    if (sameSize(size, this.#pictured)) return;
    this.#pictured = size;
    this.#page.hide();
    const drawn = new Promise<void>((resolve) => {
      this.#fresh = resolve;
    });
    this.#askPage(size);
    this.#after(Promise.race([drawn, pause(patience)]), () => void this.#page.show());
  }

  whenPlaced(run: () => void): void {
    this.#stages.whenPlaced(run);
  }

  drawn(size: Size): void {
    if (sameSize(size, this.#pictured)) this.#fresh();
    this.#stages.drawn(size);
  }

  stop(): void {
    this.#round++;
    this.#standIn?.destroy();
    this.#standIn = undefined;
  }

  #cover(from: Rectangle, to: Rectangle): void {
    this.#round++;
    const part = intersection(from, to);
    this.#standIn = part ? new StandIn(this.#window, from, part) : undefined;
    this.#after(this.#standIn?.whenSeen(), () => this.#stages.covered());
  }

  #draw(size: Size): void {
    this.#round++;
    this.#askPage(size);
    this.#after(pause(patience), () => this.#stages.drawn());
  }

  #uncover(): void {
    const shown = Promise.race([this.#page.show(), pause(patience)]).then(() => pause(seen));
    this.#after(shown, () => {
      const gone = this.#standIn?.leave();
      this.#standIn = undefined;
      this.#after(gone, () => this.#stages.uncovered());
    });
  }

  #after(step: Promise<void> | undefined, next: () => void): void {
    const round = this.#round;
    void Promise.resolve(step).then(() => round === this.#round && next());
  }
}
