import { type RefObject, useEffect, useEffectEvent } from 'react';
import { clamp } from '../../../../shared/curves.ts';
import type { Off } from '../../../../shared/emitter.ts';
import { pageTime } from '../pageTime.ts';
import { edgeTurnOf } from './edgeTurn.ts';

/** How far the lights in the eyes wander. */
const reachPx = { x: 1.8, y: 1.4 };
/** Each look draws the character's picture anew. For lights that wander by two pixels so many are enough. */
const restMs = 100;

/** The eyes follow the pointer, without drawing the component anew. */
export function useGaze(view: RefObject<HTMLElement | null>, isAllowed: boolean): void {
  const look = useEffectEvent((pointer: { x: number; y: number } | null) => {
    const element = view.current;
    if (!element) return;
    const { left, top, width, height } = element.getBoundingClientRect();
    const { mirrored, upsideDown } = edgeTurnOf(element);
    const share = (distance: number, size: number, isTurned: boolean) =>
      clamp(distance / (0.42 * size), -1, 1) * (isTurned ? -1 : 1);
    const [x, y] =
      pointer && isAllowed
        ? [
            share(pointer.x - left - width / 2, width, mirrored),
            share(pointer.y - top - height / 2, height, upsideDown),
          ]
        : [0, 0];
    const offsets = { '--look-x': `${(x * reachPx.x).toFixed(2)}px`, '--look-y': `${(y * reachPx.y).toFixed(2)}px` };
    for (const [name, offset] of Object.entries(offsets)) {
      if (element.style.getPropertyValue(name) !== offset) element.style.setProperty(name, offset);
    }
  });

  useEffect(() => {
    if (!isAllowed) look(null);
  }, [isAllowed]);

  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    let newest: { x: number; y: number };
    let forgetLook: Off | undefined;
    const stop = () => {
      forgetLook?.();
      forgetLook = undefined;
    };
    addEventListener(
      'pointermove',
      ({ clientX: x, clientY: y }) => {
        newest = { x, y };
        forgetLook ??= pageTime.after(restMs, () => {
          forgetLook = undefined;
          look(newest);
        });
      },
      { signal },
    );
    const rest = () => {
      stop();
      look(null);
    };
    addEventListener('blur', rest, { signal });
    return () => {
      listening.abort();
      stop();
    };
  }, []);
}
