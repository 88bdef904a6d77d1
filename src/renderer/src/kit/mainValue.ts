import { type Clock, systemClock } from '../../../shared/clock.ts';
import { Emitter, type Off, together } from '../../../shared/emitter.ts';
import { Live } from './live.ts';

interface Source<Value> {
  /** Rejects when main has none, for instance because a feature is not running. */
  ask(): Promise<Value>;
  /** Main tells each new value, or only that asking would bring another one. */
  listen?(take: (value: Value) => void, askAgain: () => void): Off;
}

const firstWaitMs = 1000;
const longestWaitMs = 10_000;

/**
 * Something that main owns, as the page knows it: undefined while it is on its way, null when main has none.
 * The newest wins, and what is missing is asked for again. Parts that stay as they were stay the same objects.
 */
export class MainValue<Value> extends Live<Value | null | undefined> {
  readonly #source: Source<Value>;
  readonly #clock: Clock;
  readonly #arrivals = new Emitter<{ value: [Value] }>();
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

  /** Starts, for whoever acts on each value that arrives instead of drawing it. */
  follow(hear: (value: Value) => void): Off {
    return together(this.#arrivals.on('value', hear), this.start());
  }

  /** A newer one is here: pushed, or in the answer to a change. */
  readonly take = (value: Value): void => {
    this.#supersede();
    this.#waitMs = firstWaitMs;
    this.become(renewed(this.state, value));
    this.#arrivals.emit('value', value);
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

const isWhole = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

/** The newer value, with the older one's parts wherever they say the same. */
function renewed<Value>(before: unknown, next: Value): Value {
  if (!isWhole(before) || !isWhole(next) || Array.isArray(before) !== Array.isArray(next)) return next;
  const keys = Object.keys(next);
  const parts = keys.map((key) => [key, renewed(before[key], next[key])] as const);
  const isSame = keys.length === Object.keys(before).length && parts.every(([key, part]) => part === before[key]);
  if (isSame) return before as Value;
  return (Array.isArray(next) ? parts.map(([, part]) => part) : Object.fromEntries(parts)) as Value;
}
