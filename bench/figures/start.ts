import type { Figure } from '../figure.ts';

const starts = 5;

/** From the first process to the first picture on the screen; the middle one of several starts. */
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
