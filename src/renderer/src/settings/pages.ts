import type { ComponentType } from 'react';
import { HistoryPage } from './history/HistoryPage.tsx';
import { ModelsPage } from './models/ModelsPage.tsx';
import { PetPage } from './pet/PetPage.tsx';
import { PreferencesPage } from './preferences/PreferencesPage.tsx';
import { SupportPage } from './support/SupportPage.tsx';
import type { SettingsTabId } from './tabs.ts';

/** What stands behind each tab. A tab without a page is not shown yet. */
export const pages: Readonly<Partial<Record<SettingsTabId, ComponentType>>> = {
  pet: PetPage,
  preferences: PreferencesPage,
  models: ModelsPage,
  history: HistoryPage,
  support: SupportPage,
};
