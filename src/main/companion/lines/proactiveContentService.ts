/*
 * Keeps the day's plan, its counts and the recent lines in one state store, and answers for lines
 * out of the active pack. `select` first lets `planDay` bring the plan up to date, then checks the
 * limits, picks a line, writes it down as shown and only then returns it with its text in the
 * wanted language. Feedback and neutral closures go back into the same store, where later choices
 * read them. The pack can be swapped between two calls, while the state stays.
 */
import type {
  ProactiveFeedback,
  ProactiveMoment,
  ProactiveSource,
  ProactiveSourceContext,
} from '../../../shared/proactive.ts';
import type { Language } from '../../../shared/values.ts';
import { type Calendar, dateOf } from '../base/contentState.ts';
import { textIn } from '../base/fields.ts';
import { planDay } from './dayPlan.ts';
import { canShowMoreToday, type SayableLine, selectMomentItem } from './lineChoice.ts';
import { applyItemFeedback } from './lineFeedback.ts';
import type { LinePack } from './linePack.ts';
import { type ProactiveContentStateStore, recentLines } from './lineState.ts';

/** Chooses the few lines that the pet says on a day, and learns from what the user thinks of them. */
export class ProactiveContentService {
  readonly #state: ProactiveContentStateStore;
  readonly #calendar: Calendar;
  readonly #markets: readonly string[];
  #pack: LinePack;
  #source: ProactiveSource = 'builtin';
  /**
   * Starts as the pack's own `generatedAt`; `activate` replaces it together with the pack and its
   * source, so the three belong together.
   */
  #manifestGeneratedAt: string;

  constructor(given: {
    pack: LinePack;
    state: ProactiveContentStateStore;
    calendar: Calendar;
    /** Whose holidays count, see `marketsForLocale`. */
    markets: readonly string[];
  }) {
    this.#pack = given.pack;
    this.#state = given.state;
    this.#calendar = given.calendar;
    this.#markets = given.markets;
    this.#manifestGeneratedAt = given.pack.generatedAt;
  }

  activate(pack: LinePack, source: ProactiveSource, manifestGeneratedAt: string): void {
    this.#pack = pack;
    this.#source = source;
    this.#manifestGeneratedAt = manifestGeneratedAt;
  }

  activePackInfo(): { packId: string; manifestGeneratedAt: string } {
    return { packId: this.#pack.packId, manifestGeneratedAt: this.#manifestGeneratedAt };
  }

  /**
   * Returns a line for the moment, or undefined when none fits or the day has had enough. Throws when the choice cannot
   * be saved.
   */
  select(moment: ProactiveMoment, language: Language, maxPerDay: number): ProactiveSourceContext | undefined {
    const { date, now } = this.#today();
    const pack = this.#pack;
    // This must come before the state is read: the checks and the choice below need the plan that
    // `planDay` leaves for this date and pack.
    this.#state.update((state) => planDay(state, pack.packId, date, now));
    const state = this.#state.current;
    const plan = state.dailySelection;
    const instant = Date.parse(now);
    // The date is compared again, so a missing plan or one of another day yields no line instead
    // of being counted against today.
    if (plan?.localDate !== date || !canShowMoreToday(plan, maxPerDay, instant)) return undefined;
    const line = selectMomentItem({ pack, state, plan, moment, markets: this.#markets, now: instant });
    if (!line) return undefined;
    // Saved before the line is handed out: if saving throws, the caller gets no line, so none is
    // shown without being counted.
    this.#recordShown(line, now);
    const { id, kind, primaryCategory, text } = line;
    return {
      contentId: id,
      packId: pack.packId,
      source: this.#source,
      kind,
      primaryCategory,
      moment,
      language,
      text: textIn(text, language),
    };
  }

  /** Null removes the feedback. Returns false when it was the same before. */
  setFeedback(context: ProactiveSourceContext, value: ProactiveFeedback | null): boolean {
    return this.#state.update((state) => applyItemFeedback(state, context, value, this.#today()));
  }

  /** Called when a line of that day was closed without feedback. */
  recordNeutralClosure(localDate: string): void {
    this.#state.update(({ dailySelection: plan }) => {
      if (plan?.localDate !== localDate) return false;
      // Stops at 3, so further closures on that day change nothing: 2 becomes 3, and 3 stays 3.
      plan.neutralClosureCount = Math.min(3, plan.neutralClosureCount + 1);
      return true;
    });
  }

  #recordShown({ id, primaryCategory, kind }: SayableLine, now: string): void {
    this.#state.update((state) => {
      // `select` has just checked that there is a plan, hence the assertion; do not call this
      // without that check.
      const plan = state.dailySelection!;
      plan.shownContentIds.push(id);
      plan.shownCategories.push(primaryCategory);
      plan.shownCount += 1;
      if (kind === 'conversation_seed') plan.conversationSeedShownCount += 1;
      plan.lastShownAt = now;
      // The newest id goes last, and only the last `recentLines` are kept.
      state.recentShownIds = [...state.recentShownIds, id].slice(-recentLines);
      state.lastTrustedWallClockAt = now;
    });
  }

  #today(): { date: string; now: string } {
    const instant = this.#calendar.clock.now();
    return { date: dateOf(instant, this.#calendar), now: new Date(instant).toISOString() };
  }
}

/** Countries whose holidays the pet celebrates. */
export function marketsForLocale(locale: string): string[] {
  try {
    // `maximize` fills in the likely region: 'zh' becomes 'zh-Hans-CN' and gets both markets,
    // while 'zh-TW' keeps its region and gets only 'GLOBAL'.
    return new Intl.Locale(locale).maximize().region === 'CN' ? ['GLOBAL', 'CN'] : ['GLOBAL'];
  } catch {
    // `Intl.Locale` throws on a malformed tag.
    return ['GLOBAL'];
  }
}
