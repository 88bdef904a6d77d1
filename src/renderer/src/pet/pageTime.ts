import type { PageTime } from './gestures/turns.ts';

export const pageTime: PageTime = {
  now: () => performance.now(),
  after(milliseconds, run) {
    const timer = setTimeout(run, milliseconds);
    return () => clearTimeout(timer);
  },
  nextFrame(run) {
    const frame = requestAnimationFrame(run);
    return () => cancelAnimationFrame(frame);
  },
};

const reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)');

export const prefersReducedMotion = (): boolean => reducedMotion().matches;

export function onReducedMotionChange(listener: () => void): () => void {
  const preference = reducedMotion();
  preference.addEventListener('change', listener);
  return () => preference.removeEventListener('change', listener);
}
