/*
 * Times the reading of one conversation from a long history, with the opening of the history left
 * out.
 */
import type { FeatureFigure } from '../figure.ts';
import { openLongHistory } from '../longHistory.ts';
import { timeOf } from '../repeat.ts';

export const historyOpening: FeatureFigure = {
  name: 'Conversation opened',
  unit: 'ms',
  goal: { value: 20 },
  async measure() {
    const history = await openLongHistory();
    // Index 3 reads conversation-12, so no run repeats the conversation of another index.
    const time = timeOf((index) => history.getMessages({ conversationId: `conversation-${index * 4}` }));
    history.close();
    return time;
  },
};
