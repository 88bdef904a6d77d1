import type Gtk from 'gi://Gtk?version=3.0';
import type { Rectangle, Size } from '../desktop.ts';
import type { ClearPage } from './clearPage.ts';
import { toGtk } from './density.ts';
import { intersection, sameSize } from './geometry.ts';
import { pause } from './pause.ts';
import { ResizeStages } from './resizeStages.ts';
import { StandIn } from './standIn.ts';

/** Milliseconds in which a compositor shows a change. */
const twoFrames = 33;
/** Milliseconds between two looks at the place of the window, and the most looks. */
const moment = 4;
const looks = 15;
/** A page that has not drawn itself by then is shown as it is. */
const patience = 1500;

interface ResizingGiven {
  window: Gtk.Window;
  page: ClearPage;
  bounds: Rectangle;
  place(bounds: Rectangle): void;
  /** The page answers `size` by `drawn` once it is drawn at that size. */
  tellPage(message: { size: Size } | { isResizing: boolean }): void;
}

/**
 * Resizes a transparent window without a jump. Until the page is drawn anew, the
 * window would show the old picture at its new corner. So it shows nothing then,
 * and a `StandIn` shows the picture at the old place. Meanwhile the page draws
 * only what it has at both sizes, so that it looks the same as the picture.
 */
export class Resizing {
  readonly #window: Gtk.Window;
  readonly #page: ClearPage;
  readonly #stages: ResizeStages;
  readonly #tellPage: ResizingGiven['tellPage'];
  /** The size of the page's last picture. */
  #pictured: Size;
  /** Called when the page is drawn at a new size. */
  #drawn: (size: Size) => void = () => {};
  #standIn: StandIn | undefined;
  /** Settles when the last stand-in has left the screen. The next one has to wait for that. */
  #left: Promise<void> = Promise.resolve();
  /** Counts the steps: the end of an older one no longer matters. */
  #round = 0;

  constructor(given: ResizingGiven) {
    this.#window = given.window;
    this.#page = given.page;
    this.#tellPage = given.tellPage;
    this.#pictured = given.bounds;
    this.#stages = new ResizeStages(given.bounds, {
      place: given.place,
      tidy: () => {
        this.#tellPage({ isResizing: true });
        this.#after(Promise.all([this.#shown(), this.#left]), () => this.#stages.tidied());
      },
      cover: (from, to) => {
        this.#after(this.#moved(from), () => {
          const part = intersection(from, to);
          this.#standIn = part ? new StandIn(this.#window, from, part) : undefined;
          this.#holdStill(from);
          this.#after(this.#standIn?.whenSeen(), () => this.#stages.covered());
        });
      },
      moveCover: (x, y) => this.#standIn?.moveBy(x, y),
      clear: () => this.#page.hide(),
      askPage: (size) => this.#after(this.#draw(size), () => this.#stages.drawn()),
      uncover: (at) => {
        this.#after(this.#moved(at), () => {
          this.#holdStill(at);
          this.#after(pause(twoFrames), () => {
            this.#left = this.#standIn?.leave() ?? this.#left;
            this.#standIn = undefined;
            this.#after(this.#shown(), () => this.#stages.uncovered());
          });
        });
      },
      rest: () => this.#tellPage({ isResizing: false }),
      cancel: () => {
        this.stop();
        this.#tellPage({ isResizing: false });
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

  /** Call it before a hidden window is shown, which would have its old picture at the wrong place. */
  appear(size: Size): void {
    if (sameSize(size, this.#pictured)) return;
    this.#pictured = size;
    this.#page.hide();
    this.#after(this.#draw(size), () => void this.#page.show());
  }

  whenPlaced(run: () => void): void {
    this.#stages.whenPlaced(run);
  }

  drawn(size: Size): void {
    this.#drawn(size);
  }

  stop(): void {
    this.#round++;
    this.#standIn?.destroy();
    this.#standIn = undefined;
  }

  /**
   * While both are on the screen, the window shows the same as the stand-in. Its page moves on, and the pet would be seen
   * in two poses.
   */
  #holdStill(bounds: Rectangle): void {
    const standIn = this.#standIn;
    if (standIn) this.#page.hide((context) => standIn.drawInto(bounds, context));
  }

  /**
   * Settles when the window manager has moved the window there, or has had its time. A stand-in is there at once, and the
   * pet would be seen at both places.
   */
  async #moved(bounds: Rectangle): Promise<void> {
    const own = this.#window.get_window()!;
    const { x, y } = toGtk(bounds);
    for (let left = looks; left > 0; left--) {
      const [, atX, atY] = own.get_origin();
      if (atX === x && atY === y) return;
      await pause(moment);
    }
  }

  /** Settles when the page has drawn itself at this size, or has had its time. */
  #draw(size: Size): Promise<void> {
    const drawn = new Promise<void>((resolve) => {
      this.#drawn = (now) => sameSize(now, size) && resolve();
    });
    this.#tellPage({ size });
    return Promise.race([drawn, pause(patience)]);
  }

  /** Settles when the page can be seen as it is now. */
  #shown(): Promise<void> {
    return Promise.race([this.#page.show(), pause(patience)]);
  }

  #after(step: Promise<unknown> | undefined, next: () => void): void {
    const round = ++this.#round;
    void Promise.resolve(step).then(() => round === this.#round && next());
  }
}
