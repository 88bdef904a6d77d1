import { useSyncExternalStore } from 'react';

const onResize = (measure: () => void) => {
  addEventListener('resize', measure);
  return () => removeEventListener('resize', measure);
};

/** A window can have no size yet when its page is drawn for the first time. */
export const useWindowSize = (): { width: number; height: number } => ({
  width: useSyncExternalStore(onResize, () => innerWidth),
  height: useSyncExternalStore(onResize, () => innerHeight),
});
