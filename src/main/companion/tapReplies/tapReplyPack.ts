/*
 * Defines what a pack of tap replies looks like and decides whether one is acceptable. The schema
 * checks the shape and limits of each field, and `validateTapReplyPack` then checks what a schema
 * cannot see: counts, repeated replies and ids that must follow from the content. The same
 * validation serves the built-in pack and the rolling ones, which differ in id prefix and
 * permitted size.
 */
import { z } from 'zod';
import { sha256Digest } from '../../../shared/schemas.ts';
import { loadBuiltInPack } from '../base/builtInPack.ts';
import { nameOf } from '../base/digests.ts';
import {
  bilingual,
  clientVersion,
  count,
  instant,
  itemId,
  keepsTo,
  localDate,
  packId,
  saysNothingTwice,
} from '../base/fields.ts';

/**
 * The order matters: the validator joins its counts in this order and compares them with a fixed
 * string.
 */
const replyTypes = ['acknowledgment', 'playful', 'affection', 'chat_invite', 'capability_hint'] as const;
const textLimits = { 'zh-CN': [4, 20], en: [8, 70] } as const;
export const tapReplyId = itemId('tap');

const tapReplyItem = z.strictObject({
  id: tapReplyId,
  text: bilingual(textLimits),
  replyType: z.enum(replyTypes),
});

export type TapReplyItem = z.infer<typeof tapReplyItem>;

const tapReplyPack = z.strictObject({
  schemaVersion: z.literal('tap-replies-pack-v1'),
  contentFamily: z.literal('tap_reply'),
  packKind: z.enum(['builtin-fallback', 'rolling']),
  packId: packId('tap-(fallback|pack)-'),
  productionDate: localDate,
  generatedAt: instant,
  minClientVersion: clientVersion,
  itemCount: z.int().min(1).max(60),
  distribution: z.strictObject({
    acknowledgment: count,
    playful: count,
    affection: count,
    chat_invite: count,
    capability_hint: count,
  }),
  items: z.array(tapReplyItem).min(1).max(60),
});

export type TapReplyPack = z.infer<typeof tapReplyPack>;

/**
 * The id follows from type and text alone, so changing either one makes it another reply.
 */
export const computeTapReplyId = ({ replyType, text }: Omit<TapReplyItem, 'id'>) =>
  `tap_${nameOf({ replyType, text }, 16)}`;

/**
 * Leaves out `packId`, since an id cannot cover itself. All the rest counts, including
 * `generatedAt` and the item ids.
 */
export function computeTapReplyPackId({ packId: _, ...content }: TapReplyPack): string {
  const prefix = content.packKind === 'builtin-fallback' ? 'tap-fallback' : 'tap-pack';
  return `${prefix}-${content.productionDate}-${nameOf(content, 12)}`;
}

/**
 * Returns the parsed pack or throws at the first broken rule. The schema has to run first, as the
 * later checks rely on its types.
 */
export function validateTapReplyPack(json: unknown): TapReplyPack {
  const pack = tapReplyPack.parse(json);
  const { items, packKind, distribution } = pack;
  if (pack.itemCount !== items.length) throw new Error('点击回应 itemCount 不一致');
  if (!saysNothingTwice(items)) throw new Error('点击回应包包含重复 ID 或正文');
  for (const item of items) {
    if (item.id !== computeTapReplyId(item)) throw new Error(`点击回应 ID 校验失败：${item.id}`);
    if (!keepsTo(item.text, textLimits)) throw new Error(`点击回应正文长度不符合合同：${item.id}`);
  }
  // Counts the items themselves rather than believing `distribution`, which must then agree, type
  // by type.
  const counts = replyTypes.map((type) => items.filter(({ replyType }) => replyType === type).length).join();
  if (replyTypes.map((type) => distribution[type]).join() !== counts) throw new Error('点击回应类型分布不一致');
  // That is 8 acknowledgment, 7 playful, 5 affection, 3 chat_invite and 1 capability_hint, so
  // exactly 24 items.
  if (packKind === 'builtin-fallback' && counts !== '8,7,5,3,1') {
    throw new Error('点击回应 fallback 数量或配额不符合合同');
  }
  // Only the lower bound is needed here, because the schema already stops at 60 items.
  if (packKind === 'rolling' && items.length < 40) throw new Error('点击回应滚动包必须包含 40～60 条');
  if (pack.packId !== computeTapReplyPackId(pack)) throw new Error('点击回应 packId 校验失败');
  return pack;
}

const provenance = z.strictObject({
  schemaVersion: z.literal(1),
  contentFamily: z.literal('tap_reply'),
  sourceBatchId: z.string(),
  packId: z.string(),
  sha256: sha256Digest,
  productionDate: localDate,
  generatedAt: instant,
});

export const loadTapReplyFallbackPack = (packPath: string, provenancePath: string) =>
  loadBuiltInPack(packPath, provenancePath, {
    name: '点击回应内容包',
    maxBytes: 128 * 1024,
    provenance,
    validate: validateTapReplyPack,
    origin: ({ packId, productionDate, generatedAt }) => ({ packId, productionDate, generatedAt }),
  });
