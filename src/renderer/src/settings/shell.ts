import { createContext, useContext } from 'react';
import type { UpdateStatus } from '../../../shared/config.ts';
import type { Language } from '../../../shared/values.ts';
import { useLanguage } from '../kit/language.tsx';
import type { Feedback } from './feedback.tsx';
import type { Surfaces } from './plugins/useSurfaces.ts';
import type { SettingsTabId } from './tabs.ts';
import { type SettingsTexts, settingsTexts } from './texts/settingsTexts.ts';
import type { StoredSettings, useStoredSettings } from './useStoredSettings.ts';

type StoreOperations = Pick<
  ReturnType<typeof useStoredSettings>,
  'storage' | 'reloadSettings' | 'change' | 'changeConfig'
>;

/** What every page of the window shares. */
export interface Shell extends StoredSettings, StoreOperations, Surfaces, Pick<Feedback, 'flash' | 'setError'> {
  appVersion: string;
  updateStatus: UpdateStatus;
  selectTab: (tab: SettingsTabId) => void;
}

export const ShellContext = createContext<Shell | null>(null);

export function useShell(): Shell {
  const shell = useContext(ShellContext);
  if (!shell) throw new Error('This belongs into the settings window');
  return shell;
}

export function useTexts(): SettingsTexts & { language: Language } {
  const { language } = useLanguage();
  return { ...settingsTexts[language], language };
}
