import { setTimeout as sleep } from 'node:timers/promises';
import { longPressModeIds } from '../../src/shared/interactionPacks.ts';
import type { Figure } from '../figure.ts';
import { memoryOf } from '../processes.ts';
import { playRound } from '../rounds.ts';
import { hasPet, leaveAlone } from '../subject.ts';

/** Memory of all processes, with shared memory counted once. */
export const memory: Figure = {
  name: 'Memory',
  unit: 'MB',
  goal: { ratio: 1.8 },
  measure: async ({ processes }) => memoryOf(processes()),
};

/** An idle pet moves now and then, and falls asleep after five minutes. None of that may use up memory. */
export const quietMemory: Figure = {
  name: 'Memory, 10 quiet min',
  unit: 'MB',
  goal: { ratio: 2.2 },
  async measure(subject) {
    // The bare page was idle while the pet was measured.
    if (await hasPet(subject)) {
      await leaveAlone(subject);
      await sleep(10 * 60_000);
    }
    return memoryOf(subject.processes());
  },
};

/** Enough to show a leak. Thirty of each would take half an hour. */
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
