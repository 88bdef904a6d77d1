import type { Clock } from '../../shared/clock.ts';
import { type Off, together } from '../../shared/emitter.ts';

/** Calls `run` when the signal is aborted, or at once if it already is. */
export function onAbort(signal: AbortSignal, run: () => void): Off {
  if (signal.aborted) run();
  else signal.addEventListener('abort', run, { once: true });
  return () => signal.removeEventListener('abort', run);
}

/** Resolves after the time, when the signal is aborted, or when `wake` is called. */
export async function rest(
  clock: Clock,
  milliseconds: number,
  signal: AbortSignal,
  onWakeUp: (wake: () => void) => Off = () => () => {},
): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const off = together(clock.after(milliseconds, resolve), onAbort(signal, resolve), onWakeUp(resolve));
  await promise;
  off();
}
