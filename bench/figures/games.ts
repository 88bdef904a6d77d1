import { startVirtualScreen } from '../../scripts/virtualScreen.mjs';
import type { LongPressModeId } from '../../src/shared/interactionPacks.ts';
import { Pet } from '../../test/harness/application.ts';
import { reachFor, stateOf, untilAtRest } from '../../test/harness/livingPet.ts';
import { until } from '../../test/harness/until.ts';
import type { FeatureFigure } from '../figure.ts';

const games = ['shot-put', 'burrow', 'bubble', 'paper-plane'] as const satisfies LongPressModeId[];

/** The milliseconds a frame from here on until the game is over. */
const countFrames = `new Promise((resolve) => {
  const game = document.querySelector('.pet-root').dataset;
  const started = performance.now();
  let frames = 0;
  const next = () => {
    frames++;
    if (game.longPressMode === 'idle') resolve((performance.now() - started) / frames);
    else requestAnimationFrame(next);
  };
  requestAnimationFrame(next);
})`;

const rounds = 2;

/** Plays on a large screen until each game that needs all of it had its turns. */
async function playAll(): Promise<Map<string, number[]>> {
  const screen = await startVirtualScreen({ width: 1920, height: 1080 });
  const pet = new Pet(screen, {});
  const times = new Map<string, number[]>(games.map((game) => [game, []]));
  try {
    await pet.start();
    await pet.hush();
    const window = await pet.window('pet');
    while (games.some((game) => times.get(game)!.length < rounds)) {
      const { x, y } = await reachFor(pet, window);
      await pet.hand.press('middle');
      const game = await until('the pet to be lifted', async () => {
        const { longPressMode = 'idle' } = await stateOf(window);
        return longPressMode !== 'idle' && longPressMode;
      });
      await pet.hand.move({ x: x - 300, y: y - 100 }, 500);
      await pet.hand.release('middle');
      times.get(game)?.push(await window.evaluate(countFrames));
      await untilAtRest(window);
    }
  } finally {
    await pet.end();
    await screen.close();
  }
  return times;
}

let played: Promise<Map<string, number[]>> | undefined;

/** 50 frames a second. Others use this machine too, so that the slower turn says nothing of the game. */
export const gameFrames: FeatureFigure[] = games.map((game) => ({
  name: `A frame of ${game}`,
  unit: 'ms',
  goal: { value: 20 },
  async measure() {
    played ??= playAll();
    return Math.min(...(await played).get(game)!);
  },
}));
