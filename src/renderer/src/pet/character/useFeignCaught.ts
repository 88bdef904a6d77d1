import { type RefObject, useEffect, useState } from 'react';

/** For so long the pet may be looked at without noticing. */
const unnoticedMs = 1180;

/** Whoever comes near while the pet plays dead has caught it. */
export function useFeignCaught(view: RefObject<HTMLElement | null>, isFeigning: boolean): boolean {
  const [isCaught, setCaught] = useState(false);
  useEffect(() => {
    if (!isFeigning) return;
    const since = performance.now();
    const notice = ({ clientX, clientY }: PointerEvent) => {
      if (!view.current || performance.now() - since < unnoticedMs) return;
      const { left, top, width, height } = view.current.getBoundingClientRect();
      const distance = Math.hypot(clientX - left - width / 2, clientY - top - height / 2);
      if (distance <= Math.max(210, 1.6 * width)) setCaught(true);
    };
    addEventListener('pointermove', notice);
    return () => {
      removeEventListener('pointermove', notice);
      setCaught(false);
    };
  }, [view, isFeigning]);
  return isCaught;
}
