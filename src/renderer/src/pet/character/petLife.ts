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

interface PetLifeSurroundings {
  time: PageTime;
  /** From 0 to below 1. */
  random(): number;
  prefersReducedMotion(): boolean;
  onReducedMotionChange(listener: () => void): Off;
}

/** The pet's own small life: it blinks, stirs and dozes off, and notices what is done to it. */
export class PetLife extends Live<PetBehaviorState> {
  readonly #around: PetLifeSurroundings;
  readonly #waits = new Map<string, { since: string; end: Off }>();
  #situation: PetSituation = { status: 'idle', dragging: false, docked: false, suspended: false };
  #pokeFrame: Off = () => {};

  constructor(around: PetLifeSurroundings) {
    super(calmBehavior(around.prefersReducedMotion()));
    this.#around = around;
  }

  start(): Off {
    const followMotion = () =>
      this.#happen({ type: 'reduced-motion-changed', reduced: this.#around.prefersReducedMotion() });
    const end = this.#around.onReducedMotionChange(followMotion);
    followMotion();
    return () => {
      end();
      this.#pokeFrame();
      for (const wait of this.#waits.values()) wait.end();
      this.#waits.clear();
    };
  }

  /** Takes notice of what goes on around the pet. */
  face(situation: PetSituation): void {
    const { status, dragging, docked } = this.#situation;
    this.#situation = situation;
    const hasTurned = situation.status !== status || situation.dragging !== dragging;
    const isWanted = situation.dragging || situation.status !== 'idle';
    if ((hasTurned && isWanted) || (situation.docked && !docked)) this.#happen({ type: 'interacted' });
    else this.#happen();
  }

  /** Each tap pokes the pet anew. */
  readonly tap = (): void => {
    this.#pokeFrame();
    this.#happen({ type: 'interacted' }, { type: 'poke-changed', poked: false });
    this.#pokeFrame = this.#around.time.nextFrame(() => this.#happen({ type: 'poke-changed', poked: true }));
  };

  readonly pointerEnter = (): void => this.#happen({ type: 'hover-changed', hovered: true }, { type: 'interacted' });

  readonly pointerLeave = (): void => this.#happen({ type: 'hover-changed', hovered: false });

  #happen(...events: PetBehaviorEvent[]): void {
    this.become(events.reduce(petBehaviorReducer, this.state));
    const { time, random } = this.#around;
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
        this.#happen(...plan.events(random));
      });
      this.#waits.set(name, { since: plan.since, end });
    }
    if (due.length > 0) this.#happen(...due);
  }
}
