import { clampShare } from '../../../../shared/curves.ts';

/** Which step a playback is in after a time, and how much of it is over. After the last one it stays at its end. */
export function stepAt<Name extends string>(
  durations: readonly (readonly [step: Name, milliseconds: number])[],
  elapsedMs: number,
): { step: Name; share: number } {
  let from = 0;
  for (const [step, milliseconds] of durations) {
    if (elapsedMs < from + milliseconds) return { step, share: clampShare((elapsedMs - from) / milliseconds) };
    from += milliseconds;
  }
  return { step: durations.at(-1)![0], share: 1 };
}

export const totalOf = (durations: readonly (readonly [step: string, milliseconds: number])[]): number =>
  durations.reduce((sum, [, milliseconds]) => sum + milliseconds, 0);
