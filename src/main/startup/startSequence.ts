import type { Clock } from '../../shared/clock.ts';
import type { Log } from '../base/log.ts';

/** Who asks the application to quit gets it gone, also when something in it hangs. */
const patienceMs = 10_000;

/** Takes back what a step of the start has set up. */
export type End = () => unknown;

/** One thing that the application does when it starts. Its name tells the log where something went wrong. */
// biome-ignore lint/suspicious/noConfusingVoidType: most steps have nothing to take back
export type StartStep<Application> = (application: Application) => End | void | Promise<End | void>;

/**
 * Runs the steps of the start one after the other. When the application quits,
 * all of them end at the same time, the last one first. A step that fails costs
 * its own feature and nothing else.
 */
export class StartSequence {
  readonly #log: Log;
  readonly #clock: Clock;
  readonly #ends: { name: string; end: End }[] = [];
  /** What is starting or ending at the moment. */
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

  /** From now on nothing new may begin. */
  get isStopping(): boolean {
    return this.#stopping !== undefined;
  }

  /** A step that is under way ends as soon as it is done, the ones after it never begin. */
  stop(): Promise<void> {
    this.#stopping ??= this.#endAll();
    return this.#stopping;
  }

  /** Does something whose failure costs nothing else. */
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
    const calm = this.#clock.after(patienceMs, () => {
      this.#log.logError('main.shutdownTimedOut', new Error('Some steps did not end'), { steps: [...this.#busy] });
      resolve();
    });
    await Promise.race([ended, tooLate]);
    calm();
  }
}
