import { useEffect, useState } from 'react';
import { prefersReducedMotion } from '../pageTime.ts';

/**
 * Counts from 0 to `beats` - 1 and over again, once in `loopMs`. An endless
 * animation would keep the whole page drawing; this draws a few times a second.
 */
export function useBeat(beats: number, loopMs: number): number | null {
  const [beat, setBeat] = useState<number | null>(() => (prefersReducedMotion() ? null : 0));
  useEffect(() => {
    if (prefersReducedMotion()) return;
    const timer = setInterval(() => setBeat((now) => ((now ?? 0) + 1) % beats), loopMs / beats);
    return () => clearInterval(timer);
  }, [beats, loopMs]);
  return beat;
}
