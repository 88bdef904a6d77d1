import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import type { Language } from '../../../shared/values.ts';

interface LanguageChoice {
  language: Language;
  setLanguage(language: Language): void;
}

const LanguageContext = createContext<LanguageChoice>({ language: 'zh', setLanguage() {} });

export const useLanguage = (): LanguageChoice => useContext(LanguageContext);

/** The language of everything below it, which follows the settings. */
export function LanguageProvider({ children }: { children: ReactNode }) {
  const [language, setLanguage] = useState<Language>('zh');
  useEffect(() => {
    const { api } = window;
    let isNewest = true;
    const follow = (effective: Language) => {
      isNewest = false;
      setLanguage(effective);
    };
    const end = 'onLanguageChanged' in api ? api.onLanguageChanged(({ effective }) => follow(effective)) : undefined;
    if ('getConfig' in api) {
      // Without an answer the page stays as it is.
      api.getConfig().then(
        ({ effectiveLanguage }) => isNewest && follow(effectiveLanguage),
        () => {},
      );
    }
    return () => {
      isNewest = false;
      end?.();
    };
  }, []);
  useEffect(() => {
    document.documentElement.lang = language;
  }, [language]);
  const choice = useMemo(() => ({ language, setLanguage }), [language]);
  return <LanguageContext value={choice}>{children}</LanguageContext>;
}
