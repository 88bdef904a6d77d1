import type { Rectangle, Size } from '../desktop.ts';
import { sameSize } from './geometry.ts';

/** What is done with a window on its way to another size. The method in brackets tells when it is done. */
export interface ResizeSteps {
  place(bounds: Rectangle): void;
  /** A picture of the window, standing at `from`, shows what stays in sight at `to` (`covered`). */
  cover(from: Rectangle, to: Rectangle): void;
  moveCover(x: number, y: number): void;
  /** The window shows nothing until `uncover`. */
  clear(): void;
  /** The page draws itself at this size (`drawn`). */
  askPage(size: Size): void;
  /** The window shows its page again, then the picture goes (`uncovered`). */
  uncover(): void;
  /** The same at once, and nothing that is under way is told any more. */
  cancel(): void;
}

/**
 * The way of a window to another size. Whoever wants a third one meanwhile, or
 * the first one back, need not wait for its end.
 */
export class ResizeStages {
  readonly #steps: ResizeSteps;
  #stage: 'resting' | 'covering' | 'drawing' | 'uncovering' = 'resting';
  #wanted: Rectangle;
  #placed: Rectangle;
  #waiting: (() => void)[] = [];

  constructor(bounds: Rectangle, steps: ResizeSteps) {
    this.#wanted = bounds;
    this.#placed = bounds;
    this.#steps = steps;
  }

  get resting(): boolean {
    return this.#stage === 'resting';
  }

  to(bounds: Rectangle): void {
    const before = this.#wanted;
    this.#wanted = bounds;
    if (sameSize(before, bounds)) this.#moveBy(bounds.x - before.x, bounds.y - before.y);
    else if (this.#stage === 'resting') this.#cover();
    else if (sameSize(this.#placed, bounds)) this.#moveBy(bounds.x - this.#placed.x, bounds.y - this.#placed.y);
  }

  /** Nobody looks: the window is there without any stage between. */
  jumpTo(bounds: Rectangle): void {
    if (!this.resting) this.#steps.cancel();
    this.#stage = 'resting';
    this.#wanted = bounds;
    this.#place(bounds);
  }

  /** Runs what belongs to the new size, which the page must not hear of before the window has it. */
  whenPlaced(run: () => void): void {
    this.#waiting.push(run);
    this.#letGo();
  }

  covered(): void {
    if (this.#stage !== 'covering') return;
    if (sameSize(this.#placed, this.#wanted)) {
      this.#uncover();
      return;
    }
    this.#stage = 'drawing';
    this.#steps.clear();
    this.#draw();
  }

  /** Without a size: the page has had its time. */
  drawn(size: Size = this.#placed): void {
    if (this.#stage !== 'drawing' || !sameSize(size, this.#placed)) return;
    // Sent back any sooner, the window might still have its old size: the page would have drawn itself before it ever grew.
    if (sameSize(this.#placed, this.#wanted)) this.#uncover();
    else this.#draw();
  }

  uncovered(): void {
    if (this.#stage !== 'uncovering') return;
    this.#stage = 'resting';
    // Somebody was quicker than the eye.
    if (!sameSize(this.#placed, this.#wanted)) this.#cover();
  }

  #cover(): void {
    this.#stage = 'covering';
    this.#steps.cover(this.#placed, this.#wanted);
  }

  #draw(): void {
    this.#place(this.#wanted);
    this.#steps.askPage({ width: this.#wanted.width, height: this.#wanted.height });
  }

  #uncover(): void {
    this.#stage = 'uncovering';
    this.#steps.uncover();
  }

  #moveBy(x: number, y: number): void {
    if (!this.resting) this.#steps.moveCover(x, y);
    this.#place({ ...this.#placed, x: this.#placed.x + x, y: this.#placed.y + y });
  }

  #place(bounds: Rectangle): void {
    this.#placed = bounds;
    this.#steps.place(bounds);
    this.#letGo();
  }

  #letGo(): void {
    if (sameSize(this.#placed, this.#wanted)) for (const run of this.#waiting.splice(0)) run();
  }
}
