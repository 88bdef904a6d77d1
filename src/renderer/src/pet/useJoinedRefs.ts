import { type RefCallback, useCallback } from 'react';

/** Joins two ref callbacks for one element. */
export const useJoinedRefs = <Wanted>(first: RefCallback<Wanted>, second: RefCallback<Wanted>): RefCallback<Wanted> =>
  useCallback(
    (element) => {
      const ends = [first(element), second(element)];
      return () => {
        for (const end of ends) end?.();
      };
    },
    [first, second],
  );
