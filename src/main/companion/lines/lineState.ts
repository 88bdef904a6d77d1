import { z } from 'zod';
import { type ProactiveCategory, proactiveCategories, proactiveFeedbackValues } from '../../../shared/proactive.ts';
import type { StateStore } from '../../base/stateFile.ts';
import { type ContentStateGiven, openContentState } from '../base/contentState.ts';
import { count, instant, localDate, storedPackId } from '../base/fields.ts';
import { lineId } from './linePack.ts';

export const categoriesPerDay = 5;
export const rememberedDays = 7;
export const recentLines = 200;
/** No day may have more, whatever the caller asks for. */
export const mostLinesPerDay = 3;

const categoryPreference = z.strictObject({
  likes: count,
  dislikes: count,
  /** After many dislikes the category is not offered until this date. */
  cooledUntilLocalDate: localDate.nullable(),
  /** After a cool-down the category has half its weight, until it is next chosen for a day. */
  recoveryPenaltyPending: z.boolean(),
  blocked: z.boolean(),
  lastFeedbackAt: instant.nullable(),
});

export type CategoryPreference = z.infer<typeof categoryPreference>;

const kindPreference = z.strictObject({ likes: count, dislikes: count });
const knownCategory = z.enum(proactiveCategories, { error: ({ input }) => `未知分类：${input}` });
const dayCategories = z.array(z.enum(proactiveCategories)).max(categoriesPerDay);
const countToday = count.max(mostLinesPerDay);

const dailySelection = z.strictObject({
  localDate,
  packId: storedPackId,
  categories: dayCategories,
  shownContentIds: z.array(lineId).max(mostLinesPerDay),
  shownCategories: z.array(z.enum(proactiveCategories)).max(mostLinesPerDay),
  shownCount: countToday,
  conversationSeedShownCount: count.max(1),
  /** Lines that were closed without feedback. */
  neutralClosureCount: countToday,
  lastShownAt: instant.nullable(),
});

export type DailySelection = z.infer<typeof dailySelection>;

const proactiveContentState = z.strictObject({
  schemaVersion: z.literal(1),
  revision: count,
  updatedAt: instant,
  itemFeedback: z
    .record(lineId, z.enum(proactiveFeedbackValues))
    .refine((feedback) => Object.keys(feedback).length <= 5000, 'itemFeedback 超过上限'),
  categoryPreferences: z.partialRecord(knownCategory, categoryPreference),
  kindPreferences: z.strictObject({ ambient_line: kindPreference, conversation_seed: kindPreference }),
  /** Oldest first. */
  recentShownIds: z.array(lineId).max(recentLines),
  /** The plan of one day. */
  dailySelection: dailySelection.nullable(),
  categorySelectionHistory: z.array(z.strictObject({ localDate, categories: dayCategories })).max(rememberedDays),
  lastAccountedLocalDate: localDate.nullable(),
  lastTrustedWallClockAt: instant.nullable(),
});

export type ProactiveContentState = z.infer<typeof proactiveContentState>;
export type ProactiveContentStateStore = StateStore<ProactiveContentState>;

export const openProactiveContentState = (given: ContentStateGiven): ProactiveContentStateStore =>
  openContentState(given, {
    path: 'state.json',
    schema: proactiveContentState,
    begin: (stamp) => ({
      schemaVersion: 1,
      ...stamp,
      itemFeedback: {},
      categoryPreferences: {},
      kindPreferences: { ambient_line: { likes: 0, dislikes: 0 }, conversation_seed: { likes: 0, dislikes: 0 } },
      recentShownIds: [],
      dailySelection: null,
      categorySelectionHistory: [],
      lastAccountedLocalDate: null,
      lastTrustedWallClockAt: null,
    }),
  });

const defaultCategoryPreference: Readonly<CategoryPreference> = {
  likes: 0,
  dislikes: 0,
  cooledUntilLocalDate: null,
  recoveryPenaltyPending: false,
  blocked: false,
  lastFeedbackAt: null,
};

export const preferenceFor = (state: ProactiveContentState, category: ProactiveCategory): CategoryPreference => ({
  ...defaultCategoryPreference,
  ...state.categoryPreferences[category],
});

export const isOffered = ({ blocked, cooledUntilLocalDate }: CategoryPreference, date: string) =>
  !blocked && !(cooledUntilLocalDate !== null && cooledUntilLocalDate > date);
