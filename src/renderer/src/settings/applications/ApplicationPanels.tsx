/*
 * Renders a settings panel for each given application from main's overview. One ApplicationLinking
 * serves all panels: it holds the overview and a card per application with the running action and
 * the last notice. applicationPanel turns a status into texts and flags, and clicks go back
 * through refresh and act, whose answers replace the overview and so update every panel.
 */
import type { ApplicationRuntimeId, ApplicationRuntimeStatus } from '../../../../shared/applicationRuntime.ts';
import { Button } from '../../kit/Button.tsx';
import { useLanguage } from '../../kit/language.tsx';
import { useLive, usePart } from '../../kit/live.ts';
import { IntegrationActionSet } from '../management/IntegrationActionSet.tsx';
import { ManagementTarget } from '../management/ManagementTarget.tsx';
import { integrationStatusItems, PluginManagementStatuses } from '../management/PluginManagementStatuses.tsx';
import { Section } from '../Section.tsx';
import { settingsApi } from '../settingsApi.ts';
import { ApplicationLinking } from './applicationLinking.ts';
import { applicationPanel } from './applicationPanel.ts';
import { causeTexts } from './panelTexts.ts';

export function ApplicationPanels({ applications }: { applications: readonly ApplicationRuntimeId[] }) {
  const linking = useLive(() => new ApplicationLinking(settingsApi));
  const overview = linking.state;
  // Until there is an overview, a placeholder stands for all panels together.
  if (!overview) return <p className="soft awaited">…</p>;
  return applications.map((id) => (
    <ManagementTarget key={id} id={`application.${id}`}>
      <ApplicationPanel linking={linking} status={overview[id]} />
    </ManagementTarget>
  ));
}

function ApplicationPanel({ linking, status }: { linking: ApplicationLinking; status: ApplicationRuntimeStatus }) {
  const { language } = useLanguage();
  const { application } = status;
  // Each panel follows the card of its own application, so an action that runs on one does not
  // mark another as busy.
  const { running, notice } = usePart(linking.cards[application], (state) => state);
  // What is not named here lands in offers and is spread into IntegrationActionSet as props:
  // updateAvailable, canInstall, canUpdate and canOpen. A field added to the result of
  // applicationPanel goes there too unless it is taken out here.
  const { texts, heading, version, details, advice, adviceNow, warningsNow, facts, isInstalled, ...offers } =
    applicationPanel(status, language);
  // Only a refresh changes the label and the busy mark of the button, but any running action
  // disables it.
  const isRefreshing = running === 'refresh';
  // The status paragraph stays in place without a notice, because screen readers announce changes
  // inside an existing live region more reliably than a new one. A notice is a key into the texts;
  // where a cause has the same key as a panel text, the cause wins.
  return (
    <Section
      heading={texts.title}
      hint={texts.intro}
      aside={
        <Button
          className="small"
          busy={isRefreshing}
          disabled={running !== null}
          onClick={() => linking.refresh(application)}
        >
          {isRefreshing ? texts.refreshing : texts.refresh}
        </Button>
      }
    >
      <details className="fold">
        <summary>{texts.privacy}</summary>
        <Notices texts={details} className="soft small" />
      </details>
      <Notices texts={advice} />
      <div className="diagnosis">
        <p>
          <strong>{heading}</strong> {version && <span className="soft">{version}</span>}
        </p>
        <PluginManagementStatuses items={integrationStatusItems(status, texts)} />
        <p className="facts soft small">
          {facts.map((fact) => (
            <span key={fact}>{fact}</span>
          ))}
        </p>
      </div>
      <Notices texts={adviceNow} />
      <Notices texts={warningsNow} className="notice fair" />
      <p role="status">{notice && { ...texts, ...causeTexts[language] }[notice]}</p>
      <IntegrationActionSet
        installed={isInstalled}
        {...offers}
        busyAction={running}
        busyLabel={texts.busy}
        installLabel={texts.install}
        updateLabel={texts.update}
        selfTestLabel={texts.selfTest}
        openLabel={texts.open}
        uninstallLabel={texts.uninstall}
        uninstallSummary={texts.uninstallConfirm}
        uninstallDetail={texts.uninstallDetail}
        onAction={(action) => void linking.act(application, action)}
      />
    </Section>
  );
}

/**
 * The text is also the key, so one list must not hold the same text twice. An empty list renders
 * nothing.
 */
const Notices = ({ texts, className }: { texts: readonly string[]; className?: string }) =>
  texts.map((text) => (
    <p key={text} className={className}>
      {text}
    </p>
  ));
