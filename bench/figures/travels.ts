import type { FeatureFigure } from '../figure.ts';
import { loadDuring } from '../processes.ts';
import { choosePet, type Subject } from '../subject.ts';
import { watchMain } from '../watchMain.ts';

/** Runs in the page: throws the pet to the right and waits until it is home again. */
const toss = `(async () => {
  const landed = new Promise((resolve) => api.onPetTossStateChanged(({ phase }) => phase === 'idle' && resolve()));
  const { position: [x, y] } = await api.beginPetTossLift({ mode: 'toss' });
  const hand = (way) => ({ pivot: { x: x + way, y }, bodyAngleDeg: 0 });
  for (let way = 0; way < 300; way += 20) {
    api.movePetTossLift({ ...hand(way), windowPosition: [x + way, y], tossEnergyEligible: true });
    await new Promise(requestAnimationFrame);
  }
  await api.releasePetTossLift({ ...hand(300), reducedMotion: false });
  await landed;
})()`;

/** Runs in the page: the first ten seconds of a walk around the screen. */
const lap = `(async () => {
  await api.beginPetWindowDrag();
  api.moveWindow(5, 300);
  await api.endPetWindowDrag();
  setTimeout(api.cancelPetDockPatrol, 10_000);
  await api.startPetDockPatrol();
})()`;

/** Starts a pet, and measures it while its page runs the script `travel`. */
async function measure(
  travel: string,
  watch: (pet: Subject, go: () => Promise<unknown>) => Promise<number>,
): Promise<number> {
  const subject = await choosePet();
  try {
    await subject.start();
    const page = await subject.pet.window('pet');
    return await watch(subject, () => page.evaluate(travel));
  } finally {
    await subject.pet.end();
    await subject.screen.close();
  }
}

const figures = (name: string, travel: string): [frames: FeatureFigure, work: FeatureFigure] => [
  {
    name: `${name}, 95th interval`,
    unit: 'ms',
    goal: { value: 18 },
    measure: () => measure(travel, async (subject, go) => (await watchMain(subject, go)).frameInterval),
  },
  {
    name: `${name}, main`,
    unit: '%',
    goal: { value: 10 },
    measure: () => measure(travel, ({ pet }, go) => loadDuring([pet.pid], go)),
  },
];

export const [tossFrames, tossWork] = figures('Toss', toss);
export const [lapFrames, lapWork] = figures('Walk', lap);

/** Load of all processes while the pet walks. */
export const lapLoad: FeatureFigure = {
  name: 'Walk, all',
  unit: '%',
  goal: { value: 12 },
  measure: () => measure(lap, ({ processes }, go) => loadDuring(processes(), go)),
};
