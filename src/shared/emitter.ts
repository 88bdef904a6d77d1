declare const queueMicrotask: (run: () => void) => void;

export type Off = () => void;

/** Ends several things at once. */
export const together =
  (...ends: readonly Off[]): Off =>
  () => {
    for (const end of ends) end();
  };

/**
 * Listeners by event name. What `on` gives back removes exactly that listener. One that fails robs neither the others
 * nor who emits: its error ends up where this program reports all that nobody caught.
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
