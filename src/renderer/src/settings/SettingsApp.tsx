/*
 * Shows an opening screen until the stored state is there, then the settings window with sidebar,
 * pages and feedback. The selected tab lives in the shared currentTab; the window narrows the tab
 * list by plugin state, derives the tab to show from both, and an effect writes it back when they
 * differ. Pages of the listed tabs stay mounted and are merely hidden, so their local state
 * outlives a tab change; passingPage is the exception and exists only while selected.
 */
import { useEffect, useRef } from 'react';
import { poseUrl } from '../kit/characterResources.ts';
import { usePart } from '../kit/live.ts';
import { Opening } from '../kit/Opening.tsx';
import { UiIcon } from '../kit/UiIcon.tsx';
import { FeedbackStack, useErrorText } from './FeedbackStack.tsx';
import { pages, passingPage } from './pages.tsx';
import { pageSlotOf } from './plugins/surfaces.ts';
import { useSurfaces } from './plugins/useSurfaces.ts';
import { Sidebar } from './Sidebar.tsx';
import { currentTab, feedback, stored, useStored, useTexts } from './shell.ts';
import { effectiveTab, type SettingsTab, settingsTabs } from './tabs.ts';

export function SettingsApp() {
  return usePart(stored, Boolean) ? <SettingsWindow /> : <SettingsOpening />;
}

function SettingsOpening() {
  const texts = useTexts();
  const error = useErrorText();
  return <Opening loading={texts.loading} error={error} retry={texts.retry} onRetry={() => location.reload()} />;
}

function SettingsWindow() {
  const surfaceOf = useSurfaces();
  const current = usePart(currentTab, ({ tab }) => tab);
  const main = useRef<HTMLElement>(null);

  // Tabs of plugins that are off or not installed are hidden.
  const tabs = settingsTabs.filter(({ id }) => {
    // A tab without a slot belongs to no plugin page and stays in the list whatever the plugins
    // do.
    const slot = pageSlotOf(id);
    return !(slot && ['disabled', 'missing'].includes(surfaceOf(slot.id).state));
  });
  const tab = effectiveTab(current, tabs);
  // If the selected tab gets hidden, the first run selects its replacement. That changes current,
  // so the effect runs again and finds both ids equal.
  useEffect(() => {
    // Only when the current tab has disappeared: main may have selected another one since this render.
    if (tab.id !== current) currentTab.select(tab.id);
    // The error belonged to the previous tab.
    feedback.setError('');
    // The pages share this scroll container, so without the reset a new tab would open at the old
    // tab's position.
    main.current?.scrollTo(0, 0);
  }, [tab.id, current]);

  return (
    <div className="settings sidebar-window">
      <Sidebar tabs={tabs} selected={tab.id} />
      <main ref={main}>
        <PageHead tab={tab} />
        {tabs.map(({ id }) => (
          <div
            key={id}
            id={`settings-panel-${id}`}
            className="page"
            role="tabpanel"
            aria-labelledby={`settings-tab-${id}`}
            hidden={id !== tab.id}
          >
            {(id === tab.id || id !== passingPage) && pages[id]}
          </div>
        ))}
      </main>
      <FeedbackStack />
    </div>
  );
}

function PageHead({ tab }: { tab: SettingsTab }) {
  const { label, description } = useTexts().tabs[tab.id];
  const characterId = useStored(({ config }) => config.activeCharacterId);
  return (
    <header className="page-head">
      <UiIcon name={tab.icon} size={21} />
      <h1>{label}</h1>
      <p className="soft">{description}</p>
      {tab.pose && <img src={poseUrl(characterId, tab.pose)} alt="" draggable={false} />}
    </header>
  );
}
