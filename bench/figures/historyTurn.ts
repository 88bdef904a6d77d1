/*
 * Times how long it takes to append a turn to a long history.
 */
import type { FeatureFigure } from '../figure.ts';
import { appendTurn, openLongHistory } from '../longHistory.ts';
import { timeOf } from '../repeat.ts';

export const historyTurn: FeatureFigure = {
  name: 'Message stored',
  unit: 'ms',
  goal: { value: 10 },
  async measure() {
    const history = await openLongHistory();
    const now = Date.now();
    // Each index writes to another conversation, all with the same time stamp.
    const time = timeOf((index) => appendTurn(history, `conversation-${index}`, now));
    history.close();
    return time;
  },
};
