import type { Off } from '../../../../shared/emitter.ts';
import type { PetInteractions, PointerSample } from './petInteractions.ts';

export const sampleOf = ({ pointerId, screenX, screenY, clientX, clientY }: PointerEvent): PointerSample => ({
  pointerId,
  point: { x: screenX, y: screenY },
  pageCorner: { x: screenX - clientX, y: screenY - clientY },
});

/** Older WebKits know only where the pointer is now. */
const wayOf = (event: PointerEvent) =>
  event.getCoalescedEvents?.().map(({ screenX, screenY, timeStamp }) => ({
    point: { x: screenX, y: screenY },
    atMs: timeStamp,
  }));

const isOnCharacter = ({ target }: Event) => target instanceof Element && target.closest('.pet-drag') !== null;

/** A gesture begins on the pet, but goes on and ends wherever the pointer is. */
export function followPointer(pet: PetInteractions): Off {
  const attention = new AbortController();
  const { signal } = attention;
  addEventListener('pointermove', (event) => pet.move(sampleOf(event), event.buttons, wayOf(event)), { signal });
  addEventListener('pointerup', ({ pointerId }) => pet.release(pointerId), { signal });
  addEventListener('pointercancel', ({ pointerId }) => pet.losePointer(pointerId, 'pointer-cancel'), { signal });
  addEventListener('pointerdown', (event) => isOnCharacter(event) || pet.forgetTap(), { signal, capture: true });
  const interrupt = (reason: 'blur' | 'hidden' | 'pointer-cancel') => {
    pet.forgetTap();
    pet.end(reason);
  };
  addEventListener('blur', () => interrupt('blur'), { signal });
  // The release goes to the menu.
  addEventListener('contextmenu', () => interrupt('pointer-cancel'), { signal });
  document.addEventListener(
    'visibilitychange',
    () => (document.visibilityState === 'hidden' ? interrupt('hidden') : pet.forgetTap()),
    { signal },
  );
  return () => attention.abort();
}
