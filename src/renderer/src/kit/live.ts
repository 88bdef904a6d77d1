import { useEffect, useState, useSyncExternalStore } from 'react';
import { Emitter, type Off } from '../../../shared/emitter.ts';

/** Something whose state is there at once after a change: several changes in one frame see each other. */
export abstract class Live<State> {
  #state: State;
  readonly #changes = new Emitter<{ change: [] }>();

  constructor(initial: State) {
    this.#state = initial;
  }

  get state(): State {
    return this.#state;
  }

  readonly onChange = (listener: () => void): Off => this.#changes.on('change', listener);

  /** Begins whatever it does by itself, and answers the end of that. */
  abstract start(): Off;

  protected become(next: State): void {
    if (next === this.#state) return;
    this.#state = next;
    this.#changes.emit('change');
  }
}

/** Keeps one for the life of the component, which is drawn again with every change. */
export function useLive<Machine extends Live<unknown>>(create: () => Machine): Machine {
  const [machine] = useState(create);
  useSyncExternalStore(machine.onChange, () => machine.state);
  useEffect(() => machine.start(), [machine]);
  return machine;
}
