import type { ProactiveMoment, ProactiveSourceKind } from '../../../shared/proactive.ts';
import type { CompanionLine, LinePack } from './linePack.ts';
import {
  type DailySelection,
  isOffered,
  mostLinesPerDay,
  type ProactiveContentState,
  preferenceFor,
} from './lineState.ts';
import { combineWeights, preferenceWeight, weightedDeterministicDraw } from './weightedDraw.ts';

const pauseMs = 2 * 60 * 60_000;

/** Any line but a nudge, which the pet does not say. */
export type SayableLine = CompanionLine & { kind: ProactiveSourceKind };

export interface ChoiceOfLine {
  pack: LinePack;
  state: ProactiveContentState;
  plan: DailySelection;
  moment: ProactiveMoment;
  /** Countries whose holidays count, see `marketsForLocale`. */
  markets: readonly string[];
  now: number;
}

/** A few lines a day, with pauses between them, and no more after two were closed without feedback. */
export function canShowMoreToday(plan: DailySelection, maxPerDay: number, now: number): boolean {
  const { shownCount, neutralClosureCount, lastShownAt } = plan;
  const hasRested = lastShownAt === null || now - Date.parse(lastShownAt) >= pauseMs;
  return shownCount < Math.min(mostLinesPerDay, maxPerDay) && neutralClosureCount < 2 && hasRested;
}

export function selectMomentItem(choice: ChoiceOfLine): SayableLine | undefined {
  const { pack, state, plan, moment } = choice;
  const candidates = pack.items.filter((line): line is SayableLine => fits(line, choice));
  const weights = candidates.map(({ id, primaryCategory, kind }) => {
    const category = preferenceWeight(preferenceFor(state, primaryCategory), 2);
    return [id, combineWeights(category, preferenceWeight(state.kindPreferences[kind], 1.5))] as const;
  });
  const seedKey = ['items', pack.packId, plan.localDate, moment, plan.shownCount];
  const [drawn] = weightedDeterministicDraw(new Map(weights), seedKey, 1);
  return candidates.find(({ id }) => id === drawn);
}

function fits(line: CompanionLine, { state, plan, moment, markets, now }: ChoiceOfLine): boolean {
  const { id, moments, primaryCategory, kind } = line;
  return (
    kind !== 'nudge' &&
    (kind !== 'conversation_seed' || plan.conversationSeedShownCount === 0) &&
    moments.includes(moment) &&
    plan.categories.includes(primaryCategory) &&
    !plan.shownCategories.includes(primaryCategory) &&
    isOffered(preferenceFor(state, primaryCategory), plan.localDate) &&
    state.itemFeedback[id] !== 'dislike' &&
    !state.recentShownIds.includes(id) &&
    occasionActive(line, now, markets)
  );
}

function occasionActive({ occasion }: CompanionLine, now: number, markets: readonly string[]): boolean {
  if (!occasion) return true;
  return occasion.windows.some(
    ({ market, validFrom, expiresAt }) =>
      markets.includes(market) && Date.parse(validFrom) <= now && now < Date.parse(expiresAt),
  );
}
