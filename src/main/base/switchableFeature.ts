import { SerialQueue } from './serialQueue.ts';

/**
 * Starts and stops a feature that can be switched off. It runs while it is both
 * switched on and ready; what is asked for while it starts or stops waits its turn.
 */
export class SwitchableFeature<Running> {
  readonly #start: () => Running | Promise<Running>;
  readonly #onStarted: () => void;
  readonly #stop: (running: Running) => void | Promise<void>;
  readonly #unavailable: string;
  readonly #queue = new SerialQueue();
  #desiredActive = false;
  #ready = false;
  #running: { value: Running } | undefined;

  constructor(given: {
    start: () => Running | Promise<Running>;
    /** From now on callers reach it. When this fails, the feature is stopped again. */
    onStarted?: () => void;
    stop: (running: Running) => void | Promise<void>;
    /** What callers are told while the feature does not run. */
    unavailable: string;
  }) {
    this.#start = given.start;
    this.#onStarted = given.onStarted ?? (() => {});
    this.#stop = given.stop;
    this.#unavailable = given.unavailable;
  }

  setReady(): Promise<void> {
    return this.inTurn(() => {
      this.#ready = true;
      return this.#reconcile();
    });
  }

  setActive(active: boolean): Promise<void> {
    return this.inTurn(() => {
      this.#desiredActive = active;
      return this.#reconcile();
    });
  }

  /** The running feature, if it runs. */
  get running(): Running | undefined {
    return this.#running?.value;
  }

  /** The running feature; throws while there is none. */
  current(): Running {
    if (!this.#running) throw new Error(this.#unavailable);
    return this.#running.value;
  }

  /** Runs something when no start or stop is under way. */
  inTurn<Result>(operation: () => Result | Promise<Result>): Promise<Result> {
    return this.#queue.run(operation);
  }

  async #reconcile(): Promise<void> {
    if (this.#desiredActive && this.#ready && !this.#running) {
      this.#running = { value: await this.#start() };
      try {
        this.#onStarted();
      } catch (error) {
        await this.#halt().catch(() => {});
        throw error;
      }
    } else if (!this.#desiredActive) await this.#halt();
  }

  async #halt(): Promise<void> {
    const running = this.#running;
    // Forgotten first, so that nobody reaches a feature that is going away.
    this.#running = undefined;
    if (running) await this.#stop(running.value);
  }
}
