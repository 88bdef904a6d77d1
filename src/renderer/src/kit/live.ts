import { useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { Emitter, type Off } from '../../../shared/emitter.ts';

/** State outside of React, with change events. A change can be read at once, not only after the next render. */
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

  /** Starts timers and subscriptions, and returns the function that ends them. */
  abstract start(): Off;

  protected become(next: State): void {
    if (next === this.#state) return;
    this.#state = next;
    this.#changes.emit('change');
  }

  protected patch(changes: Partial<Pick<State, keyof State>>): void {
    this.become({ ...this.#state, ...changes });
  }
}

/** Redraws at most 60 times a second, however fast changes come. */
export const frameMs = 16;

/** Calls the listener for the first change at once, and then at most once per interval. */
const paced =
  (subscribe: Live<unknown>['onChange'], milliseconds: number): typeof subscribe =>
  (listener) => {
    let isResting = false;
    let hasMore = false;
    const tell = () => {
      if (isResting) {
        hasMore = true;
        return;
      }
      isResting = true;
      setTimeout(() => {
        const isBehind = hasMore;
        isResting = false;
        hasMore = false;
        if (isBehind) tell();
      }, milliseconds);
      listener();
    };
    return subscribe(tell);
  };

/** Creates the object once per component, starts it, and renders again on every change, or at most every `paceMs`. */
export function useLive<Machine extends Live<unknown>>(create: () => Machine, paceMs = 0): Machine {
  const [machine] = useState(create);
  const [subscribe] = useState(() => (paceMs ? paced(machine.onChange, paceMs) : machine.onChange));
  useSyncExternalStore(subscribe, () => machine.state);
  // A layout effect, so that requests to main are on their way while the first picture is painted.
  useLayoutEffect(() => machine.start(), [machine]);
  return machine;
}

/** Selects a part of the state. The component renders again only when that part changes. */
export const usePart = <State, Part>(
  live: Pick<Live<State>, 'state' | 'onChange'>,
  select: (state: State) => Part,
): Part => useSyncExternalStore(live.onChange, () => select(live.state));
