import type { Point, Rectangle, Size } from '../desktop.ts';
import { sameSize } from './geometry.ts';

/** The steps of a resize. The method in brackets has to be called when the step is done. */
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
  /** The picture goes, and the window, which stands at these bounds, shows its page again (`uncovered`). */
  uncover(at: Rectangle): void;
  rest(): void;
  /** The window shows its page at once. Steps under way must not call anything any more. */
  cancel(): void;
}

/** No moves in these: the window and its picture would not move in the same frame, and the pet would be seen twice. */
const stillStages = ['covering', 'uncovering'];

/**
 * The order of the steps by which a window gets another size. Yet another one, or
 * the old one, can be asked for at any time.
 */
export class ResizeStages {
  readonly #steps: ResizeSteps;
  #stage: 'resting' | 'tidying' | 'covering' | 'drawing' | 'uncovering' = 'resting';
  #wanted: Rectangle;
  #placed: Rectangle;
  /** How far the window still has to move when a stage without moves is over. */
  #delayedMove: Point = { x: 0, y: 0 };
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
    const { x, y } = this.#delayedMove;
    if (sameSize(before, bounds)) this.#moveBy({ x: x + bounds.x - before.x, y: y + bounds.y - before.y });
    else if (this.#stage === 'resting') this.#tidy();
    else if (sameSize(this.#placed, bounds))
      this.#moveBy({ x: bounds.x - this.#placed.x, y: bounds.y - this.#placed.y });
    this.#runWaiting();
  }

  /** For a window that nobody sees: places it at once. */
  jumpTo(bounds: Rectangle): void {
    if (!this.resting) this.#steps.cancel();
    this.#stage = 'resting';
    this.#wanted = bounds;
    this.#delayedMove = { x: 0, y: 0 };
    this.#place(bounds);
  }

  /** Calls `run` once the window has the size that is wanted now. Messages for the page wait for their size this way. */
  whenPlaced(run: () => void): void {
    this.#waiting.push(run);
    this.#runWaiting();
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
    this.#moveBy(this.#delayedMove);
    this.#draw();
  }

  drawn(): void {
    if (this.#stage !== 'drawing') return;
    // The next size has to wait for this. If it is the old one, the page might still have it and report it at once.
    if (sameSize(this.#placed, this.#wanted)) this.#uncover();
    else this.#draw();
  }

  uncovered(): void {
    if (this.#stage !== 'uncovering') return;
    this.#rest();
    // Another size was asked for meanwhile.
    if (!sameSize(this.#placed, this.#wanted)) this.#tidy();
  }

  #rest(): void {
    this.#stage = 'resting';
    this.#moveBy(this.#delayedMove);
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
    this.#steps.uncover(this.#placed);
  }

  #moveBy({ x, y }: Point): void {
    const isStill = stillStages.includes(this.#stage);
    this.#delayedMove = isStill ? { x, y } : { x: 0, y: 0 };
    if (isStill || (x === 0 && y === 0)) return;
    if (this.#stage === 'drawing') this.#steps.moveCover(x, y);
    this.#place({ ...this.#placed, x: this.#placed.x + x, y: this.#placed.y + y });
  }

  #place(bounds: Rectangle): void {
    this.#placed = bounds;
    this.#steps.place(bounds);
    this.#runWaiting();
  }

  #runWaiting(): void {
    if (sameSize(this.#placed, this.#wanted)) for (const run of this.#waiting.splice(0)) run();
  }
}
