/*
 * Chooses one check-in for a moment of the day and records the choice, so that later ones differ
 * from it. `select` does its work inside a single update of the stored state: ids unknown to the
 * active pack go first, on a new day a used-up history is halved, and then the pick is made and
 * noted. `activate` swaps pack, source and manifest time together but leaves the state alone, so
 * the next `select` fits it to the new pack.
 */
import { type ProactiveMoment, proactiveMoments, type RoutineReminderType } from '../../../shared/proactive.ts';
import type { Language } from '../../../shared/values.ts';
import { type Calendar, dateOf } from '../base/contentState.ts';
import { sha256 } from '../base/digests.ts';
import { textIn } from '../base/fields.ts';
import type { RoutineItem, RoutinePack } from './routinePack.ts';
import { type RoutineContentState, type RoutineContentStateStore, recentCheckIns } from './routineState.ts';

export type RoutineSource = 'compiled-fallback' | 'remote-cache';

export interface RoutineSelection {
  contentId: string;
  packId: string;
  source: RoutineSource;
  moment: ProactiveMoment;
  reminderType: RoutineReminderType;
  text: string;
}

/** Chooses what the pet reminds of at a time of day. */
export class RoutineContentService {
  readonly #state: RoutineContentStateStore;
  readonly #calendar: Calendar;
  #pack: RoutinePack;
  #source: RoutineSource = 'compiled-fallback';
  #manifestGeneratedAt: string;

  constructor(given: { pack: RoutinePack; state: RoutineContentStateStore; calendar: Calendar }) {
    this.#pack = given.pack;
    this.#state = given.state;
    this.#calendar = given.calendar;
    this.#manifestGeneratedAt = given.pack.generatedAt;
  }

  activate(pack: RoutinePack, source: RoutineSource, manifestGeneratedAt: string): void {
    this.#pack = pack;
    this.#source = source;
    this.#manifestGeneratedAt = manifestGeneratedAt;
  }

  activePackInfo(): { packId: string; manifestGeneratedAt: string; source: RoutineSource } {
    return { packId: this.#pack.packId, manifestGeneratedAt: this.#manifestGeneratedAt, source: this.#source };
  }

  /** Returns a check-in for the moment, or undefined when nothing fits. Throws when the choice cannot be saved. */
  select(moment: ProactiveMoment, language: Language, scheduledAt: number): RoutineSelection | undefined {
    const pack = this.#pack;
    const item = this.#state.update((state) => {
      reconcileRoutineState(pack, state);
      if (this.#isNewDay(state)) forgetWhatFillsAMoment(pack, state);
      return pickRoutineReminder(pack, moment, scheduledAt, state);
    });
    if (!item) return undefined;
    const { id, reminderType, text } = item;
    return {
      contentId: id,
      packId: pack.packId,
      source: this.#source,
      moment,
      reminderType,
      text: textIn(text, language),
    };
  }

  /**
   * Compares calendar days, not a span of 24 hours: 23:59 and 00:01 in the calendar's time zone
   * are two days.
   */
  #isNewDay({ updatedAt }: RoutineContentState): boolean {
    const { clock } = this.#calendar;
    return dateOf(Date.parse(updatedAt), this.#calendar) !== dateOf(clock.now(), this.#calendar);
  }
}

function reconcileRoutineState(pack: RoutinePack, state: RoutineContentState): void {
  // Ids follow from an item's content, so a check-in that the new pack still holds stays blocked
  // after a change of pack.
  state.recentIds = state.recentIds.filter((id) => pack.items.some((item) => item.id === id));
  state.packId = pack.packId;
}

/**
 * When the recent check-ins include all of one moment, the older half is forgotten. Otherwise a user who has the pet on
 * only at that moment would never hear one again.
 */
function forgetWhatFillsAMoment({ items }: RoutinePack, state: RoutineContentState): void {
  const { recentIds } = state;
  // Items for other moments pass the test, so a single unused item of this moment is enough to
  // make it false.
  const isUsedUp = (moment: ProactiveMoment) =>
    items.every(({ id, moments }) => !moments.includes(moment) || recentIds.includes(id));
  // The ids stand oldest first, so the slice keeps the newer part: of 12 ids 6 remain, of 5 only
  // the last 2.
  if (proactiveMoments.some(isUsedUp)) state.recentIds = recentIds.slice(Math.ceil(recentIds.length / 2));
}

/** Never two of a type in a row, and none of the recent ones. */
function pickRoutineReminder(
  { items, packId }: RoutinePack,
  moment: ProactiveMoment,
  scheduledAt: number,
  state: RoutineContentState,
): RoutineItem | undefined {
  const slot = new Date(scheduledAt).toISOString();
  // Sorting by this hash gives an order that looks random but is the same for the same pack,
  // installation and time. Another `scheduledAt` gives another order.
  const orderKey = ({ id }: RoutineItem) => sha256([packId, state.installationSeed, slot, id].join('\0'));
  const [choice] = items
    .filter(({ moments }) => moments.includes(moment))
    .filter(({ id, reminderType }) => !state.recentIds.includes(id) && reminderType !== state.lastReminderType)
    .map((item) => ({ item, key: orderKey(item) }))
    .sort((one, other) => (one.key < other.key ? -1 : 1));
  if (!choice) return undefined;
  // A thirteenth id pushes out the oldest, which keeps the list within the bound of the state's
  // schema.
  state.recentIds = [...state.recentIds, choice.item.id].slice(-recentCheckIns);
  state.lastReminderType = choice.item.reminderType;
  return choice.item;
}
