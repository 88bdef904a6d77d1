/*
 * Reports by how many megabytes the resident memory of this process grows over a hundred turns of
 * twenty pieces each.
 */
import type { FeatureFigure } from '../figure.ts';
import { openLongChat } from '../longHistory.ts';
import { collectGarbage } from '../processes.ts';

/** Memory that is still in use after a long conversation. */
export const chatMemory: FeatureFigure = {
  name: 'Memory after 100 turns',
  unit: 'MB',
  goal: { value: 30 },
  async measure() {
    const chat = await openLongChat();
    // One turn before the first reading keeps the one-time costs of a first reply out of the
    // growth.
    await chat.say('Hello', ['Hi']);
    collectGarbage();
    const before = process.memoryUsage().rss;
    for (let turn = 0; turn < 100; turn++)
      await chat.say(`Tell me more, ${turn}`, Array(20).fill('Once upon a time. '));
    collectGarbage();
    const grown = process.memoryUsage().rss - before;
    await chat.close();
    // Memory that shrank counts as no growth.
    return Math.max(0, grown / 1_000_000);
  },
};
