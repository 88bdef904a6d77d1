/*
 * Decides when the pet's window ignores the mouse and tells main so through petApi.setIgnoreMouse.
 * The gesture state gives a mode, and in auto mode a pointer move, a resize or a change of outline
 * tests the pointer's noted place against the clickable elements and the character. The place
 * lives in a ref with an effect of its own, which must be set up first, so that a place is noted
 * or forgotten before the test reads it.
 */
import { type RefObject, useEffect, useRef } from 'react';
import type { Off } from '../../../../shared/emitter.ts';
import { idleMotionTiming } from '../character/petBehavior.ts';
import { hitTestCharacter, onCharacterOutlineChange } from '../characterOutline.ts';
import { petApi } from '../petApi.ts';
import type { PetInteractionState } from './petInteractions.ts';

/** Whether the pet's window takes clicks: only on something to click, everywhere, or nowhere. */
export type MousePassthroughMode = 'auto' | 'capture' | 'ignore';

/** A poked character moves under the pointer for so long, and a little longer to be sure. */
const passthroughReleaseDelayMs = idleMotionTiming.pokeMs + 80;

const clickable = '.bubble, .bubble-compact-wrap, .dock, .reminder-proposal-card, .docked-reminder-card';

/**
 * A carried pet captures the mouse. Once it is let go, a scene or toss that still runs gives
 * ignore: a thrown pet with gesturePhase idle and toss phase outbound ignores clicks until that
 * phase is idle.
 */
export function passthroughModeOf({ gesturePhase, scene, tossVisual, longPressMode }: PetInteractionState) {
  const isHeld = gesturePhase === 'lifted' && (scene !== null || tossVisual.phase === 'lifted');
  if (isHeld && longPressMode !== 'idle') return 'capture';
  return scene !== null || tossVisual.phase !== 'idle' ? 'ignore' : 'auto';
}

export function useMousePassthrough(enabled = true, mode: MousePassthroughMode = 'auto'): void {
  const pointer = usePointerPlace();
  useEffect(() => {
    if (enabled && mode === 'auto') return passClicksBeside(petApi.setIgnoreMouse, pointer);
    petApi.setIgnoreMouse(enabled && mode === 'ignore');
  }, [enabled, mode, pointer]);
}

interface Place {
  x: number;
  y: number;
}

/** The pointer's place on the page, also while the window ignores clicks. */
function usePointerPlace(): RefObject<Place | null> {
  const place = useRef<Place>(null);
  useEffect(() => {
    const attention = new AbortController();
    const { signal } = attention;
    const note = ({ clientX: x, clientY: y }: MouseEvent) => {
      place.current = { x, y };
    };
    const forget = () => {
      place.current = null;
    };
    addEventListener('mousemove', note, { signal, capture: true });
    document.documentElement.addEventListener('mouseleave', forget, { signal });
    return () => attention.abort();
  }, []);
  return place;
}

/** Lets clicks through to the desktop, except on the character and on what can be clicked. */
function passClicksBeside(setIgnoreMouse: (ignore: boolean) => void, pointer: RefObject<Place | null>): Off {
  const attention = new AbortController();
  const { signal } = attention;
  // Undefined differs from both true and false, so the first look always reaches setIgnoreMouse.
  // Later calls go out only on a change.
  let isIgnoring: boolean | undefined;
  let isHeld = false;
  let release: ReturnType<typeof setTimeout> | undefined;

  const ignore = (next: boolean) => {
    if (next !== isIgnoring) setIgnoreMouse(next);
    isIgnoring = next;
  };
  const isTaken = ({ x, y }: Place) => {
    const element = document.elementFromPoint(x, y);
    return element?.closest(clickable) != null || hitTestCharacter(x, y, () => element?.closest('.pet-drag') != null);
  };
  const letGo = () => {
    if (!isHeld) return;
    clearTimeout(release);
    // isHeld stays true during the delay, so look keeps the window taking clicks. A new press
    // clears this timer.
    release = setTimeout(() => {
      isHeld = false;
      look();
    }, passthroughReleaseDelayMs);
  };

  const look = () => ignore(!isHeld && !(pointer.current && isTaken(pointer.current)));
  look();
  addEventListener('mousemove', look, { signal });
  document.documentElement.addEventListener('mouseleave', look, { signal });
  // The pet may also move or change under a pointer that rests.
  addEventListener('resize', look, { signal });
  // The subscription returns its own unsubscribe function, which the abort then runs.
  signal.addEventListener('abort', onCharacterOutlineChange(look));
  addEventListener(
    'pointerdown',
    ({ button, target }) => {
      if (button !== 0 || !(target instanceof Element) || !target.closest('.pet-drag')) return;
      clearTimeout(release);
      isHeld = true;
      ignore(false);
    },
    { signal, capture: true },
  );
  addEventListener('pointerup', letGo, { signal, capture: true });
  addEventListener('pointercancel', letGo, { signal, capture: true });
  addEventListener('contextmenu', letGo, { signal, capture: true });
  // Without capture only the window's own blur arrives here, since the blur of an element does not
  // bubble.
  addEventListener('blur', letGo, { signal });
  return () => {
    attention.abort();
    clearTimeout(release);
    // Leaves the window taking clicks. When the mode changes, the next effect runs after this and
    // sets its own value.
    setIgnoreMouse(false);
  };
}
