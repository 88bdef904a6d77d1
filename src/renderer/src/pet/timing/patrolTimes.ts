import type { PetApi } from '../../../../shared/channels/pages.ts';
import { clampShare } from '../../../../shared/curves.ts';
import { type PageTime, type Turn, Turns } from '../gestures/turns.ts';

/** When a pet at an edge of the screen goes for a walk along it. */

export const dockPatrolTiming = {
  initialMinimumMs: 75_000,
  initialRangeMs: 45_000,
  cooldownMinimumMs: 150_000,
  cooldownRangeMs: 150_000,
  hourlyWindowMs: 3_600_000,
  hourlyLimit: 4,
};

export interface PatrolTimesGiven {
  api: Pick<PetApi, 'startPetDockPatrol' | 'cancelPetDockPatrol'>;
  time: PageTime;
  random(): number;
  timing: typeof dockPatrolTiming;
  /** Called with true when a lap starts, and with false when it ends. */
  show(active: boolean): void;
}

export class PatrolTimes {
  readonly #given: PatrolTimesGiven;
  readonly #turns: Turns;
  /** When the last laps ended. */
  #laps: number[] = [];
  #mayWalk = false;
  #isWalking = false;

  constructor(given: PatrolTimesGiven) {
    this.#given = given;
    this.#turns = new Turns(given.time);
  }

  allow(mayWalk: boolean): void {
    this.#mayWalk = mayWalk;
    this.restart();
  }

  /** Ends the current lap, and waits for the next one from the beginning. */
  restart(): void {
    const turn = this.#turns.next();
    const { api, timing } = this.#given;
    if (this.#isWalking) {
      this.#walk(false);
      api.cancelPetDockPatrol().catch(() => {});
    }
    if (this.#mayWalk) this.#plan(turn, timing.initialMinimumMs, timing.initialRangeMs);
  }

  #plan(turn: Turn, minimum: number, range: number): void {
    const { time, timing, random } = this.#given;
    const now = time.now();
    this.#laps = this.#laps.filter((ended) => now - ended < timing.hourlyWindowMs);
    const [oldest = now] = this.#laps;
    const hourlyWait = this.#laps.length >= timing.hourlyLimit ? oldest + timing.hourlyWindowMs - now : 0;
    turn.after(Math.max(minimum + clampShare(random()) * range, hourlyWait), () => this.#setOut(turn));
  }

  #setOut(turn: Turn): void {
    const { api, time, timing } = this.#given;
    const rest = () => {
      this.#walk(false);
      this.#plan(turn, timing.cooldownMinimumMs, timing.cooldownRangeMs);
    };
    this.#walk(true);
    turn.when(
      api.startPetDockPatrol(),
      ({ started, completed }) => {
        if (started && completed) this.#laps.push(time.now());
        rest();
      },
      rest,
    );
  }

  #walk(active: boolean): void {
    this.#isWalking = active;
    this.#given.show(active);
  }
}
