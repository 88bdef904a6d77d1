import { startVirtualScreen } from '../../scripts/virtualScreen.mjs';
import type { LongPressModeId } from '../../src/shared/interactionPacks.ts';
import { Pet } from '../../test/harness/pet.ts';
import type { FeatureFigure } from '../figure.ts';
import { playRound } from '../rounds.ts';

const games = ['shot-put', 'burrow', 'bubble', 'paper-plane'] as const satisfies LongPressModeId[];

/** Runs in the page: resolves at the end of the game with the average milliseconds per frame. */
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

/** Plays on a large screen until each full-screen game had its turns. Returns the frame times by game. */
async function playAll(): Promise<Map<string, number[]>> {
  const screen = await startVirtualScreen({ width: 1920, height: 1080 });
  const pet = new Pet(screen, {});
  const times = new Map<string, number[]>(games.map((game) => [game, []]));
  try {
    await pet.start();
    await pet.hush();
    const window = await pet.window('pet');
    while (games.some((game) => times.get(game)!.length < rounds)) {
      const [game, milliseconds] = await playRound(pet, window, () => window.evaluate<number>(countFrames));
      times.get(game)?.push(milliseconds);
    }
  } finally {
    await pet.end();
    await screen.close();
  }
  return times;
}

let played: Promise<Map<string, number[]>> | undefined;

/** At least 50 frames a second, in the better of the turns: other load can slow down one of them. */
export const gameFrames: FeatureFigure[] = games.map((game) => ({
  name: `A frame of ${game}`,
  unit: 'ms',
  goal: { value: 20 },
  async measure() {
    played ??= playAll();
    return Math.min(...(await played).get(game)!);
  },
}));
