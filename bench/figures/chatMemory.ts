import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { FeatureFigure } from '../figure.ts';
import { openLongChat } from '../longHistory.ts';

const tidyUp = () => {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
};

/** What a long talk leaves in memory. */
export const chatMemory: FeatureFigure = {
  name: 'Memory after 100 turns',
  unit: 'MB',
  goal: { value: 30 },
  async measure() {
    const chat = await openLongChat();
    await chat.say('Hello', ['Hi']);
    tidyUp();
    const before = process.memoryUsage().rss;
    for (let turn = 0; turn < 100; turn++)
      await chat.say(`Tell me more, ${turn}`, Array(20).fill('Once upon a time. '));
    tidyUp();
    const grown = process.memoryUsage().rss - before;
    await chat.close();
    return Math.max(0, grown / 1_000_000);
  },
};
