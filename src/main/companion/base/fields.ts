/** Schemas of the fields that packs and states share. */

import { z } from 'zod';
import { proactiveMoments } from '../../../shared/proactive.ts';
import { trimmed } from '../../../shared/schemas.ts';
import type { Language } from '../../../shared/values.ts';

export const localDate = z.iso.date();
export const instant = z.iso.datetime({ offset: true });
export const count = z.int().min(0);
export const clientVersion = z.string().regex(/^\d+\.\d+\.\d+$/);
export const storedPackId = z.string().min(1).max(128);
export const installationSeed = z.string().regex(/^[\da-f]{32}$/);

/** An id with a hash of the item's content. */
export const itemId = (prefix: string) => z.string().regex(new RegExp(`^${prefix}_[\\da-f]{16}$`));

/** An id of a prefix, a date and a hash of the pack's content. */
export const packId = (prefix = '') => z.string().regex(new RegExp(`^${prefix}\\d{4}-\\d{2}-\\d{2}-[\\da-f]{12}$`));

export const moments = z.array(z.enum(proactiveMoments)).min(1).max(proactiveMoments.length);

interface Limits {
  'zh-CN': readonly [number, number];
  en: readonly [number, number];
}

export const bilingual = (limits: Limits) =>
  z.strictObject({ 'zh-CN': trimmed(...limits['zh-CN']), en: trimmed(...limits.en) });

export type BilingualText = z.infer<ReturnType<typeof bilingual>>;

export const textIn = (text: BilingualText, language: Language) => (language === 'zh' ? text['zh-CN'] : text.en);

/** The schema counts characters. This counts UTF-16 units, of which an emoji takes two. */
export const keepsTo = (text: BilingualText, limits: Limits) =>
  text['zh-CN'].length <= limits['zh-CN'][1] && text.en.length <= limits.en[1];

export const isDistinct = (values: readonly unknown[]) => new Set(values).size === values.length;

interface Item {
  id: string;
  text: BilingualText;
}

/** `read` reduces a text to what must be unique. */
export const saysNothingTwice = (items: readonly Item[], read = (text: string) => text) =>
  isDistinct(items.map(({ id }) => id)) &&
  isDistinct(items.map(({ text }) => read(text['zh-CN']))) &&
  isDistinct(items.map(({ text }) => read(text.en)));
