import { Emitter, type Off } from '../../shared/emitter.ts';
import { SerialQueue } from './serialQueue.ts';

/**
 * A feature that can be switched off. It runs while it is both switched on and ready. Starts, stops and `inTurn` never
 * overlap.
 */
export class SwitchableFeature<Running extends object> {
  readonly #always: Partial<Running> | undefined;
  readonly #start: () => Running | Promise<Running>;
  readonly #onStarted: () => void;
  readonly #stop: (running: Running) => void | Promise<void>;
  readonly #queue = new SerialQueue();
  readonly #changes = new Emitter<{ running: [boolean] }>();
  #desiredActive = false;
  #ready = false;
  #running: Running | undefined;

  constructor(given: {
    /** Methods that work also while the feature is off. */
    always?: Partial<Running>;
    start: () => Running | Promise<Running>;
    /** Called when callers can reach the feature. When it throws, the feature is stopped again. */
    onStarted?: () => void;
    stop: (running: Running) => void | Promise<void>;
  }) {
    this.#always = given.always;
    this.#start = given.start;
    this.#onStarted = given.onStarted ?? (() => {});
    this.#stop = given.stop;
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

  /** Waits for a start or stop that is under way. */
  whenSettled(): Promise<void> {
    return this.inTurn(() => {});
  }

  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  /** Called after each start and before each stop. */
  onRunningChanged(listener: (isRunning: boolean) => void): Off {
    return this.#changes.on('running', listener);
  }

  /** The methods that work now. */
  get answers(): Partial<Running> | undefined {
    return this.#running ?? this.#always;
  }

  /** Runs something when no start or stop is under way. */
  inTurn<Result>(operation: () => Result | Promise<Result>): Promise<Result> {
    return this.#queue.run(operation);
  }

  async #reconcile(): Promise<void> {
    if (this.#desiredActive && this.#ready && !this.#running) {
      this.#running = await this.#start();
      try {
        this.#onStarted();
      } catch (error) {
        await this.#halt().catch(() => {});
        throw error;
      }
      this.#changes.emit('running', true);
    } else if (!this.#desiredActive) await this.#halt();
  }

  async #halt(): Promise<void> {
    const running = this.#running;
    // Forgotten first, so that nobody reaches a feature that is going away.
    this.#running = undefined;
    if (!running) return;
    this.#changes.emit('running', false);
    await this.#stop(running);
  }
}
