import type { Off } from '../../../../shared/emitter.ts';
import type { PetInteractions, PointerSample } from './petInteractions.ts';

export const sampleOf = ({ pointerId, screenX, screenY, clientX, clientY }: PointerEvent): PointerSample => ({
  pointerId,
  point: { x: screenX, y: screenY },
  pageCorner: { x: screenX - clientX, y: screenY - clientY },
});

/** Every point that the browser merged into one event. Older WebKits do not tell them. */
const wayOf = (event: PointerEvent) =>
  event.getCoalescedEvents?.().map(({ screenX, screenY, timeStamp }) => ({
    point: { x: screenX, y: screenY },
    atMs: timeStamp,
  }));

const isOnCharacter = ({ target }: Event) => target instanceof Element && target.closest('.pet-drag') !== null;

/** Passes the pointer's events to the pet. A gesture begins on the pet, but may go on and end anywhere. */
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
  // The menu takes the release, and the page hears nothing of it.
  addEventListener('contextmenu', () => interrupt('pointer-cancel'), { signal });
  document.addEventListener(
    'visibilitychange',
    () => (document.visibilityState === 'hidden' ? interrupt('hidden') : pet.forgetTap()),
    { signal },
  );
  return () => attention.abort();
}
