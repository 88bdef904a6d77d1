import { useSyncExternalStore } from 'react';

const onResize = (measure: () => void) => {
  addEventListener('resize', measure);
  return () => removeEventListener('resize', measure);
};

/** Follows changes: a window may have no size yet when its page first renders. */
export const useWindowSize = (): { width: number; height: number } => ({
  width: useSyncExternalStore(onResize, () => innerWidth),
  height: useSyncExternalStore(onResize, () => innerHeight),
});
