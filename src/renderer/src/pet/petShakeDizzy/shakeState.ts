import type { ShakeReactionId } from '../../../../shared/interactionPacks.ts';

export type ShakePhase = 'idle' | 'reacting' | 'recovering';

/** The last direction of a shake, and its strength from 0 to 1. */
export interface ShakeImpulse {
  direction: -1 | 1;
  intensity: number;
}

/** What the character view shows of a shake. */
export interface ShakeState {
  phase: ShakePhase;
  reaction: ShakeReactionId | 'none';
  impulse: ShakeImpulse;
  /** Whether the pet hung from the pointer when it was shaken. */
  sourceWasLifted: boolean;
}

export const calmShake: ShakeState = {
  phase: 'idle',
  reaction: 'none',
  impulse: { direction: 1, intensity: 0 },
  sourceWasLifted: false,
};
