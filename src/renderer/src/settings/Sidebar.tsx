/*
 * Draws the navigation of the settings window: brand, grouped tabs and app version. The caller
 * decides which tabs exist and which one is selected, while a click or a selection in the tab list
 * goes to the shared currentTab, from where it comes back as a new selected prop. Each tab looks
 * up its plugin's state itself to decide on a badge.
 */
import { usePart } from '../kit/live.ts';
import { ProductAvatar } from '../kit/ProductAvatar.tsx';
import { Tab, TabList } from '../kit/TabList.tsx';
import { UiIcon } from '../kit/UiIcon.tsx';
import { pluginSurfaceTexts } from './plugins/pluginSurfaceTexts.ts';
import { pageSlotOf } from './plugins/surfaces.ts';
import { useSurfaces } from './plugins/useSurfaces.ts';
import { appVersion, currentTab, useStored, useTexts } from './shell.ts';
import { type SettingsTab, type SettingsTabId, settingsTabGroups } from './tabs.ts';

interface SidebarProps {
  tabs: readonly SettingsTab[];
  selected: SettingsTabId;
}

export function Sidebar({ tabs, selected }: SidebarProps) {
  const texts = useTexts();
  const characterId = useStored(({ config }) => config.activeCharacterId);
  const version = usePart(appVersion, (known) => known);

  return (
    <nav className="sidebar">
      <div className="brand">
        <ProductAvatar characterId={characterId} />
        <div>
          <strong>Vantrel Pal</strong>
          <span className="soft small">{texts.brandSubtitle}</span>
        </div>
      </div>
      <TabList
        className="tabs"
        label={texts.tabsAriaLabel}
        ids={tabs.map(({ id }) => id)}
        selected={selected}
        onSelect={currentTab.select}
      >
        {settingsTabGroups.map((group) => {
          const members = tabs.filter((tab) => tab.group === group);
          // The caller has already narrowed the tabs, so a group can end up empty. It then
          // vanishes together with its title instead of leaving a bare heading.
          if (!members.length) return null;
          return (
            // biome-ignore lint/a11y/useSemanticElements: a fieldset holds fields, these are tabs
            <div key={group} role="group" aria-label={texts.tabGroups[group]}>
              <span className="tab-group" aria-hidden="true">
                {texts.tabGroups[group]}
              </span>
              {members.map((tab) => (
                <SettingsTabButton key={tab.id} tab={tab} isSelected={tab.id === selected} />
              ))}
            </div>
          );
        })}
      </TabList>
      <span className="version soft small">Vantrel Pal v{version || '—'}</span>
    </nav>
  );
}

/**
 * The two id patterns have to match those of the panels in SettingsApp, which point back here
 * through aria-labelledby.
 */
function SettingsTabButton({ tab: { id, icon }, isSelected }: { tab: SettingsTab; isSelected: boolean }) {
  const texts = useTexts();
  return (
    <Tab
      id={`settings-tab-${id}`}
      isSelected={isSelected}
      aria-controls={`settings-panel-${id}`}
      onClick={() => currentTab.select(id)}
    >
      <UiIcon name={icon} />
      <span>{texts.tabs[id].label}</span>
      <TabBadge tab={id} />
    </Tab>
  );
}

/** Marks a tab whose plugin does not run, and says why. */
function TabBadge({ tab }: { tab: SettingsTabId }) {
  const { language } = useTexts();
  const surfaceOf = useSurfaces();
  const slot = pageSlotOf(tab);
  // Not every tab belongs to a plugin; those without a slot get no badge.
  if (!slot) return null;
  const surface = surfaceOf(slot.id);
  // A change in progress outranks the state: an active plugin that is being changed gets the
  // 'changing' badge, although 'active' alone shows none.
  const state = surface.isChanging ? 'changing' : surface.state;
  if (state === 'active') return null;
  const { compactStateLabel, stateLabel } = pluginSurfaceTexts[language];
  return (
    <span className="tag" role="img" aria-label={stateLabel[state]}>
      {compactStateLabel[state]}
    </span>
  );
}
