import type { AppWindow } from '../test/harness/appWindow.ts';
import { reachFor, stateOf, untilAtRest } from '../test/harness/livingPet.ts';
import type { Pet } from '../test/harness/pet.ts';
import { until } from '../test/harness/until.ts';

/** Lifts the pet and lets it go, so that it plays its next game. Returns the game and the result of `watch`. */
export async function playRound<Seen>(
  pet: Pet,
  window: AppWindow,
  watch: () => Promise<Seen>,
): Promise<[game: string, seen: Seen]> {
  const { x, y } = await reachFor(pet, window);
  await pet.hand.press('middle');
  const game = await until('the pet to be lifted', async () => {
    const { longPressMode = 'idle' } = await stateOf(window);
    return longPressMode !== 'idle' && longPressMode;
  });
  await pet.hand.move({ x: x - 300, y: y - 100 }, 500);
  await pet.hand.release('middle');
  const seen = await watch();
  await untilAtRest(window);
  return [game, seen];
}
