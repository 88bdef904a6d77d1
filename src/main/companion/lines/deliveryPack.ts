import { z } from 'zod';
import { proactiveCategories, proactiveMoments } from '../../../shared/proactive.ts';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';
import { nameOf } from '../base/digests.ts';
import {
  bilingual,
  clientVersion,
  instant,
  isDistinct,
  keepsTo,
  localDate,
  packId,
  saysNothingTwice,
} from '../base/fields.ts';
import { computeProactiveContentId, lineFields, occasion } from './linePack.ts';

const textLimits = { 'zh-CN': [8, 48], en: [20, 160] } as const;
const validityMs = 14 * 24 * 60 * 60_000;

const isPlainLine = (text: string) => !/https?:\/\/|www\.|[\r\n<>]/i.test(text);

const deliveryQuote = z.strictObject({
  ...lineFields,
  text: bilingual(textLimits).refine(
    (text) => isPlainLine(text['zh-CN']) && isPlainLine(text.en),
    '主动内容正文必须是无链接的单行纯文本',
  ),
  occasion: occasion.optional(),
});

type DeliveryQuote = z.infer<typeof deliveryQuote>;

/** What a fetched pack says besides its lines. */
const deliveryFacts = {
  schemaVersion: z.literal(1),
  packId: packId(),
  productionDate: localDate,
  generatedAt: instant,
  validFrom: instant,
  expiresAt: instant,
  minClientVersion: clientVersion,
};

const deliveryPack = z.strictObject({ ...deliveryFacts, quotes: z.array(deliveryQuote).min(120).max(150) });

export type ProactiveDeliveryPack = z.infer<typeof deliveryPack>;

/** A fetched pack in memory, in the shape of the built-in one. */
export type RollingQuotePack = Omit<ProactiveDeliveryPack, 'quotes'> & {
  packType: 'rolling';
  itemCount: number;
  items: DeliveryQuote[];
};

export const computeDeliveryPackId = ({ packId: _, ...content }: ProactiveDeliveryPack) =>
  `${content.productionDate}-${nameOf(content, 12)}`;

/** For comparing texts: ignores punctuation, spaces, letter widths and capitals. */
export const normalizeQuoteText = (text: string) =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '');

export function validateProactiveDeliveryPack(json: unknown): {
  delivery: ProactiveDeliveryPack;
  pack: RollingQuotePack;
} {
  const delivery = deliveryPack.parse(json);
  const { quotes, ...facts } = delivery;
  if (!saysNothingTwice(quotes, normalizeQuoteText)) throw new Error('主动远端包包含重复 ID 或正文');
  for (const quote of quotes) {
    validateQuote(quote);
    if (quote.occasion) validateOccasionWindows(quote.id, quote.occasion, delivery);
  }
  validateCoverage(quotes);
  validateDeliveryWindow(delivery);
  if (delivery.packId !== computeDeliveryPackId(delivery)) throw new Error('主动远端 packId 校验失败');
  return { delivery, pack: { ...facts, packType: 'rolling', itemCount: quotes.length, items: quotes } };
}

function validateQuote(quote: DeliveryQuote): void {
  const { id, text, kind, moments } = quote;
  if (!keepsTo(text, textLimits)) throw new Error(`主动远端正文长度不符合合同：${id}`);
  if (kind === 'nudge') throw new Error('主动远端包不允许 nudge');
  if (!isDistinct(moments)) throw new Error(`主动远端条目包含重复时段：${id}`);
  if (id !== computeProactiveContentId(quote)) throw new Error(`主动远端内容 ID 校验失败：${id}`);
}

function validateOccasionWindows(
  id: string,
  { phases, windows }: z.infer<typeof occasion>,
  pack: ProactiveDeliveryPack,
): void {
  if (!isDistinct(phases) || !isDistinct(windows.map(canonicalizeJcs))) {
    throw new Error(`主动节日窗口或阶段重复：${id}`);
  }
  const isInOrder = (...times: string[]) =>
    times.every((time, index) => index === 0 || Date.parse(times[index - 1]!) <= Date.parse(time));
  for (const { phase, validFrom, expiresAt } of windows) {
    if (!phases.includes(phase) || isInOrder(expiresAt, validFrom)) throw new Error(`主动节日窗口无效：${id}`);
    if (!isInOrder(pack.validFrom, validFrom, expiresAt, pack.expiresAt)) {
      throw new Error(`主动节日窗口越过投放包有效期：${id}`);
    }
  }
}

/** Each category and moment needs enough lines, so that there is always something to say. */
function validateCoverage(quotes: readonly DeliveryQuote[]): void {
  const regular = quotes.filter(({ occasion }) => !occasion);
  const count = (fits: (quote: DeliveryQuote) => boolean) => regular.filter(fits).length;
  if (regular.length < 120) throw new Error('主动远端包普通基础池必须至少 120 条');
  if (proactiveCategories.some((category) => count((quote) => quote.primaryCategory === category) < 12)) {
    throw new Error('主动远端包每个分类的普通内容必须至少 12 条');
  }
  if (proactiveMoments.some((moment) => count(({ moments }) => moments.includes(moment)) < 12)) {
    throw new Error('主动远端包每个时段的普通内容必须至少 12 条');
  }
  const holidays = Map.groupBy(quotes, ({ occasion }) => occasion?.holidayId);
  holidays.delete(undefined);
  if ([...holidays.values()].some(({ length }) => length > 6)) throw new Error('主动远端包单个节日内容不得超过 6 条');
}

function validateDeliveryWindow({ generatedAt, validFrom, expiresAt, productionDate }: ProactiveDeliveryPack): void {
  const start = Date.parse(validFrom);
  if (Date.parse(generatedAt) !== start) throw new Error('主动远端 generatedAt 必须等于 validFrom');
  if (Date.parse(expiresAt) - start !== validityMs) throw new Error('主动远端包有效期必须为 14 天');
  if (validFrom !== `${productionDate}T00:00:00+08:00`) throw new Error('主动远端 productionDate 与 validFrom 不一致');
}
