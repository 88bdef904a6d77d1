declare const queueMicrotask: (run: () => void) => void;

export type Off = () => void;

/** One function that calls all of them. */
export const together =
  (...ends: readonly Off[]): Off =>
  () => {
    for (const end of ends) end();
  };

/**
 * Calls listeners by event name. `on` returns a function that removes this listener. When a listener throws, the others
 * still run and `emit` returns; the error is thrown again in a microtask, as an uncaught error.
 */
export class Emitter<Events extends Record<string, unknown[]>> {
  readonly #listeners = new Map<keyof Events, Set<(details: unknown[]) => void>>();

  on<Name extends keyof Events>(event: Name, listener: (...details: Events[Name]) => void): Off {
    const call = (details: unknown[]) => listener(...(details as Events[Name]));
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(call));
    return () => void listeners.delete(call);
  }

  emit<Name extends keyof Events>(event: Name, ...details: Events[Name]): void {
    for (const call of [...(this.#listeners.get(event) ?? [])]) {
      try {
        call(details);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}
