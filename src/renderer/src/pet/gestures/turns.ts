import type { Off } from '../../../../shared/emitter.ts';

/** The page's timers. `now` does not jump when the system's clock is changed. */
export interface PageTime {
  now(): number;
  after(milliseconds: number, run: () => void): Off;
  nextFrame(run: () => void): Off;
}

/** Timers, frames and promises of one gesture. None of them does anything once the gesture is over. */
export class Turn {
  readonly #time: PageTime;
  readonly #pending = new Set<Off>();
  #isOver = false;

  constructor(time: PageTime) {
    this.#time = time;
  }

  after(milliseconds: number, run: () => void): Off {
    return this.#schedule((due) => this.#time.after(milliseconds, due), run);
  }

  /** Runs in every frame as long as it returns true. */
  eachFrame(run: () => boolean): void {
    this.#schedule(
      (due) => this.#time.nextFrame(due),
      () => void (run() && this.eachFrame(run)),
    );
  }

  when<Answer>(asked: Promise<Answer>, answered: (answer: Answer) => void, failed: () => void): void {
    asked.then(
      (answer) => void (this.#isOver || answered(answer)),
      () => void (this.#isOver || failed()),
    );
  }

  end(): void {
    this.#isOver = true;
    for (const cancel of this.#pending) cancel();
    this.#pending.clear();
  }

  #schedule(arm: (due: () => void) => Off, run: () => void): Off {
    if (this.#isOver) return () => {};
    const disarm = arm(() => {
      this.#pending.delete(cancel);
      run();
    });
    const cancel = () => {
      this.#pending.delete(cancel);
      disarm();
    };
    this.#pending.add(cancel);
    return cancel;
  }
}

/** Ends the turn of one gesture when the next begins. */
export class Turns {
  readonly #time: PageTime;
  #current: Turn;

  constructor(time: PageTime) {
    this.#time = time;
    this.#current = new Turn(time);
  }

  next(): Turn {
    this.#current.end();
    this.#current = new Turn(this.#time);
    return this.#current;
  }
}
