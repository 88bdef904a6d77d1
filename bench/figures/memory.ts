import { setTimeout as sleep } from 'node:timers/promises';
import { longPressModeIds } from '../../src/shared/interactionPacks.ts';
import type { Figure } from '../figure.ts';
import { memoryOf } from '../processes.ts';
import { playRound } from '../rounds.ts';
import { hasPet, leaveAlone } from '../subject.ts';

/** Of all processes, with what they share counted once. */
export const memory: Figure = {
  name: 'Memory',
  unit: 'MB',
  goal: { ratio: 1.8 },
  measure: async ({ processes }) => memoryOf(processes()),
};

/** Whoever is left alone stirs all the time and falls asleep after five minutes. */
export const quietMemory: Figure = {
  name: 'Memory, 10 quiet min',
  unit: 'MB',
  goal: { ratio: 2.2 },
  async measure(subject) {
    // A page without a pet has been as quiet all the while.
    if (await hasPet(subject)) {
      await leaveAlone(subject);
      await sleep(10 * 60_000);
    }
    return memoryOf(subject.processes());
  },
};

/** Shortened: what a round leaves behind shows after a few. Thirty of each would take half an hour. */
const rounds = 5;

export const playedMemory: Figure = {
  name: `Memory, ${rounds} of each game`,
  unit: 'MB',
  goal: { ratio: 2.2 },
  async measure(subject) {
    const { pet, processes } = subject;
    if (await hasPet(subject)) {
      const window = await pet.window('pet');
      for (let round = 0; round < rounds * longPressModeIds.length; round++)
        await playRound(pet, window, async () => {});
    }
    return memoryOf(processes());
  },
};
