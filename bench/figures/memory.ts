import type { Figure } from '../figure.ts';
import { memoryOf } from '../processes.ts';

/** Of all processes, with what they share counted once. */
export const memory: Figure = {
  name: 'Memory',
  unit: 'MB',
  goal: { ratio: 1.8 },
  measure: async ({ processes }) => memoryOf(processes()),
};
