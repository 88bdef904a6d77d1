import type { ProactiveFeedback, ProactiveSourceContext } from '../../../shared/proactive.ts';
import { shiftLocalDate } from '../../base/zonedTime.ts';
import { type ProactiveContentState, preferenceFor } from './lineState.ts';

export const coolDownDays = 30;

const counters = { like: 'likes', dislike: 'dislikes' } as const;

/** Stores the user's feedback on a line; null removes it. Returns false when it was the same before. */
export function applyItemFeedback(
  state: ProactiveContentState,
  { contentId, primaryCategory, kind }: Pick<ProactiveSourceContext, 'contentId' | 'primaryCategory' | 'kind'>,
  value: ProactiveFeedback | null,
  { date, now }: { date: string; now: string },
): boolean {
  const previous = state.itemFeedback[contentId] ?? null;
  if (previous === value) return false;
  const category = preferenceFor(state, primaryCategory);
  state.categoryPreferences[primaryCategory] = category;
  for (const votes of [category, state.kindPreferences[kind]]) {
    // The end of a cool-down may have halved the votes since.
    if (previous) votes[counters[previous]] = Math.max(0, votes[counters[previous]] - 1);
    if (value) votes[counters[value]] += 1;
  }
  if (value) state.itemFeedback[contentId] = value;
  else delete state.itemFeedback[contentId];

  const isTooDisliked = category.dislikes >= 3 && category.dislikes >= category.likes + 2;
  if (!isTooDisliked || category.cooledUntilLocalDate === null) {
    category.cooledUntilLocalDate = isTooDisliked ? shiftLocalDate(date, coolDownDays) : null;
    category.recoveryPenaltyPending = false;
  }
  category.lastFeedbackAt = now;
  return true;
}
