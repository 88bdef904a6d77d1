import type { Clock } from '../../shared/clock.ts';
import type { Log } from '../base/log.ts';

/** The longest time that quitting takes, even when a step hangs. */
const patienceMs = 10_000;

/** Takes back what a step of the start has set up. */
export type End = () => unknown;

/** One step of the start. The log names a step that fails by the name of its function. */
// biome-ignore lint/suspicious/noConfusingVoidType: most steps have nothing to take back
export type StartStep<Application> = (application: Application) => End | void | Promise<End | void>;

/**
 * Runs the steps of the start one after the other. When the application quits, their ends are all called at once, the
 * last one first. A step that fails is logged and stops no other.
 */
export class StartSequence {
  readonly #log: Log;
  readonly #clock: Clock;
  readonly #ends: { name: string; end: End }[] = [];
  /** Names of the steps that are starting or ending at the moment. */
  readonly #busy = new Set<string>();
  #running: Promise<void> = Promise.resolve();
  #stopping: Promise<void> | undefined;

  constructor(given: { log: Log; clock: Clock }) {
    this.#log = given.log;
    this.#clock = given.clock;
  }

  run<Application>(steps: readonly StartStep<Application>[], application: Application): Promise<void> {
    this.#running = this.#running.then(() => this.#runSteps(steps, application));
    return this.#running;
  }

  /** From then on no step begins. */
  get isStopping(): boolean {
    return this.#stopping !== undefined;
  }

  /** A step that is still starting ends as soon as it is done. Those after it never begin. */
  stop(): Promise<void> {
    this.#stopping ??= this.#endAll();
    return this.#stopping;
  }

  /** Logs an error of the action, instead of throwing it. */
  async guard(name: string, action: () => unknown): Promise<void> {
    this.#busy.add(name);
    try {
      await action();
    } catch (error) {
      console.error(`[main] ${name}:`, error);
      this.#log.logError('main.unhandledRejection', error, { step: name });
    } finally {
      this.#busy.delete(name);
    }
  }

  async #runSteps<Application>(steps: readonly StartStep<Application>[], application: Application): Promise<void> {
    for (const step of steps) {
      if (this.isStopping) return;
      await this.guard(step.name, async () => {
        const end = await step(application);
        if (!end) return;
        if (this.isStopping) await end();
        else this.#ends.unshift({ name: step.name, end });
      });
    }
  }

  async #endAll(): Promise<void> {
    const ended = Promise.all([...this.#ends.map(({ name, end }) => this.guard(name, end)), this.#running]);
    const { promise: tooLate, resolve } = Promise.withResolvers<void>();
    const stopWaiting = this.#clock.after(patienceMs, () => {
      this.#log.logError('main.shutdownTimedOut', new Error('Some steps did not end'), { steps: [...this.#busy] });
      resolve();
    });
    await Promise.race([ended, tooLate]);
    stopWaiting();
  }
}
