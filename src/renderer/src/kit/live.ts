import { useLayoutEffect, useState, useSyncExternalStore } from 'react';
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

  /** Changes a part of the state. */
  protected patch(changes: Partial<Pick<State, keyof State>>): void {
    this.become({ ...this.#state, ...changes });
  }
}

/** Some models speak faster than anybody can draw. */
export const frameMs = 16;

/** Passes on the first change at once, and those that follow within that time together. */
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

/**
 * Keeps one for the life of the component, which is drawn again with every
 * change, or at most once in `paceMs` where changes come thick and fast.
 */
export function useLive<Machine extends Live<unknown>>(create: () => Machine, paceMs = 0): Machine {
  const [machine] = useState(create);
  const [subscribe] = useState(() => (paceMs ? paced(machine.onChange, paceMs) : machine.onChange));
  useSyncExternalStore(subscribe, () => machine.state);
  // Before the first picture: whatever main has to say is on its way while that is drawn.
  useLayoutEffect(() => machine.start(), [machine]);
  return machine;
}

/** One part of the state; what draws it is drawn again only when this part has become another. */
export const usePart = <State, Part>(
  live: Pick<Live<State>, 'state' | 'onChange'>,
  select: (state: State) => Part,
): Part => useSyncExternalStore(live.onChange, () => select(live.state));
