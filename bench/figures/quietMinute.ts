import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../../test/harness/until.ts';
import type { Figure } from '../figure.ts';
import { loadDuring } from '../processes.ts';
import { leaveAlone, type Subject } from '../subject.ts';

async function workInAMinute(subject: Subject): Promise<number> {
  await leaveAlone(subject);
  return loadDuring(subject.processes(), () => sleep(60_000));
}

/** Load of an idle pet, which breathes, blinks and moves a little, in percent of one core. */
export const quietMinute: Figure = {
  name: 'Quiet minute',
  unit: '%',
  goal: { value: 2 },
  measure: workInAMinute,
};

/** The same after it has fallen asleep, which takes five minutes. */
export const sleepingMinute: Figure = {
  name: 'Sleeping minute',
  unit: '%',
  goal: { value: 1.3 },
  async measure(subject) {
    await leaveAlone(subject);
    const window = await subject.pet.window('pet');
    // The bare page counts as asleep.
    const rests = `(document.querySelector('.original-pet')?.dataset.idlePhase ?? 'sleeping') === 'sleeping'`;
    await until('the pet to sleep', () => window.evaluate(rests), { pause: 2000, patience: 400_000 });
    return workInAMinute(subject);
  },
};
