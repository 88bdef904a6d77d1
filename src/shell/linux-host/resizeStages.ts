import type { Point, Rectangle, Size } from '../desktop.ts';
import { sameSize } from './geometry.ts';

/** What is done with a window on its way to another size. The method in brackets tells when it is done. */
export interface ResizeSteps {
  place(bounds: Rectangle): void;
  /** The page shows only what it has at both sizes, until `rest` (`tidied`). */
  tidy(): void;
  /** A picture of the window, standing at `from`, shows what stays in sight at `to` (`covered`). */
  cover(from: Rectangle, to: Rectangle): void;
  moveCover(x: number, y: number): void;
  /** The window shows nothing until `uncover`. */
  clear(): void;
  /** The page draws itself at this size (`drawn`). */
  askPage(size: Size): void;
  /** The window shows its page again, then the picture goes (`uncovered`). */
  uncover(): void;
  rest(): void;
  /** The window shows its page at once, and nothing that is under way is told any more. */
  cancel(): void;
}

/** The window and its picture would not move in the same frame, and two pets would be seen. */
const stillStages = ['covering', 'uncovering'];

/**
 * The way of a window to another size. Whoever wants a third one meanwhile, or
 * the first one back, need not wait for its end.
 */
export class ResizeStages {
  readonly #steps: ResizeSteps;
  #stage: 'resting' | 'tidying' | 'covering' | 'drawing' | 'uncovering' = 'resting';
  #wanted: Rectangle;
  #placed: Rectangle;
  /** So far it has yet to go, when it stands still again. */
  #ahead: Point = { x: 0, y: 0 };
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
    const { x, y } = this.#ahead;
    if (sameSize(before, bounds)) this.#goAhead({ x: x + bounds.x - before.x, y: y + bounds.y - before.y });
    else if (this.#stage === 'resting') this.#tidy();
    else if (sameSize(this.#placed, bounds))
      this.#goAhead({ x: bounds.x - this.#placed.x, y: bounds.y - this.#placed.y });
    this.#letGo();
  }

  /** Nobody looks: the window is there without any stage between. */
  jumpTo(bounds: Rectangle): void {
    if (!this.resting) this.#steps.cancel();
    this.#stage = 'resting';
    this.#wanted = bounds;
    this.#ahead = { x: 0, y: 0 };
    this.#place(bounds);
  }

  /** Runs what belongs to the new size, which the page must not hear of before the window has it. */
  whenPlaced(run: () => void): void {
    this.#waiting.push(run);
    this.#letGo();
  }

  tidied(): void {
    if (this.#stage !== 'tidying') return;
    if (sameSize(this.#placed, this.#wanted)) {
      this.#rest();
      return;
    }
    this.#stage = 'covering';
    this.#steps.cover(this.#placed, this.#wanted);
  }

  covered(): void {
    if (this.#stage !== 'covering') return;
    if (sameSize(this.#placed, this.#wanted)) {
      this.#uncover();
      return;
    }
    this.#stage = 'drawing';
    this.#steps.clear();
    this.#goAhead(this.#ahead);
    this.#draw();
  }

  drawn(): void {
    if (this.#stage !== 'drawing') return;
    // Sent back any sooner, the window might still have its old size: the page would have drawn itself before it ever grew.
    if (sameSize(this.#placed, this.#wanted)) this.#uncover();
    else this.#draw();
  }

  uncovered(): void {
    if (this.#stage !== 'uncovering') return;
    this.#rest();
    // Somebody was quicker than the eye.
    if (!sameSize(this.#placed, this.#wanted)) this.#tidy();
  }

  #rest(): void {
    this.#stage = 'resting';
    this.#goAhead(this.#ahead);
    this.#steps.rest();
  }

  #tidy(): void {
    this.#stage = 'tidying';
    this.#steps.tidy();
  }

  #draw(): void {
    this.#place(this.#wanted);
    this.#steps.askPage({ width: this.#wanted.width, height: this.#wanted.height });
  }

  #uncover(): void {
    this.#stage = 'uncovering';
    this.#steps.uncover();
  }

  #goAhead({ x, y }: Point): void {
    const isStill = stillStages.includes(this.#stage);
    this.#ahead = isStill ? { x, y } : { x: 0, y: 0 };
    if (isStill || (x === 0 && y === 0)) return;
    if (this.#stage === 'drawing') this.#steps.moveCover(x, y);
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
