import { type RefObject, useEffect, useEffectEvent } from 'react';
import { clamp } from '../../../../shared/curves.ts';
import type { Off } from '../../../../shared/emitter.ts';
import { pageTime } from '../pageTime.ts';
import { edgeTurnOf } from './edgeTurn.ts';
import { gentleBeatMs, untilBeat } from './moves.ts';

/** How far the highlights in the eyes move. */
const reachPx = { x: 1.8, y: 1.4 };
/** Smaller moves cannot be seen, and each one repaints the character. */
const stepPx = 0.4;

/** The eyes follow the pointer. Styles are set directly, since rendering the component costs more. */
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
    const offset = (share: number, reach: number) => `${(stepPx * Math.round((share * reach) / stepPx)).toFixed(1)}px`;
    const offsets = { '--look-x': offset(x, reachPx.x), '--look-y': offset(y, reachPx.y) };
    for (const [name, value] of Object.entries(offsets)) {
      if (element.style.getPropertyValue(name) !== value) element.style.setProperty(name, value);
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
        forgetLook ??= pageTime.after(untilBeat(pageTime, gentleBeatMs), () => {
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
