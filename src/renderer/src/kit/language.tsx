import { createContext, type ReactNode, useContext, useMemo } from 'react';
import type { Language } from '../../../shared/values.ts';
import { useLive } from './live.ts';
import { MainValue } from './mainValue.ts';

interface LanguageChoice {
  language: Language;
  setLanguage(language: Language): void;
}

const LanguageContext = createContext<LanguageChoice>({ language: 'zh', setLanguage() {} });

export const useLanguage = (): LanguageChoice => useContext(LanguageContext);

async function askMain(): Promise<Language | undefined> {
  const { api } = window;
  if ('getConfig' in api) return (await api.getConfig()).effectiveLanguage;
  return 'getEffectiveLanguage' in api ? api.getEffectiveLanguage() : undefined;
}

/** Provides the language from the settings, and follows its changes. */
export function LanguageProvider({ children }: { children: ReactNode }) {
  const followed = useLive(
    () =>
      new MainValue({
        ask: askMain,
        listen(take) {
          const { api } = window;
          return 'onLanguageChanged' in api ? api.onLanguageChanged(({ effective }) => take(effective)) : () => {};
        },
      }),
  );
  const language = followed.state ?? 'zh';
  // Set while rendering, not in an effect: the error page reads it when rendering fails.
  document.documentElement.lang = language;
  const choice = useMemo(() => ({ language, setLanguage: followed.take }), [language, followed]);
  return <LanguageContext value={choice}>{children}</LanguageContext>;
}
