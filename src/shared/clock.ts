import type { Off } from './emitter.ts';

/** Time and timers. Passed to whoever needs them, so that tests do not wait. */
export interface Clock {
  /** Milliseconds since the epoch. */
  now(): number;
  after(milliseconds: number, run: () => void): Off;
  every(milliseconds: number, run: () => void): Off;
}

declare const setTimeout: (run: () => void, milliseconds: number) => number;
declare const setInterval: (run: () => void, milliseconds: number) => number;
declare const clearTimeout: (timer: number) => void;

export const systemClock: Clock = {
  now: () => Date.now(),
  after(milliseconds, run) {
    const timer = setTimeout(run, milliseconds);
    return () => clearTimeout(timer);
  },
  every(milliseconds, run) {
    const timer = setInterval(run, milliseconds);
    return () => clearTimeout(timer);
  },
};

interface Alarm {
  at: number;
  run: () => void;
  period?: number;
}

/** A clock for tests: time stands still until the test moves it. */
export class ManualClock implements Clock {
  #now: number;
  readonly #alarms = new Set<Alarm>();

  constructor(now = 0) {
    this.#now = now;
  }

  now(): number {
    return this.#now;
  }

  after(milliseconds: number, run: () => void): Off {
    return this.#set({ at: this.#now + milliseconds, run });
  }

  every(milliseconds: number, run: () => void): Off {
    return this.#set({ at: this.#now + milliseconds, run, period: milliseconds });
  }

  /** The time of the next timer. */
  get nextAlarm(): number {
    return this.#next(Number.POSITIVE_INFINITY)?.at ?? Number.POSITIVE_INFINITY;
  }

  /** Moves time forward and runs the timers on the way, in order and at their own time. */
  advance(milliseconds: number): void {
    const end = this.#now + milliseconds;
    for (let next = this.#next(end); next; next = this.#next(end)) {
      this.#now = Math.max(this.#now, next.at);
      if (next.period === undefined) this.#alarms.delete(next);
      else next.at += Math.max(1, next.period);
      next.run();
    }
    this.#now = end;
  }

  /** Simulates a change of the system time: `now` jumps, timers keep their remaining time. */
  jump(milliseconds: number): void {
    this.#now += milliseconds;
    for (const alarm of this.#alarms) alarm.at += milliseconds;
  }

  #set(alarm: Alarm): Off {
    this.#alarms.add(alarm);
    return () => void this.#alarms.delete(alarm);
  }

  #next(end: number): Alarm | undefined {
    let next: Alarm | undefined;
    for (const alarm of this.#alarms) if (alarm.at <= end && (!next || alarm.at < next.at)) next = alarm;
    return next;
  }
}
