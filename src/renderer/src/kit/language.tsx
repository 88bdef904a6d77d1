import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useState } from 'react';
import type { Language } from '../../../shared/values.ts';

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

/** The language of everything below it, which follows the settings. */
export function LanguageProvider({ children }: { children: ReactNode }) {
  const [language, setDrawn] = useState<Language>('zh');
  const setLanguage = useCallback((next: Language) => {
    // First, since a page that cannot be drawn says so in the language of its document.
    document.documentElement.lang = next;
    setDrawn(next);
  }, []);
  useEffect(() => {
    setLanguage('zh');
    const { api } = window;
    let isNewest = true;
    const follow = (effective: Language) => {
      isNewest = false;
      setLanguage(effective);
    };
    const end = 'onLanguageChanged' in api ? api.onLanguageChanged(({ effective }) => follow(effective)) : undefined;
    // Without an answer the page stays as it is.
    askMain().then(
      (effective) => isNewest && effective && follow(effective),
      () => {},
    );
    return () => {
      isNewest = false;
      end?.();
    };
  }, [setLanguage]);
  const choice = useMemo(() => ({ language, setLanguage }), [language, setLanguage]);
  return <LanguageContext value={choice}>{children}</LanguageContext>;
}
