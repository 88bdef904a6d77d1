/*
 * Checks that preferred languages come before the locale, that case and region are ignored, and
 * that 'zhuang' does not pass for 'zh'.
 */
import { expect, test } from 'vitest';
import { resolveSystemLanguage } from './systemLanguage.ts';

test.each([
  [['de-DE', 'zh_Hant_TW', 'en-US'], 'de', 'zh'],
  [['pt-BR'], 'en-US', 'en'],
  [['pt-BR'], 'ZH', 'zh'],
  [['ja-JP', 'zhuang'], 'ja', 'en'],
])('a system that speaks %j in %s gets %s', (preferred, locale, language) => {
  const system = { getPreferredSystemLanguages: () => preferred, getLocale: () => locale };
  expect(resolveSystemLanguage(system)).toBe(language);
});
