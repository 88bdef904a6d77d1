import type { Language } from '../../../../shared/values.ts';

const locales: Readonly<Record<Language, string>> = { zh: 'zh-CN', en: 'en-US' };

/** The time of an agent's or application's last event, in short form. */
export function formatEventTime(time: string, language: Language): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return '—';
  const format = { month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' } as const;
  return date.toLocaleString(locales[language], format);
}
