import './pluginCenter.css';
import { type ReactNode, useEffect, useId, useMemo } from 'react';
import type { PluginCenterItem, PluginCenterOverview } from '../../../../shared/plugins.ts';
import { Button } from '../../kit/Button.tsx';
import { useLanguage } from '../../kit/language.tsx';
import { useLive, usePart } from '../../kit/live.ts';
import { Tab, TabList } from '../../kit/TabList.tsx';
import { ManagementTarget, WantedPanel } from '../management/ManagementTarget.tsx';
import { Section } from '../Section.tsx';
import { settingsApi } from '../settingsApi.ts';
import { currentTab, plugins } from '../shell.ts';
import {
  AccessCenter,
  frameworkHealth,
  isUsable,
  managementTarget,
  pluginCenterMode,
  pluginCenterModes,
} from './accessCenter.ts';
import { hostedPanels } from './hostedPanels.tsx';
import { NoticeLine } from './NoticeLine.tsx';
import { PluginCard } from './PluginCard.tsx';
import { pluginCenterTexts } from './pluginCenterTexts.ts';

/** The plugin center. */
export function AccessCenterPanel() {
  const { language } = useLanguage();
  const texts = pluginCenterTexts[language];
  const center = useLive(() => new AccessCenter(plugins));
  const overview = usePart(plugins, (state) => state.overview);
  const { mode } = center.state;
  const panelId = useId();
  if (!overview) return <Reading />;
  return (
    <WantedPlugin center={center} overview={overview}>
      <ManagementTarget id={headId}>
        <Head center={center} overview={overview} />
      </ManagementTarget>
      <TabList
        className="sub-tabs"
        label={texts.tabAria}
        orientation="horizontal"
        ids={pluginCenterModes}
        selected={mode}
        onSelect={center.select}
      >
        {pluginCenterModes.map((id) => (
          <Tab
            key={id}
            id={`${panelId}-${id}`}
            isSelected={id === mode}
            aria-controls={panelId}
            onClick={() => center.select(id)}
          >
            {texts.modes[id]}
          </Tab>
        ))}
      </TabList>
      <div key={mode} id={panelId} className="page" role="tabpanel" aria-labelledby={`${panelId}-${mode}`}>
        <HostedPanels center={center} />
        <Cards center={center} overview={overview} />
      </div>
    </WantedPlugin>
  );
}

function Reading() {
  const { language } = useLanguage();
  const texts = pluginCenterTexts[language];
  const loadFailed = usePart(plugins, (state) => state.loadFailed);
  return (
    <section className="card">
      <p role="status">{loadFailed ? texts.loadingFailed : texts.loading}</p>
      {loadFailed && (
        <div className="cluster">
          <Button onClick={plugins.reload}>{texts.reload}</Button>
          <Button onClick={() => settingsApi.openLogs()}>{texts.openLogs}</Button>
        </div>
      )}
    </section>
  );
}

interface PartProps {
  center: AccessCenter;
  overview: PluginCenterOverview;
}

/** There is a catalog of plugins, but it has not been read since the start. */
const isCatalogUnread = ({ distribution }: PluginCenterOverview): boolean =>
  distribution?.catalogSequence === null && distribution.status !== 'unconfigured';

function Head({ center, overview }: PartProps) {
  const { language } = useLanguage();
  const texts = pluginCenterTexts[language];
  const { retryingHost, refreshingCatalog, changingPluginId } = usePart(plugins, (state) => state);
  const { notice } = center.state;
  const { enabled, safeMode, distribution } = overview;
  const hasCatalog = distribution !== undefined && distribution.status !== 'unconfigured';
  const isDisabled = changingPluginId !== null || !enabled;
  return (
    <Section kicker="Vantrel Pal · Plugin API v0" heading={texts.title} hint={texts.intro}>
      <p className="soft small">{hasCatalog ? texts.boundaryWithCatalog : texts.boundary}</p>
      <p className={safeMode ? 'notice fair' : undefined} role="status">
        {frameworkHealth(overview, language)}
      </p>
      {isCatalogUnread(overview) && <p>{texts.catalogUnread}</p>}
      <div className="cluster">
        {hasCatalog && (
          <Button busy={refreshingCatalog} disabled={refreshingCatalog || isDisabled} onClick={center.refreshCatalog}>
            {refreshingCatalog ? texts.refreshingCatalog : texts.refreshCatalog}
          </Button>
        )}
        <Button busy={retryingHost} disabled={retryingHost || isDisabled} onClick={center.retryHost}>
          {retryingHost ? texts.retrying : texts.retry}
        </Button>
        <Button look="quiet" onClick={() => settingsApi.openLogs()}>
          {texts.openLogs}
        </Button>
      </div>
      <NoticeLine notice={notice?.pluginId === null ? notice : null} language={language} />
    </Section>
  );
}

const headId = 'head of all plugins';
const cardOf = (pluginId: string) => `card of ${pluginId}`;

/**
 * Scrolls to the card that another page or the tray has linked to. While the catalog is unread, a plugin cannot be
 * installed from its card: then this scrolls to the button for the catalog first, and to the card when that is read.
 */
function WantedPlugin({ center, overview, children }: PartProps & { children: ReactNode }) {
  const link = usePart(currentTab, (place) => place);
  const item = overview.items.find(({ id }) => id === link.pluginId);
  const mode = item && pluginCenterMode(item.category);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same link can be followed again
  useEffect(() => {
    if (mode) center.select(mode);
  }, [link, mode, center]);
  const needsCatalog = isCatalogUnread(overview) && item?.installation?.state === 'not-installed';
  const wanted = !item || mode !== center.state.mode ? null : needsCatalog ? headId : cardOf(item.id);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same link can be followed again
  const want = useMemo(
    () => ({ id: wanted, arrive: () => void (wanted !== headId && currentTab.pluginIsShown()) }),
    [link, wanted],
  );
  return <WantedPanel value={want}>{children}</WantedPanel>;
}

function Cards({ center, overview }: PartProps) {
  const { language } = useLanguage();
  const texts = pluginCenterTexts[language];
  const { retryingHost, changingPluginId } = usePart(plugins, (state) => state);
  const { mode, notice } = center.state;
  const items = overview.items.filter(({ category }) => mode === 'overview' || pluginCenterMode(category) === mode);
  if (!items.length) {
    return <p className="soft">{mode === 'applications' ? texts.emptyApplications : texts.empty}</p>;
  }
  const isDisabled = changingPluginId !== null || retryingHost || overview.safeMode || !overview.enabled;
  const managed = (item: PluginCenterItem) =>
    !item.userControllable || item.userEnabled ? managementTarget(item) : null;
  const needsOf = ({ dependencies }: PluginCenterItem) =>
    overview.items.filter(
      ({ id, userControllable, userEnabled }) => userControllable && !userEnabled && dependencies.required.includes(id),
    );
  return (
    <div className="plugins">
      {items.map((item) => {
        const target = managed(item);
        return (
          <ManagementTarget key={item.id} id={cardOf(item.id)}>
            <PluginCard
              item={item}
              language={language}
              needs={needsOf(item)}
              notice={notice?.pluginId === item.id ? notice : null}
              changing={item.id === changingPluginId}
              actionsDisabled={isDisabled || (item.userEnabled && item.disableBlockedByDependents)}
              onSetEnabled={(enabled) => void center.change(item, enabled ? 'enable' : 'disable')}
              onDistributionAction={(action, clearData) => void center.change(item, action, clearData)}
              onManage={target ? () => center.manage(target) : undefined}
            />
          </ManagementTarget>
        );
      })}
    </div>
  );
}

/** The panels of this tab's plugins that run. */
function HostedPanels({ center }: { center: AccessCenter }) {
  const { language } = useLanguage();
  const state = usePart(plugins, (all) => all);
  const { mode, target } = center.state;
  const hosted = hostedPanels[mode];
  const isThere = (pluginId: string) => isUsable(state, pluginId);
  const wanted = target?.mode !== mode || !hosted ? null : isThere(target.targetId) ? target.targetId : hosted.targetId;
  const want = useMemo(() => ({ id: wanted, arrive: center.arrive }), [wanted, center]);
  const panel = hosted?.show(isThere);
  if (!hosted || !panel) return null;
  return (
    <WantedPanel value={want}>
      <ManagementTarget id={hosted.targetId}>
        {hosted.note && <p className="soft">{pluginCenterTexts[language][hosted.note]}</p>}
        {panel}
      </ManagementTarget>
    </WantedPanel>
  );
}
