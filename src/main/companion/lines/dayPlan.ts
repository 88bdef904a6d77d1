import { proactiveCategories } from '../../../shared/proactive.ts';
import { shiftLocalDate } from '../../base/zonedTime.ts';
import { coolDownDays } from './lineFeedback.ts';
import {
  categoriesPerDay,
  type DailySelection,
  isOffered,
  type ProactiveContentState,
  preferenceFor,
  rememberedDays,
} from './lineState.ts';
import { preferenceWeight, weightedDeterministicDraw } from './weightedDraw.ts';

/** Makes sure that the date has its plan, unless it is over. Returns false when nothing changed. */
export function planDay(state: ProactiveContentState, packId: string, date: string, now: string): boolean {
  const hasRecovered = recoverCooledCategories(state, date);
  if (isOver(state, date)) return hasRecovered;
  if (state.dailySelection?.localDate === date) state.dailySelection.packId = packId;
  else startDay(state, packId, date);
  state.lastTrustedWallClockAt = now;
  return true;
}

/** Whether the date already had its plan. It can come back when the user travels west or the clock is set back. */
function isOver(state: ProactiveContentState, date: string): boolean {
  const { lastAccountedLocalDate: last, dailySelection, categorySelectionHistory } = state;
  if (last === null || dailySelection?.localDate === date) return false;
  // A date further ahead than any journey can explain came from a wrong clock, and would stop the lines until it comes.
  return shiftLocalDate(date, 1) === last || categorySelectionHistory.some(({ localDate }) => localDate === date);
}

function startDay(state: ProactiveContentState, packId: string, date: string): void {
  // More lines are remembered than a pack has. After a day without a line the older half is forgotten.
  if (state.dailySelection?.shownCount === 0) {
    state.recentShownIds = state.recentShownIds.slice(Math.ceil(state.recentShownIds.length / 2));
  }
  const categories = selectDailyCategories(state, packId, date);
  state.dailySelection = emptyPlan(packId, date, categories);
  state.categorySelectionHistory = [...state.categorySelectionHistory, { localDate: date, categories }].slice(
    -rememberedDays,
  );
  for (const category of categories) {
    const preference = state.categoryPreferences[category];
    if (preference) preference.recoveryPenaltyPending = false;
  }
  state.lastAccountedLocalDate = date;
}

const emptyPlan = (packId: string, localDate: string, categories: DailySelection['categories']): DailySelection => ({
  localDate,
  packId,
  categories,
  shownContentIds: [],
  shownCategories: [],
  shownCount: 0,
  conversationSeedShownCount: 0,
  neutralClosureCount: 0,
  lastShownAt: null,
});

/** Draws the categories of the day. Liked ones are more likely, recent ones less. */
function selectDailyCategories(state: ProactiveContentState, packId: string, date: string) {
  const weights = proactiveCategories.flatMap((category) => {
    const preference = preferenceFor(state, category);
    if (!isOffered(preference, date)) return [];
    const recent = state.categorySelectionHistory.filter(({ categories }) => categories.includes(category)).length;
    const rest = { recent, penalty: preference.recoveryPenaltyPending };
    return [[category, preferenceWeight(preference, 2, rest)] as const];
  });
  return weightedDeterministicDraw(new Map(weights), ['categories', packId, date], categoriesPerDay);
}

function recoverCooledCategories(state: ProactiveContentState, date: string): boolean {
  const recovered = Object.values(state.categoryPreferences).filter(
    ({ cooledUntilLocalDate: until }) =>
      // Further ahead than a cool-down lasts (and a journey takes): it began while the clock was wrong.
      until !== null && (until <= date || until > shiftLocalDate(date, coolDownDays + 1)),
  );
  for (const preference of recovered) {
    preference.likes = Math.floor(preference.likes / 2);
    preference.dislikes = Math.floor(preference.dislikes / 2);
    preference.cooledUntilLocalDate = null;
    preference.recoveryPenaltyPending = true;
  }
  return recovered.length > 0;
}
