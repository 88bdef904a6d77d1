/*
 * Runs one reaction at a time through reacting, recovering and idle, telling the show callback of
 * each phase. At least one reaction must be allowed before a start, since drawing from an empty
 * list throws.
 */
import type { Off } from '../../../../shared/emitter.ts';
import type { ShakeReactionSpec } from '../../../../shared/interactionPacks.ts';
import type { PageTime } from '../gestures/turns.ts';
import { drawShakeReaction, emptyShakeBag, type ShakeBag } from './shakeBag.ts';
import { calmShake, type ShakeImpulse, type ShakeState } from './shakeState.ts';

/** Plays the pet's reaction to a shake, and then its recovery. */
export class ShakeReactions {
  readonly #time: PageTime;
  readonly #random: () => number;
  readonly #show: (state: ShakeState) => void;
  #reactions: readonly ShakeReactionSpec[] = [];
  #bag: ShakeBag = emptyShakeBag;
  #timer: Off = () => {};

  constructor(time: PageTime, random: () => number, show: (state: ShakeState) => void) {
    this.#time = time;
    this.#random = random;
    this.#show = show;
  }

  allow(reactions: readonly ShakeReactionSpec[]): void {
    this.#reactions = reactions;
    // Forgets the last reaction too, so the first one from the new list may repeat it.
    this.#bag = emptyShakeBag;
  }

  start(impulse: ShakeImpulse, sourceWasLifted: boolean): void {
    const { reaction, bag } = drawShakeReaction(
      this.#bag,
      this.#random,
      this.#reactions.map(({ id }) => id),
    );
    this.#bag = bag;
    const { reactionDurationMs, recoveryDurationMs } = this.#reactions.find(({ id }) => id === reaction)!;
    // Without this, the timer of an earlier shake would end the new reaction.
    this.#timer();
    this.#show({ phase: 'reacting', reaction, impulse, sourceWasLifted });
    this.#timer = this.#time.after(reactionDurationMs, () => {
      this.#show({ phase: 'recovering', reaction, impulse, sourceWasLifted });
      // Kept in the same field, so stop and start can cancel the recovery as well.
      this.#timer = this.#time.after(recoveryDurationMs, () =>
        this.#show({ phase: 'idle', reaction: 'none', impulse, sourceWasLifted }),
      );
    });
  }

  stop(): void {
    this.#timer();
    this.#show(calmShake);
  }
}
