import type { ReactElement } from 'react';
import { HistoryPage } from './history/HistoryPage.tsx';
import { ModelsPage } from './models/ModelsPage.tsx';
import { PetPage } from './pet/PetPage.tsx';
import { AccessCenterPanel } from './plugins/AccessCenterPanel.tsx';
import { PreferencesPage } from './preferences/PreferencesPage.tsx';
import { RemindersPage } from './reminders/RemindersPage.tsx';
import { RoutinesPage } from './routines/RoutinesPage.tsx';
import { SupportPage } from './support/SupportPage.tsx';
import type { SettingsTabId } from './tabs.ts';
import { WechatPage } from './wechat/WechatExperimentPanel.tsx';

/** What stands behind each tab. */
export const pages: Readonly<Record<SettingsTabId, ReactElement>> = {
  pet: <PetPage />,
  preferences: <PreferencesPage />,
  reminders: <RemindersPage />,
  routines: <RoutinesPage />,
  models: <ModelsPage />,
  agents: <AccessCenterPanel />,
  history: <HistoryPage />,
  experiments: <WechatPage />,
  support: <SupportPage />,
};

/** Begins anew each time it is shown. On the others waits what the user has not finished. */
export const passingPage: SettingsTabId = 'agents';
