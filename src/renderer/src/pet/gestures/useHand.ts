import { type PointerEvent, useState } from 'react';
import { usePart } from '../../kit/live.ts';
import type { Composer } from '../composer/composer.ts';
import type { PetPlace } from '../petPlace.ts';
import type { Voice } from '../speech/useVoice.ts';
import { useDeferredAction } from '../timing/useDeferredAction.ts';
import { isAtPlay } from './petInteractions.ts';
import { quickRepressWindowMs } from './quickTap.ts';
import { usePetInteractions } from './usePetInteractions.ts';

interface HandGiven {
  place: PetPlace;
  voice: Voice;
  composer: Composer;
  /** Something waits for an answer beside the pet, so it must not be lifted. */
  isNeeded: boolean;
}

/** Gestures on the character, and the pet's answer to a tap. The bindings go on the character's element. */
export function useHand({ place, voice, composer, isNeeded }: HandGiven) {
  const { bubbles, replies, profile, reactions } = voice;
  const { tossEnabled, interactionPacks } = profile.state;
  const liftEnabled = tossEnabled && !isNeeded;
  const { pet, bindings } = usePetInteractions({ liftEnabled, shakeEnabled: tossEnabled, interactionPacks });
  const isHeld = usePart(pet, ({ dragging }) => dragging);
  const hasMoved = usePart(pet, ({ moved }) => moved);
  const isPlaying = usePart(pet, isAtPlay);
  const isShaken = usePart(pet, ({ shake }) => shake.phase !== 'idle');
  const [isHovering, setHovering] = useState(false);
  const [taps, setTaps] = useState(0);
  const [touches, setTouches] = useState(0);
  const isInteractive = place.isFree && !isPlaying;
  const tap = useDeferredAction(() => isInteractive && replies.answerTap(composer), quickRepressWindowMs);

  const noteTouch = () => setTouches((count) => count + 1);
  return {
    pet,
    liftEnabled,
    isHeld,
    hasMoved,
    isPlaying,
    isShaken,
    isHovering,
    isInteractive,
    taps,
    /** Counts how often somebody touched the pet or pointed at it. */
    touches,
    forgetTap: tap.cancel,
    bindings: {
      ...bindings,
      onClick() {
        if (isShaken || pet.didMove() || pet.didActivateLift()) return;
        reactions.interrupt();
        setTaps((count) => count + 1);
        noteTouch();
        tap.schedule(liftEnabled);
      },
      onPointerEnter() {
        setHovering(true);
        noteTouch();
      },
      onPointerLeave: () => setHovering(false),
      onPointerDown(event: PointerEvent<HTMLElement>) {
        tap.cancel();
        reactions.interrupt();
        noteTouch();
        const isQuick = bindings.onPointerDown(event);
        if (isQuick && bubbles.active?.descriptor.kind === 'tap') bubbles.dismissActive();
      },
    },
  };
}
