import { type RefObject, useEffect, useState } from 'react';

/** The pet falls over first, and is not caught while it does. */
const unnoticedMs = 1180;

/** True once the pointer moves near a pet that plays dead. */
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
