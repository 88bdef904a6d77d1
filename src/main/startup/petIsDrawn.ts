import { systemClock } from '../../shared/clock.ts';
import type { PetWindowController } from '../petWindow/petWindowController.ts';

/** A page that never gets ready holds up nobody for longer. */
const patienceMs = 10_000;

/** For whatever starts other programs: the pet comes first. */
export function petIsDrawn({ pet }: { pet: Pick<PetWindowController, 'getPetWindow'> }): Promise<void> {
  const window = pet.getPetWindow();
  if (!window || window.isVisible()) return Promise.resolve();
  return new Promise((resolve) => {
    const calm = systemClock.after(patienceMs, resolve);
    window.on('ready-to-show', () => {
      calm();
      resolve();
    });
  });
}
