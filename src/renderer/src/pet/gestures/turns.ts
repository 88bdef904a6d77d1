import type { Off } from '../../../../shared/emitter.ts';

/** Time as a page has it. `now` goes on evenly whatever the user does to the clock. */
export interface PageTime {
  now(): number;
  after(milliseconds: number, run: () => void): Off;
  nextFrame(run: () => void): Off;
}

/** What belongs to one gesture. Once it is over, its timers, frames and late answers do nothing. */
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

  /** Runs in every frame for as long as it answers true. */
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

/** One gesture after another. */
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
