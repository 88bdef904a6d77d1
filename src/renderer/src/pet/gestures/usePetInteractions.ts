import { type PointerEvent, useEffect, useMemo, useState } from 'react';
import { together } from '../../../../shared/emitter.ts';
import { defaultInteractionPackRegistry } from '../../../../shared/interactionPacks.ts';
import { prefersReducedMotion } from '../../kit/reducedMotion.ts';
import { pageTime } from '../pageTime.ts';
import { petApi } from '../petApi.ts';
import { longPressModes } from '../petLongPressModes/longPressModes.ts';
import { followPointer, sampleOf } from './followPointer.ts';
import { type PetInteractionSettings, PetInteractions } from './petInteractions.ts';

const defaultPetStage = () => ({
  displayId: -1,
  width: Math.max(1, screen.availWidth, innerWidth),
  height: Math.max(1, screen.availHeight, innerHeight),
  homeAnchor: { x: 0.5, y: 0.5 },
});

/** Recognises gestures on the pet. The bindings go on the character's element. */
export function usePetInteractions({
  liftEnabled = true,
  shakeEnabled = true,
  interactionPacks = defaultInteractionPackRegistry,
}: Partial<PetInteractionSettings>) {
  const [pet] = useState(
    () =>
      new PetInteractions({
        api: petApi,
        time: pageTime,
        random: Math.random,
        prefersReducedMotion,
        defaultPetStage,
        modes: longPressModes,
      }),
  );
  useEffect(() => {
    const toss = petApi.onPetTossStateChanged((visual) => pet.showToss(visual));
    return together(followPointer(pet), toss, pet.start());
  }, [pet]);
  useEffect(
    () => pet.configure({ liftEnabled, shakeEnabled, interactionPacks }),
    [pet, liftEnabled, shakeEnabled, interactionPacks],
  );
  return { pet, bindings: useMemo(() => bindingsOf(pet), [pet]) };
}

function bindingsOf(pet: PetInteractions) {
  return {
    /** True for a press that lifts the pet at once or soon. */
    onPointerDown(event: PointerEvent<HTMLElement>): boolean {
      const { button, nativeEvent, currentTarget, pointerId, screenX, screenY, clientX, clientY } = event;
      if (button === 1 || pet.state.shake.phase !== 'idle') event.preventDefault();
      const { left, top, width, height } = currentTarget.getBoundingClientRect();
      const center = { x: screenX + left + width / 2 - clientX, y: screenY + top + height / 2 - clientY };
      const isSoon = pet.press(button, sampleOf(nativeEvent), center);
      if (pet.state.dragging) hold(currentTarget, pointerId);
      return isSoon;
    },
    onLostPointerCapture: ({ pointerId }: PointerEvent) => pet.losePointer(pointerId, 'lost-capture'),
    onAuxClick: (event: { preventDefault(): void }) => event.preventDefault(),
  };
}

/** Captures the pointer, so that moves outside the window count. Where that fails, the gesture works within it. */
function hold(element: HTMLElement, pointerId: number): void {
  try {
    element.setPointerCapture(pointerId);
  } catch {}
}
