import type { FeatureFigure } from '../figure.ts';
import { openLongChat } from '../longHistory.ts';
import { percentile } from '../repeat.ts';

function* clockTicks() {
  for (let piece = 0; piece < 1_000; piece++) yield `${performance.now()} `;
}

/** Time of a piece of a reply from the provider to the listeners of the chat. */
export const replyDelay: FeatureFigure = {
  name: 'Word of a reply',
  unit: 'ms',
  goal: { value: 2 },
  async measure() {
    const chat = await openLongChat();
    const delays: number[] = [];
    chat.service.subscribe((event) => {
      if (event.type === 'request-chunk') delays.push(performance.now() - Number(event.delta));
    });
    await chat.say('What time is it?', clockTicks());
    await chat.close();
    return percentile(delays, 0.95);
  },
};
