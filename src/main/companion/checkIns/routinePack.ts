/*
 * Defines what a pack of check-ins is and refuses one that breaks the rules. Fetched packs and the
 * built-in one share the item schema and the checks on repeats and item ids, but only fetched ones
 * have a computed pack id and must cover moments and types. Ids are hashes of content, so a
 * changed text no longer matches its id. The built-in pack is recast in the fetched shape at the
 * end, so that one type serves for both.
 */
import { z } from 'zod';
import { proactiveMoments, routineReminderTypes } from '../../../shared/proactive.ts';
import { sha256Digest } from '../../../shared/schemas.ts';
import { loadBuiltInPack } from '../base/builtInPack.ts';
import { nameOf } from '../base/digests.ts';
import {
  bilingual,
  instant,
  isDistinct,
  itemId,
  localDate,
  moments,
  packId,
  saysNothingTwice,
} from '../base/fields.ts';

export const routineId = itemId('rr');

const routineItem = z.strictObject({
  id: routineId,
  text: bilingual({ 'zh-CN': [8, 48], en: [20, 160] }),
  moments,
  reminderType: z.enum(routineReminderTypes),
});

export type RoutineItem = z.infer<typeof routineItem>;

const family = { schemaVersion: z.literal(1), contentFamily: z.literal('routine_reminder') };

const remotePack = z.strictObject({
  ...family,
  packId: packId('routine-pack-'),
  productionDate: localDate,
  generatedAt: instant,
  itemCount: z.int().min(64).max(96),
  items: z.array(routineItem).min(64).max(96),
});

export type RoutinePack = z.infer<typeof remotePack>;

/**
 * Moments are sorted first, so an item for night and relax has the same id in either order. An
 * `id` on the item that is passed stays out of the hash.
 */
export const computeRoutineItemId = ({ moments, reminderType, text }: Omit<RoutineItem, 'id'>) =>
  `rr_${nameOf({ moments: moments.toSorted(), reminderType, text }, 16)}`;

/**
 * Hashes everything but the id itself, with the items in their order, so moving one item gives
 * another pack id.
 */
export const computeRoutinePackId = ({ packId: _, ...content }: RoutinePack) =>
  `routine-pack-${content.productionDate}-${nameOf(content, 12)}`;

function validateRoutineItems(items: readonly RoutineItem[]): void {
  if (!saysNothingTwice(items) || !items.every(({ moments }) => isDistinct(moments))) {
    throw new Error('日常提醒包包含重复 ID、正文或时段');
  }
  const forged = items.find((item) => item.id !== computeRoutineItemId(item));
  if (forged) throw new Error(`日常提醒 ID 校验失败：${forged.id}`);
}

export function validateRoutinePack(json: unknown): RoutinePack {
  const pack = remotePack.parse(json);
  const { items } = pack;
  // Both numbers can lie within 64 to 96 and still differ, which the schema does not notice.
  if (pack.itemCount !== items.length) throw new Error('日常提醒 itemCount 不一致');
  validateRoutineItems(items);
  const count = (fits: (item: RoutineItem) => boolean) => items.filter(fits).length;
  // Asks for at least 8 check-ins a moment and 6 a type. An item with three moments counts for
  // each of them.
  if (
    proactiveMoments.some((moment) => count(({ moments }) => moments.includes(moment)) < 8) ||
    routineReminderTypes.some((type) => count(({ reminderType }) => reminderType === type) < 6)
  ) {
    throw new Error('日常提醒包时段或类型覆盖不足');
  }
  if (pack.packId !== computeRoutinePackId(pack)) throw new Error('日常提醒 packId 校验失败');
  return pack;
}

const fallbackId = 'legacy-fallback-v1';

/** The texts of the built-in pack stand in the code, where the settings page finds them too. */
const source = z.strictObject({
  repository: z.literal('vantrel-pal-desktop'),
  commit: z.string().regex(/^[\da-f]{40}$/),
  path: z.literal('src/shared/i18n/proactive'),
  sha256: sha256Digest,
});

const origin = { ...family, fallbackId: z.literal(fallbackId), generatedAt: instant, source };

/**
 * Exactly 24 items, fewer than the 64 that a fetched pack needs, so this one has a schema of its
 * own and no test of coverage.
 */
const builtInPack = z.strictObject({ ...origin, itemCount: z.literal(24), items: z.array(routineItem).length(24) });

function validateRoutineFallbackPack(json: unknown): z.infer<typeof builtInPack> {
  const pack = builtInPack.parse(json);
  validateRoutineItems(pack.items);
  return pack;
}

/** Returns the built-in pack in the shape of a fetched one. */
export function loadRoutineFallbackPack(packPath: string, provenancePath: string) {
  const { pack, sha256 } = loadBuiltInPack(packPath, provenancePath, {
    name: '日常提醒内置包',
    fileName: '日常提醒内置内容包',
    maxBytes: 256 * 1024,
    provenance: z.strictObject({ ...origin, sha256: sha256Digest }),
    validate: validateRoutineFallbackPack,
    origin: ({ generatedAt, source }) => ({ generatedAt, source }),
  });
  const { schemaVersion, contentFamily, generatedAt, itemCount, items } = pack;
  // Takes the day as written, without changing the time zone: `2027-03-01T00:00:00+08:00` gives
  // `2027-03-01`, though it is still February in UTC.
  const productionDate = generatedAt.slice(0, 10);
  // Only the type is that of a fetched pack. The id has neither date nor hash and would not pass
  // `validateRoutinePack`.
  const held: RoutinePack = {
    schemaVersion,
    contentFamily,
    packId: fallbackId,
    productionDate,
    generatedAt,
    itemCount,
    items,
  };
  return { pack: held, sha256 };
}
