import { z } from 'zod';
import { proactiveCategories, proactiveMoments, proactiveSourceKinds } from '../../../shared/proactive.ts';
import { sha256Digest } from '../../../shared/schemas.ts';
import { loadBuiltInPack } from '../base/builtInPack.ts';
import { nameOf } from '../base/digests.ts';
import { bilingual, instant, itemId, moments, packId, saysNothingTwice } from '../base/fields.ts';

const lineKinds = [...proactiveSourceKinds, 'nudge'] as const;
export const lineId = itemId('q');
export const lineFields = {
  id: lineId,
  primaryCategory: z.enum(proactiveCategories),
  moments,
  kind: z.enum(lineKinds),
};

export const occasionPhase = z.enum(['lead_in', 'day_of', 'afterglow']);

/** A holiday that a line belongs to, with its dates in each country. */
export const occasion = z.strictObject({
  holidayId: z.string().regex(/^[a-z][a-z\d_]{2,63}$/),
  phases: z.array(occasionPhase).min(1).max(3),
  windows: z
    .array(
      z.strictObject({
        phase: occasionPhase,
        market: z.string().regex(/^[A-Z][A-Z\d-]{1,15}$/),
        validFrom: instant,
        expiresAt: instant,
      }),
    )
    .min(1)
    .max(8),
});

const builtInLine = z.strictObject({ ...lineFields, text: bilingual({ 'zh-CN': [1, 280], en: [1, 280] }) });

export type CompanionLine = z.infer<typeof builtInLine> & { occasion?: z.infer<typeof occasion> | undefined };

/** What built-in and fetched packs have in common. */
export interface LinePack {
  packId: string;
  generatedAt: string;
  items: readonly CompanionLine[];
}

const builtInPack = z.strictObject({
  schemaVersion: z.literal(1),
  packType: z.literal('fallback'),
  packId: packId('fallback-'),
  sourceBatchId: z.string().regex(/^\d{4}-\d{2}-\d{2}-\d{2}$/),
  generatedAt: instant,
  itemCount: z.literal(48),
  items: z.array(builtInLine).length(48),
});

type BuiltInLinePack = z.infer<typeof builtInPack>;

export function computeProactiveContentId({
  text,
  primaryCategory,
  moments,
  kind,
  occasion,
}: Omit<CompanionLine, 'id'>) {
  const day = occasion && { holidayId: occasion.holidayId, phases: occasion.phases.toSorted() };
  const told = { text, primaryCategory, moments: moments.toSorted(), kind, ...(day && { occasion: day }) };
  return `q_${nameOf(told, 16)}`;
}

export const computeFallbackPackId = ({ sourceBatchId, items }: Pick<BuiltInLinePack, 'sourceBatchId' | 'items'>) =>
  `fallback-${sourceBatchId.slice(0, 10)}-${nameOf(items, 12)}`;

export function validateProactiveFallbackPack(json: unknown): BuiltInLinePack {
  const pack = builtInPack.parse(json);
  const { items } = pack;
  if (!saysNothingTwice(items)) throw new Error('主动内容包包含重复 ID 或正文');
  const forged = items.find((item) => item.id !== computeProactiveContentId(item));
  if (forged) throw new Error(`主动内容 ID 校验失败：${forged.id}`);

  const count = (fits: (item: CompanionLine) => boolean) => items.filter(fits).length;
  if (proactiveMoments.some((moment) => count(({ moments }) => moments.includes(moment)) !== 6)) {
    throw new Error('主动内容包时段覆盖必须各为 6 条');
  }
  const perCategory = proactiveCategories.map((category) => count((item) => item.primaryCategory === category));
  if (perCategory.some((lines) => lines < 4 || lines > 5)) throw new Error('主动内容包分类覆盖必须为 4～5 条');
  if (lineKinds.map((kind) => count((item) => item.kind === kind)).join() !== '36,12,0') {
    throw new Error('主动内容包 kind 数量不符合一期合同');
  }
  if (pack.packId !== computeFallbackPackId(pack)) throw new Error('主动内容 packId 校验失败');
  return pack;
}

const provenance = z.strictObject({
  schemaVersion: z.literal(1),
  sourceBatchId: z.string(),
  packId: z.string(),
  sha256: sha256Digest,
  approvedAt: instant,
});

export const loadProactiveFallbackPack = (packPath: string, provenancePath: string) =>
  loadBuiltInPack(packPath, provenancePath, {
    name: '主动内容包',
    maxBytes: 256 * 1024,
    provenance,
    validate: validateProactiveFallbackPack,
    origin: ({ packId, sourceBatchId, generatedAt }) => ({ packId, sourceBatchId, approvedAt: generatedAt }),
  });
