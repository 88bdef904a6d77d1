import { setTimeout as sleep } from 'node:timers/promises';

/** What takes long is asked for less often, so that many tests at once do not keep each other busy with questions. */
const longestPause = 200;

/**
 * Asks again and again until there is an answer. The error says what was waited
 * for. On a machine that many share, everything takes several times as long.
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
