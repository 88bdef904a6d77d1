import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';

export type TimeoutCode = 'FIRST_TOKEN_TIMEOUT' | 'IDLE_TIMEOUT' | 'TOTAL_TIMEOUT';

export const requestDeadlineDefaults = { firstTokenMs: 30_000, idleMs: 45_000, totalMs: 120_000 };

/** How long a model may keep the user waiting: for its first word, between two words, and in all. */
export class RequestDeadline {
  readonly #clock: Clock;
  readonly #onTimeout: (code: TimeoutCode) => void;
  readonly #limits: typeof requestDeadlineDefaults;
  readonly #stopTotal: Off;
  #stopWaiting: Off;
  #isDisposed = false;

  constructor(clock: Clock, onTimeout: (code: TimeoutCode) => void, limits = requestDeadlineDefaults) {
    this.#clock = clock;
    this.#onTimeout = onTimeout;
    this.#limits = limits;
    this.#stopWaiting = clock.after(limits.firstTokenMs, () => this.#timeout('FIRST_TOKEN_TIMEOUT'));
    this.#stopTotal = clock.after(limits.totalMs, () => this.#timeout('TOTAL_TIMEOUT'));
  }

  receivedDelta(): void {
    if (this.#isDisposed) return;
    this.#stopWaiting();
    this.#stopWaiting = this.#clock.after(this.#limits.idleMs, () => this.#timeout('IDLE_TIMEOUT'));
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#stopWaiting();
    this.#stopTotal();
  }

  #timeout(code: TimeoutCode): void {
    if (this.#isDisposed) return;
    this.dispose();
    this.#onTimeout(code);
  }
}
