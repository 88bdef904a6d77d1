import { systemClock } from '../../shared/clock.ts';
import type { PetWindowController } from '../petWindow/petWindowController.ts';

/** The longest wait, in case the page never gets ready. */
const patienceMs = 10_000;

/**
 * Resolves when the pet is visible. Whatever starts other programs waits for it, since they would slow the pet down.
 */
export function petIsDrawn({ pet }: { pet: Pick<PetWindowController, 'getPetWindow'> }): Promise<void> {
  const window = pet.getPetWindow();
  if (!window || window.isVisible()) return Promise.resolve();
  return new Promise((resolve) => {
    const stopWaiting = systemClock.after(patienceMs, resolve);
    window.on('ready-to-show', () => {
      stopWaiting();
      resolve();
    });
  });
}
