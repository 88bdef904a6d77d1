import { setTimeout as sleep } from 'node:timers/promises';
import { startVirtualScreen } from '../../scripts/virtualScreen.mjs';
import { Pet } from '../../test/harness/pet.ts';
import { until } from '../../test/harness/until.ts';
import type { FeatureFigure } from '../figure.ts';
import { familyOf, loadDuring } from '../processes.ts';

/** Measures the rest screen with a single scene, on a large screen. */
async function atRest(sceneId: string, measure: (pet: Pet, pressedAt: number) => Promise<number>): Promise<number> {
  const screen = await startVirtualScreen({ width: 1920, height: 1080 });
  const pet = new Pet(screen, {});
  try {
    await pet.start();
    await pet.hush();
    // The first key of a new keyboard makes the desktop bind its shortcuts again, and it would miss the next ones.
    await pet.hand.key('Shift_L');
    const settings = await pet.openSettings();
    const preferences = { mode: 'fixed', fixedSceneId: sceneId, enabledSceneIds: [sceneId] };
    await settings.evaluate(`api.setRestScreenPreferences(${JSON.stringify(preferences)})`);
    const pressedAt = performance.now();
    await pet.hand.key('ctrl+alt+l');
    return await measure(pet, pressedAt);
  } finally {
    await pet.end();
    await screen.close();
  }
}

/** Time from the shortcut to the rest screen. */
export const restScreenDelay: FeatureFigure = {
  name: 'Rest screen',
  unit: 'ms',
  goal: { value: 500 },
  measure: () =>
    atRest('playground-walk', async (pet, pressedAt) => {
      await until('the rest screen', () => pet.shows('rest-screen'), { pause: 5 });
      return performance.now() - pressedAt;
    }),
};

/** Load of the walk, in percent of one core. */
export const restWalk: FeatureFigure = {
  name: 'Minute of the walk',
  unit: '%',
  goal: { value: 35 },
  measure: () =>
    atRest('playground-walk', async (pet) => {
      await pet.window('rest-screen');
      // Gives the scene time to appear.
      await sleep(4000);
      return loadDuring(familyOf(pet.pid), () => sleep(60_000));
    }),
};

/** Average time between two frames of the football scene. */
export const footballFrames: FeatureFigure = {
  name: 'Football, each frame',
  unit: 'ms',
  goal: { value: 20 },
  measure: () =>
    atRest('desktop-football', async (pet) => {
      const window = await pet.window('rest-screen');
      await sleep(4000);
      return window.evaluate(`new Promise((tell) => {
        let frames = 0;
        const began = performance.now();
        requestAnimationFrame(function count(now) {
          frames++;
          if (now - began < 9000) requestAnimationFrame(count);
          else tell((now - began) / frames);
        });
      })`);
    }),
};
