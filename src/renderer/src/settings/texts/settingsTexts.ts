/*
 * Joins the texts of all settings pages into one object per language, which `useTexts` hands to
 * the components. Shell, pet and preference texts lie at the top level, the others under a key of
 * their own.
 */
import type { Language } from '../../../../shared/values.ts';
import { historyTexts } from './historyTexts.ts';
import { modelTexts } from './modelTexts.ts';
import { petTexts } from './petTexts.ts';
import { preferenceTexts } from './preferenceTexts.ts';
import { routineTexts } from './routineTexts.ts';
import { shellTexts } from './shellTexts.ts';
import { supportTexts } from './supportTexts.ts';
import { wechatExperimentTexts } from './wechatTexts.ts';

/**
 * Of two equal keys at the top level, the later spread wins silently. The nested groups avoid
 * that: history and routines both have a `heading`.
 */
const textsIn = (language: Language) => ({
  ...shellTexts[language],
  ...petTexts[language],
  ...preferenceTexts[language],
  models: modelTexts[language],
  history: historyTexts[language],
  routines: routineTexts[language],
  support: supportTexts[language],
  wechat: wechatExperimentTexts[language],
});
export type SettingsTexts = ReturnType<typeof textsIn>;

/**
 * Both languages are built when the module loads, so switching is a mere lookup.
 */
export const settingsTexts: Readonly<Record<Language, SettingsTexts>> = { zh: textsIn('zh'), en: textsIn('en') };
