import { type Clock, systemClock } from '../../../shared/clock.ts';
import { Emitter, type Off, together } from '../../../shared/emitter.ts';
import { Live } from './live.ts';

interface Source<Value> {
  /** Rejects when main has no value, for instance because a feature is off. */
  ask(): Promise<Value>;
  /** Subscribes to changes: main pushes the new value (`take`), or only that there is one (`askAgain`). */
  listen?(take: (value: Value) => void, askAgain: () => void): Off;
}

const firstWaitMs = 1000;
const longestWaitMs = 10_000;

/**
 * The page's copy of a value that main owns: undefined while it loads, null when main has none (it is asked again
 * then). A late answer never replaces a newer value, and unchanged parts keep their identity, so that `usePart` does
 * not render again.
 */
export class MainValue<Value> extends Live<Value | null | undefined> {
  readonly #source: Source<Value>;
  readonly #clock: Clock;
  readonly #arrivals = new Emitter<{ value: [Value] }>();
  /** Counts requests and pushes, to ignore answers that are outdated when they arrive. */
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

  /** Like `start`, for callers that handle each arriving value instead of rendering the state. */
  follow(hear: (value: Value) => void): Off {
    return together(this.#arrivals.on('value', hear), this.start());
  }

  /** Sets a value that was pushed, or that came in the answer to a change. */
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

/** `next`, but with the objects of `before` wherever they are equal. */
function renewed<Value>(before: unknown, next: Value): Value {
  if (!isWhole(before) || !isWhole(next) || Array.isArray(before) !== Array.isArray(next)) return next;
  const keys = Object.keys(next);
  const parts = keys.map((key) => [key, renewed(before[key], next[key])] as const);
  const isSame = keys.length === Object.keys(before).length && parts.every(([key, part]) => part === before[key]);
  if (isSame) return before as Value;
  return (Array.isArray(next) ? parts.map(([, part]) => part) : Object.fromEntries(parts)) as Value;
}
