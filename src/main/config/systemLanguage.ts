/*
 * Picks the first supported language among the system's preferred tags, then its locale, and falls
 * back to English.
 */
import { type Language, supportedLanguages } from '../../shared/values.ts';
import type { App } from '../../shell/desktop.ts';

export type SystemLanguages = Pick<App, 'getPreferredSystemLanguages' | 'getLocale'>;

export function resolveSystemLanguage(system: SystemLanguages): Language {
  for (const tag of [...system.getPreferredSystemLanguages(), system.getLocale()]) {
    // 'zh_Hant_TW' gives 'zh', since both separators occur.
    const primary = tag.toLowerCase().split(/[-_]/)[0];
    const language = supportedLanguages.find((supported) => supported === primary);
    if (language) return language;
  }
  return 'en';
}
