import type { Language } from '../../../shared/values.ts';

const parts: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' };
const formats: Readonly<Record<Language, Intl.DateTimeFormat>> = {
  zh: new Intl.DateTimeFormat('zh-CN', parts),
  en: new Intl.DateTimeFormat('en', parts),
};

export const momentText = (time: number, language: Language): string => formats[language].format(time);
