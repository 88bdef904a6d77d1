import { setTimeout as sleep } from 'node:timers/promises';

/** Polls less and less often, up to this pause, so that parallel tests do not slow each other down. */
const longestPause = 200;

/**
 * Polls until `ask` returns something other than null, undefined and false, and returns that. `what` is for the error.
 * The patience is long because a busy machine takes several times as long for everything.
 */
export async function until<Answer>(
  what: string,
  ask: () => Promise<Answer | null | undefined | false> | Answer | null | undefined | false,
  { patience = 45_000, pause = 30 } = {},
): Promise<Answer> {
  let next = pause;
  for (const end = Date.now() + patience; ; await sleep(next)) {
    next = Math.max(pause, Math.min(next * 1.2, longestPause));
    const answer = await ask();
    if (answer !== null && answer !== undefined && answer !== false) return answer;
    if (Date.now() > end) throw new Error(`Waited ${patience / 1000} s in vain for ${what}`);
  }
}
