import type { ReactElement } from 'react';
import { AgentRuntimePanel } from './agents/AgentRuntimePanel.tsx';
import { ApplicationPanels } from './applications/ApplicationPanels.tsx';
import { HistoryPage } from './history/HistoryPage.tsx';
import { ModelsPage } from './models/ModelsPage.tsx';
import { NativePetPanel } from './nativePets/NativePetPanel.tsx';
import { PetPage } from './pet/PetPage.tsx';
import { PreferencesPage } from './preferences/PreferencesPage.tsx';
import { RemindersPage } from './reminders/RemindersPage.tsx';
import { RoutinesPage } from './routines/RoutinesPage.tsx';
import type { SubPage } from './SubPages.tsx';
import { SupportPage } from './support/SupportPage.tsx';
import type { SettingsTabId } from './tabs.ts';
import { WechatPage } from './wechat/WechatExperimentPanel.tsx';

/** What stands behind each tab: a page, or several with a tab of their own. A tab without any is not shown yet. */
export const pages: Readonly<Partial<Record<SettingsTabId, ReactElement | readonly SubPage[]>>> = {
  pet: <PetPage />,
  preferences: <PreferencesPage />,
  reminders: <RemindersPage />,
  routines: <RoutinesPage />,
  models: <ModelsPage />,
  agents: [
    {
      id: 'agent',
      label: { zh: 'Agent 联动', en: 'Agent Linking' },
      page: <AgentRuntimePanel />,
    },
    {
      id: 'application',
      label: { zh: '应用联动', en: 'App Linking' },
      page: <ApplicationPanels />,
    },
    {
      id: 'native',
      label: { zh: '原生宠物', en: 'Native Pets' },
      page: <NativePetPanel />,
    },
  ],
  history: <HistoryPage />,
  experiments: <WechatPage />,
  support: <SupportPage />,
};
