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

/** This page is unmounted when another tab is shown. The others stay mounted, so that unfinished input is kept. */
export const passingPage: SettingsTabId = 'agents';
