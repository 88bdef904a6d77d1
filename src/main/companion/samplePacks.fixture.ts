/*
 * Builds valid delivery, routine and tap reply packs for tests, and can spoil them on request.
 * Each builder fills a pack with numbered texts that differ from item to item, lets `draw` change
 * it, computes the item ids, then the pack id, and finally lets `forge` change it again. So a
 * fault put in by `draw` carries matching ids and has to be caught by a rule about content, while
 * one put in by `forge` can also leave ids that no longer fit.
 */
import { proactiveCategories, proactiveMoments, routineReminderTypes } from '../../shared/proactive.ts';
import { computeRoutineItemId, computeRoutinePackId, type RoutinePack } from './checkIns/routinePack.ts';
import { computeDeliveryPackId, type ProactiveDeliveryPack } from './lines/deliveryPack.ts';
import { computeProactiveContentId } from './lines/linePack.ts';
import { computeTapReplyId, computeTapReplyPackId, type TapReplyPack } from './tapReplies/tapReplyPack.ts';

/** Packs for tests, whole or with a fault. */

export const generatedAt = '2027-03-01T00:00:00+08:00';
export const productionDate = '2027-03-01';
const list = <Item>(length: number, create: (index: number) => Item) =>
  Array.from({ length }, (_, index) => create(index));
/**
 * Starts again at the first value when the index runs past the end, so a long list of items goes
 * through all values in turn.
 */
const pick = <Value>(values: readonly Value[], index: number) => values[index % values.length]!;

/** `draw` changes a pack before it gets its ids, like a mistake of its maker; `forge` does so afterwards. */
export interface Fault<Pack> {
  draw?: (pack: Pack) => unknown;
  /**
   * Ids are not computed again after this, so a changed text keeps the id of the old one.
   */
  forge?: (pack: Pack) => unknown;
}

/**
 * Changes its first argument in place, so a fault fits into one expression; the builders ignore
 * what `draw` and `forge` return.
 */
export const change = Object.assign;

export function createDelivery({ draw, forge }: Fault<ProactiveDeliveryPack> = {}): ProactiveDeliveryPack {
  const pack: ProactiveDeliveryPack = {
    schemaVersion: 1,
    packId: '',
    productionDate,
    generatedAt,
    validFrom: generatedAt,
    expiresAt: '2027-03-14T16:00:00Z',
    minClientVersion: '0.5.0',
    quotes: list(130, (index) => ({
      id: '',
      text: { 'zh-CN': `今天也想对你说第${index}句话`, en: `Here is the small thing number ${index}` },
      primaryCategory: pick(proactiveCategories, index),
      moments: [pick(proactiveMoments, index)],
      kind: 'ambient_line',
    })),
  };
  draw?.(pack);
  for (const quote of pack.quotes) quote.id = computeProactiveContentId(quote);
  pack.packId = computeDeliveryPackId(pack);
  forge?.(pack);
  return pack;
}

export function createRoutinePack({ draw, forge }: Fault<RoutinePack> = {}): RoutinePack {
  const pack: RoutinePack = {
    schemaVersion: 1,
    contentFamily: 'routine_reminder',
    packId: '',
    productionDate,
    generatedAt,
    itemCount: 64,
    items: list(64, (index) => ({
      id: '',
      text: { 'zh-CN': `喝口水吧，这是第${index}次提醒`, en: `A sip of water, reminder ${index}` },
      moments: [pick(proactiveMoments, index)],
      reminderType: pick(routineReminderTypes, index),
    })),
  };
  draw?.(pack);
  for (const item of pack.items) item.id = computeRoutineItemId(item);
  pack.packId = computeRoutinePackId(pack);
  forge?.(pack);
  return pack;
}

/**
 * The first 16 items are 7 playful, 5 affection, 3 chat_invite and 1 capability_hint, and the rest
 * are acknowledgments. A length of 24 thus gives the 8, 7, 5, 3, 1 that a built-in pack must have,
 * and 40 gives 24 acknowledgments. Below 16 the acknowledgment count would turn negative.
 */
export function createTapPack(length: number, { draw, forge }: Fault<TapReplyPack> = {}): TapReplyPack {
  const pack: TapReplyPack = {
    schemaVersion: 'tap-replies-pack-v1',
    contentFamily: 'tap_reply',
    packKind: length === 24 ? 'builtin-fallback' : 'rolling',
    packId: '',
    productionDate,
    generatedAt,
    minClientVersion: '0.5.0',
    itemCount: length,
    distribution: { acknowledgment: length - 16, playful: 7, affection: 5, chat_invite: 3, capability_hint: 1 },
    items: list(length, (index) => ({
      id: '',
      text: { 'zh-CN': `第${index}下收到`, en: `Tap number ${index}` },
      replyType:
        index < 7
          ? 'playful'
          : index < 12
            ? 'affection'
            : index < 15
              ? 'chat_invite'
              : index < 16
                ? 'capability_hint'
                : 'acknowledgment',
    })),
  };
  // `itemCount` and `distribution` are already set here, so a `draw` that adds or removes items
  // must change them too, unless the mismatch is the point.
  draw?.(pack);
  // Item ids come first because the pack id is computed from the items with their ids.
  for (const item of pack.items) item.id = computeTapReplyId(item);
  pack.packId = computeTapReplyPackId(pack);
  forge?.(pack);
  return pack;
}
