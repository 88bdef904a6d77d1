import { useEffect, useRef, useState } from 'react';
import type { UpdateStatus } from '../../../shared/config.ts';
import { poseUrl } from '../kit/characterResources.ts';
import { Opening } from '../kit/Opening.tsx';
import { UiIcon } from '../kit/UiIcon.tsx';
import { FeedbackStack, useFeedback } from './feedback.tsx';
import { pages } from './pages.ts';
import { pageSlotOf } from './plugins/surfaces.ts';
import { useSurfaces } from './plugins/useSurfaces.ts';
import { Sidebar } from './Sidebar.tsx';
import { settingsApi } from './settingsApi.ts';
import { ShellContext, useTexts } from './shell.ts';
import { effectiveTab, type SettingsTabId, settingsTabs } from './tabs.ts';
import { useStoredSettings } from './useStoredSettings.ts';

export function SettingsApp() {
  const texts = useTexts();
  const { success, error, flash, setError } = useFeedback();
  const surfaces = useSurfaces({ flash, setError });
  const { stored, ...store } = useStoredSettings();
  const release = useRelease();
  const [currentTab, selectTab] = useState<SettingsTabId>('pet');
  const main = useRef<HTMLElement>(null);

  useEffect(() => settingsApi.onSettingsNavigate(selectTab), []);

  // A tab without a page is still to come; one whose plugin the user has switched off is gone.
  const tabs = settingsTabs.filter(({ id }) => {
    const slot = pageSlotOf(id);
    return pages[id] && !(slot && surfaces.surfaceOf(slot.id).state === 'disabled');
  });
  const tab = effectiveTab(currentTab, tabs);
  useEffect(() => {
    selectTab(tab.id);
    main.current?.scrollTo(0, 0);
  }, [tab.id]);

  if (!stored) {
    return <Opening loading={texts.loading} error={error} retry={texts.retry} onRetry={() => location.reload()} />;
  }
  const { label, description } = texts.tabs[tab.id];
  return (
    <ShellContext value={{ ...stored, ...store, ...surfaces, ...release, flash, setError, selectTab }}>
      <div className="settings sidebar-window">
        <Sidebar tabs={tabs} selected={tab.id} />
        <main ref={main}>
          <header className="page-head">
            <UiIcon name={tab.icon} size={21} />
            <h1>{label}</h1>
            <p className="soft">{description}</p>
            {tab.pose && <img src={poseUrl(stored.config.activeCharacterId, tab.pose)} alt="" draggable={false} />}
          </header>
          {tabs.map(({ id }) => {
            const Page = pages[id];
            return (
              <div
                key={id}
                id={`settings-panel-${id}`}
                className="page"
                role="tabpanel"
                aria-labelledby={`settings-tab-${id}`}
                hidden={id !== tab.id}
              >
                {Page && <Page />}
              </div>
            );
          })}
        </main>
        <FeedbackStack success={success} error={error} />
      </div>
    </ShellContext>
  );
}

function useRelease(): { appVersion: string; updateStatus: UpdateStatus } {
  const [appVersion, setAppVersion] = useState('');
  const [updateStatus, setUpdateStatus] = useState<UpdateStatus>({ state: 'idle' });
  useEffect(() => {
    void settingsApi.getAppVersion().then(setAppVersion);
    void settingsApi.getUpdateStatus().then(setUpdateStatus);
    return settingsApi.onUpdateStatus(setUpdateStatus);
  }, []);
  return { appVersion, updateStatus };
}
