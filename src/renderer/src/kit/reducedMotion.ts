import { useSyncExternalStore } from 'react';

const reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)');

export const prefersReducedMotion = (): boolean => reducedMotion().matches;

export function onReducedMotionChange(listener: () => void): () => void {
  const preference = reducedMotion();
  preference.addEventListener('change', listener);
  return () => preference.removeEventListener('change', listener);
}

export const useReducedMotion = (): boolean => useSyncExternalStore(onReducedMotionChange, prefersReducedMotion);
