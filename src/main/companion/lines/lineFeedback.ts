import type { ProactiveFeedback, ProactiveSourceContext } from '../../../shared/proactive.ts';
import { shiftLocalDate } from '../../base/zonedTime.ts';
import { type ProactiveContentState, preferenceFor } from './lineState.ts';

export const coolDownDays = 30;

const counters = { like: 'likes', dislike: 'dislikes' } as const;

/** Keeps what the user thinks of a line, or takes it back. Answers whether that is new. */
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
    // A rest may have halved the votes since.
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
