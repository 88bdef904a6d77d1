import type { Log } from '../base/log.ts';

/** Takes back what a step of the start has set up. */
export type End = () => unknown;

/** One thing that the application does when it starts. Its name tells the log where something went wrong. */
// biome-ignore lint/suspicious/noConfusingVoidType: most steps have nothing to take back
export type StartStep<Application> = (application: Application) => End | void | Promise<End | void>;

/**
 * Runs the steps of the start one after the other, and their ends in the
 * opposite order when the application quits. A step that fails costs its own
 * feature and nothing else.
 */
export class StartSequence {
  readonly #log: Log;
  readonly #ends: { name: string; end: End }[] = [];
  #running: Promise<void> = Promise.resolve();
  #stopping: Promise<void> | undefined;

  constructor(given: { log: Log }) {
    this.#log = given.log;
  }

  run<Application>(steps: readonly StartStep<Application>[], application: Application): Promise<void> {
    this.#running = this.#running.then(() => this.#runSteps(steps, application));
    return this.#running;
  }

  /** A step that is under way is waited for, the ones after it never begin. */
  stop(): Promise<void> {
    this.#stopping ??= this.#running.then(() => this.#runEnds());
    return this.#stopping;
  }

  async #runSteps<Application>(steps: readonly StartStep<Application>[], application: Application): Promise<void> {
    for (const step of steps) {
      if (this.#stopping) return;
      await this.#guard(step.name, async () => {
        const end = await step(application);
        if (end) this.#ends.unshift({ name: step.name, end });
      });
    }
  }

  async #runEnds(): Promise<void> {
    for (const { name, end } of this.#ends) await this.#guard(name, end);
  }

  async #guard(step: string, action: () => unknown): Promise<void> {
    try {
      await action();
    } catch (error) {
      console.error(`[main] ${step}:`, error);
      this.#log.logError('main.unhandledRejection', error, { step });
    }
  }
}
