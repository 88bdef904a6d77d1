/*
 * Times the listing of conversations in a long history. Opening and closing the history stay
 * outside the timed call.
 */
import type { FeatureFigure } from '../figure.ts';
import { openLongHistory } from '../longHistory.ts';
import { timeOf } from '../repeat.ts';

export const historyList: FeatureFigure = {
  name: 'Conversation list',
  unit: 'ms',
  goal: { value: 30 },
  async measure() {
    const history = await openLongHistory();
    const time = timeOf(() => history.listConversations());
    history.close();
    return time;
  },
};
