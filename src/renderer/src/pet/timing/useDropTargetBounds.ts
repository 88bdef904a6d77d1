import { useCallback, useRef } from 'react';
import { dropTargetInnerRect } from '../../kit/characterResources.ts';
import { noteCharacterMove } from '../characterOutline.ts';
import { petApi } from '../petApi.ts';

/** The longest time that the character moves after a change. */
const dropTargetTrackingMs = 950;

/** Reports to main where files can be dropped on the character, whenever that changes. */
export function useDropTargetBounds() {
  const tracking = useRef<() => void>(() => {});
  const ref = useCallback((element: HTMLElement | null) => {
    if (!element) return;
    const tracker = trackDropTarget(element);
    tracking.current = tracker.track;
    return () => {
      tracking.current = () => {};
      tracker.stop();
    };
  }, []);
  const retrack = useCallback(() => tracking.current(), []);
  return { ref, retrack };
}

function trackDropTarget(element: HTMLElement) {
  const attention = new AbortController();
  const { signal } = attention;
  let sent = '';
  let deadline = 0;
  let frame: number | undefined;

  const measure = () => {
    const rect = dropTargetInnerRect(element.getBoundingClientRect());
    const told = JSON.stringify(rect);
    if (told !== sent) {
      petApi.setPetDropTargetBounds(rect);
      noteCharacterMove();
    }
    sent = told;
    frame = performance.now() < deadline ? requestAnimationFrame(measure) : undefined;
  };
  const track = () => {
    deadline = performance.now() + dropTargetTrackingMs;
    frame ??= requestAnimationFrame(measure);
  };
  const trackOwn = ({ target }: Event) => {
    if (target === element) track();
  };

  element.addEventListener('transitionrun', trackOwn, { signal });
  element.addEventListener('animationstart', trackOwn, { signal });
  addEventListener('resize', track, { signal });
  track();
  return {
    track,
    stop: () => {
      attention.abort();
      if (frame !== undefined) cancelAnimationFrame(frame);
    },
  };
}
