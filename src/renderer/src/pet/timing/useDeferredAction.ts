import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';

/** Runs the latest callback at once, or after a delay in which it can be cancelled. */
export function useDeferredAction(action: () => void, delayMs: number) {
  const latest = useRef(action);
  useLayoutEffect(() => {
    latest.current = action;
  }, [action]);
  const deferred = useMemo(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const cancel = () => clearTimeout(timer);
    const schedule = (isDeferred: boolean) => {
      cancel();
      if (isDeferred) timer = setTimeout(() => latest.current(), delayMs);
      else latest.current();
    };
    return { schedule, cancel };
  }, [delayMs]);
  useEffect(() => deferred.cancel, [deferred]);
  return deferred;
}
