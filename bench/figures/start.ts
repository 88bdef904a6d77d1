import type { Figure } from '../figure.ts';

const starts = 5;

/** Time from the first process to the first picture on the screen, as the median of several starts. */
export const start: Figure = {
  name: 'Start',
  unit: 'ms',
  goal: { ratio: 1.6 },
  async measure(subject) {
    const times: number[] = [];
    while (times.length < starts) {
      await subject.pet.quit();
      times.push(await subject.start());
    }
    return times.sort((a, b) => a - b)[Math.floor(starts / 2)]!;
  },
};
