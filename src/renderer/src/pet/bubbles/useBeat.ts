import { useEffect, useState } from 'react';
import { useReducedMotion } from '../../kit/reducedMotion.ts';

/**
 * Counts from 0 to `beats` - 1 and over again, once in `loopMs`. An endless
 * animation would keep the whole page drawing; this draws a few times a second.
 */
export function useBeat(beats: number, loopMs: number): number | null {
  const isStill = useReducedMotion();
  const [beat, setBeat] = useState(0);
  useEffect(() => {
    if (isStill) return;
    const timer = setInterval(() => setBeat((now) => (now + 1) % beats), loopMs / beats);
    return () => clearInterval(timer);
  }, [beats, loopMs, isStill]);
  return isStill ? null : beat;
}
