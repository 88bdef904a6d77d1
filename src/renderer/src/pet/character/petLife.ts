import type { Off } from '../../../../shared/emitter.ts';
import { Live } from '../../kit/live.ts';
import type { PageTime } from '../gestures/turns.ts';
import {
  calmBehavior,
  type PetBehaviorEvent,
  type PetBehaviorState,
  type PetSituation,
  petBehaviorReducer,
  planBehavior,
} from './petBehavior.ts';

interface PetLifeGiven {
  time: PageTime;
  /** From 0 to below 1. */
  random(): number;
  prefersReducedMotion(): boolean;
  onReducedMotionChange(listener: () => void): Off;
}

/** Runs the behavior in petBehavior.ts: applies events and waits for those that are planned. */
export class PetLife extends Live<PetBehaviorState> {
  readonly #given: PetLifeGiven;
  readonly #waits = new Map<string, { since: string; end: Off }>();
  #situation: PetSituation = { status: 'idle', dragging: false, docked: false, suspended: false };
  #pokeFrame: Off = () => {};

  constructor(given: PetLifeGiven) {
    super(calmBehavior(given.prefersReducedMotion()));
    this.#given = given;
  }

  start(): Off {
    const followMotion = () =>
      this.#dispatch({ type: 'reduced-motion-changed', reduced: this.#given.prefersReducedMotion() });
    const end = this.#given.onReducedMotionChange(followMotion);
    followMotion();
    return () => {
      end();
      this.#pokeFrame();
      for (const wait of this.#waits.values()) wait.end();
      this.#waits.clear();
    };
  }

  /** Takes the new situation. A drag, a conversation and an edge of the screen keep the pet awake. */
  setSituation(situation: PetSituation): void {
    const { status, dragging, docked } = this.#situation;
    this.#situation = situation;
    const hasTurned = situation.status !== status || situation.dragging !== dragging;
    const isWanted = situation.dragging || situation.status !== 'idle';
    if ((hasTurned && isWanted) || (situation.docked && !docked)) this.#dispatch({ type: 'interacted' });
    else this.#dispatch();
  }

  /** The poke is shown one frame later, so that a second tap restarts its animation. */
  readonly tap = (): void => {
    this.#pokeFrame();
    this.#dispatch({ type: 'interacted' }, { type: 'poke-changed', poked: false });
    this.#pokeFrame = this.#given.time.nextFrame(() => this.#dispatch({ type: 'poke-changed', poked: true }));
  };

  readonly pointerEnter = (): void => this.#dispatch({ type: 'hover-changed', hovered: true }, { type: 'interacted' });

  readonly pointerLeave = (): void => this.#dispatch({ type: 'hover-changed', hovered: false });

  #dispatch(...events: PetBehaviorEvent[]): void {
    this.become(events.reduce(petBehaviorReducer, this.state));
    const { time, random } = this.#given;
    const due: PetBehaviorEvent[] = [];
    for (const [name, plan] of Object.entries(planBehavior(this.state, this.#situation))) {
      const wait = this.#waits.get(name);
      if (wait?.since === plan?.since) continue;
      wait?.end();
      this.#waits.delete(name);
      if (!plan) continue;
      const delay = plan.afterMs(random);
      if (delay === 0) {
        due.push(...plan.events(random));
        continue;
      }
      const end = time.after(delay, () => {
        this.#waits.delete(name);
        this.#dispatch(...plan.events(random));
      });
      this.#waits.set(name, { since: plan.since, end });
    }
    if (due.length > 0) this.#dispatch(...due);
  }
}
