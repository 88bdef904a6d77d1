import { clampShare } from '../../../../shared/curves.ts';

/** The step of a playback at a time, and the share of it that is over. After the end: the end of the last step. */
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
