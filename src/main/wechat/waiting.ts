import type { Clock } from '../../shared/clock.ts';
import { type Off, together } from '../../shared/emitter.ts';

/** Runs it when the signal is aborted, at once when that has happened. */
export function onAbort(signal: AbortSignal, run: () => void): Off {
  if (signal.aborted) run();
  else signal.addEventListener('abort', run, { once: true });
  return () => signal.removeEventListener('abort', run);
}

/** Waits for so long, or until the signal is aborted or something else wakes it. */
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
