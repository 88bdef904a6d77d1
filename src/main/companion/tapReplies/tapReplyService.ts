/*
 * Chooses the reply to each tap and remembers the choice. The service holds the active pack, while
 * the round, the recent replies and the spacing counters live in the state store. A tap runs
 * `pickNextTapReply` inside one state update: it fits the state to the pack, shuffles a new round
 * if the last one is used up, picks a reply and records it. The shuffle is computed from the seed,
 * the pack id and the cycle, so the same three give the same order.
 */
import type { TapReply } from '../../../shared/proactive.ts';
import type { Language } from '../../../shared/values.ts';
import { drawNumber } from '../base/digests.ts';
import { textIn } from '../base/fields.ts';
import type { TapReplyItem, TapReplyPack } from './tapReplyPack.ts';
import {
  capabilityHintSpacing,
  chatInviteSpacing,
  recentReplies,
  type TapReplyState,
  type TapReplyStateStore,
} from './tapReplyState.ts';

/** What the pet says when it is tapped: every reply of the pack once, in an order of this installation's own. */
export class TapReplyService {
  readonly #state: TapReplyStateStore;
  #pack: TapReplyPack;

  constructor(given: { pack: TapReplyPack; state: TapReplyStateStore }) {
    this.#pack = given.pack;
    this.#state = given.state;
  }

  /**
   * Leaves the state alone; the next tap notices the other pack id and begins a new round.
   */
  activate(pack: TapReplyPack): void {
    this.#pack = pack;
  }

  activePackInfo(): Pick<TapReplyPack, 'packId' | 'generatedAt'> {
    const { packId, generatedAt } = this.#pack;
    return { packId, generatedAt };
  }

  /** Throws when the choice cannot be saved. */
  next(language: Language): TapReply {
    const { id, text } = this.#state.update((state) => pickNextTapReply(this.#pack, state));
    return { id, text: textIn(text, language) };
  }
}

function pickNextTapReply(pack: TapReplyPack, state: TapReplyState): TapReplyItem {
  // Must come first, as it clears out ids that this pack does not have.
  reconcileTapReplyState(pack, state);
  // The cycle goes into the shuffle, so raising it first gives the new round another order.
  if (state.remainingIds.length === 0) {
    state.cycle += 1;
    state.remainingIds = shuffle(pack, state);
  }
  const waiting = state.remainingIds.flatMap((id) => pack.items.find((item) => item.id === id) ?? []);
  const isNew = ({ id }: TapReplyItem) => !state.recentIds.includes(id);
  // Wishes are dropped one at a time: first both new and well spaced, then only new, then only
  // well spaced, then whatever is next. Not repeating therefore outranks spacing: if only an
  // invitation is left in a round, it comes even right after another one.
  const reply =
    waiting.find((item) => isNew(item) && tapSpacingAllows(item, state)) ??
    waiting.find(isNew) ??
    waiting.find((item) => tapSpacingAllows(item, state)) ??
    waiting[0];
  if (!reply) throw new Error('点击回应内容包没有可选择条目');

  const { id, replyType } = reply;
  const without = (ids: string[]) => ids.filter((other) => other !== id);
  state.remainingIds = without(state.remainingIds);
  // Removing the id before adding it at the end keeps the list distinct and at most 12 long, as
  // the stored schema demands.
  state.recentIds = [...without(state.recentIds), id].slice(-recentReplies);
  state.tapsSinceChatInvite = replyType === 'chat_invite' ? 0 : state.tapsSinceChatInvite + 1;
  state.tapsSinceCapabilityHint = replyType === 'capability_hint' ? 0 : state.tapsSinceCapabilityHint + 1;
  return reply;
}

/** Invitations and hints stay rare, so that they do not sound like advertising. */
function tapSpacingAllows({ replyType }: TapReplyItem, state: TapReplyState): boolean {
  if (replyType === 'chat_invite') return state.tapsSinceChatInvite >= chatInviteSpacing;
  if (replyType === 'capability_hint') return state.tapsSinceCapabilityHint >= capabilityHintSpacing;
  return true;
}

/** Another pack begins a new round, without the replies that were heard just now. */
function reconcileTapReplyState(pack: TapReplyPack, state: TapReplyState): void {
  const isKnown = (id: string) => pack.items.some((item) => item.id === id);
  state.recentIds = state.recentIds.filter(isKnown);
  if (state.packId !== pack.packId) {
    state.packId = pack.packId;
    state.cycle = 0;
    state.remainingIds = shuffle(pack, state);
  } else if (!state.remainingIds.every(isKnown)) state.remainingIds = shuffle(pack, state);
}

function shuffle({ items, packId }: TapReplyPack, { installationSeed, cycle }: TapReplyState): string[] {
  // Sorting first makes the result independent of the order of items in the pack.
  const ids = items.map(({ id }) => id).sort();
  // Fisher-Yates from the end: with 24 ids, the first step swaps position 23 with one drawn from
  // 24 positions. Including `last` gives each step a draw of its own.
  for (let last = ids.length - 1; last > 0; last--) {
    const other = drawNumber(last + 1, packId, installationSeed, cycle, last);
    [ids[last], ids[other]] = [ids[other]!, ids[last]!];
  }
  return ids;
}
