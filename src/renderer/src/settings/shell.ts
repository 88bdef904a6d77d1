import { systemClock } from '../../../shared/clock.ts';
import { type Off, together } from '../../../shared/emitter.ts';
import type { Language } from '../../../shared/values.ts';
import { useLanguage } from '../kit/language.tsx';
import { usePart } from '../kit/live.ts';
import { MainValue } from '../kit/mainValue.ts';
import { CurrentTab } from './currentTab.ts';
import { Feedback } from './feedback.ts';
import { PluginCenter } from './plugins/pluginCenter.ts';
import { settingsApi } from './settingsApi.ts';
import { StoredSettings, type StoredSettingsState } from './storedSettings.ts';
import { type SettingsTexts, settingsTexts } from './texts/settingsTexts.ts';

// State that several pages share. Components select the part that they draw, with `usePart`.
export const feedback = new Feedback(systemClock);
export const stored = new StoredSettings(settingsApi);
export const currentTab = new CurrentTab(settingsApi);
export const plugins = new PluginCenter(settingsApi);
export const appVersion = new MainValue({ ask: settingsApi.getAppVersion });
export const updateStatus = new MainValue({ ask: settingsApi.getUpdateStatus, listen: settingsApi.onUpdateStatus });

/** Asks for the plugins first, since they decide what the pages show as soon as the stored settings are there. */
export const startShell = (): Off =>
  together(...[feedback, plugins, stored, currentTab, appVersion, updateStatus].map((part) => part.start()));

/** Selects a part of the stored settings. Not null, since the pages render only after those have loaded. */
export const useStored = <Part>(select: (state: StoredSettingsState) => Part): Part =>
  usePart(stored, (state) => select(state!));

export function useTexts(): SettingsTexts & { language: Language } {
  const { language } = useLanguage();
  return { ...settingsTexts[language], language };
}
