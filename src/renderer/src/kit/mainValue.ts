import { type Clock, systemClock } from '../../../shared/clock.ts';
import type { Off } from '../../../shared/emitter.ts';
import { Live } from './live.ts';

interface Source<Value> {
  /** Rejects when main has none, for instance because a feature is not running. */
  ask(): Promise<Value>;
  /** Main tells each new value, or only that asking would bring another one. */
  listen?(take: (value: Value) => void, askAgain: () => void): Off;
}

const firstWaitMs = 1000;
const longestWaitMs = 60_000;

/**
 * Something that main owns, as the page knows it: undefined while it is on its way, null when main has none.
 * The newest wins, and what is missing is asked for again.
 */
export class MainValue<Value> extends Live<Value | null | undefined> {
  readonly #source: Source<Value>;
  readonly #clock: Clock;
  /** Rises with everything newer, so that a late answer counts no more. */
  #newest = 0;
  #waitMs = firstWaitMs;
  #forgetRetry: Off = () => {};

  constructor(source: Source<Value>, clock = systemClock) {
    super(undefined);
    this.#source = source;
    this.#clock = clock;
  }

  start(): Off {
    const end = this.#source.listen?.(this.take, () => void this.ask());
    void this.ask();
    return () => {
      end?.();
      this.#supersede();
    };
  }

  /** Starts, for whoever acts on each value instead of drawing it. */
  follow(hear: (value: Value) => void): Off {
    const off = this.onChange(() => {
      const { state } = this;
      if (state !== null && state !== undefined) hear(state);
    });
    const end = this.start();
    return () => {
      end();
      off();
    };
  }

  /** A newer one is here: pushed, or in the answer to a change. */
  readonly take = (value: Value): void => {
    this.#supersede();
    this.#waitMs = firstWaitMs;
    this.become(value);
  };

  readonly ask = async (): Promise<void> => {
    const asked = this.#supersede();
    const answer = await this.#source.ask().then(
      (value) => ({ value }),
      () => null,
    );
    if (asked !== this.#newest) return;
    if (answer) return this.take(answer.value);
    this.become(null);
    this.#forgetRetry = this.#clock.after(this.#waitMs, () => void this.ask());
    this.#waitMs = Math.min(2 * this.#waitMs, longestWaitMs);
  };

  #supersede(): number {
    this.#forgetRetry();
    this.#newest += 1;
    return this.#newest;
  }
}
