import { setTimeout as sleep } from 'node:timers/promises';
import type { Figure } from '../figure.ts';
import { workOf } from '../processes.ts';

const seconds = 60;

/** Part of one core that a pet takes whom nobody touches. */
export const quietMinute: Figure = {
  name: 'Quiet minute',
  unit: '%',
  goal: { value: 1 },
  async measure({ processes }) {
    const before = workOf(processes());
    await sleep(seconds * 1000);
    return ((workOf(processes()) - before) / seconds) * 100;
  },
};
