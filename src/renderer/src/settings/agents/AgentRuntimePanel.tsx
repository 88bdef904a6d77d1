/*
 * Shows the agents given by runtimeIds: diagnostics, a card for each, and recent sessions. The
 * panel makes a single AgentLinking and passes it down, so that the cards and the refresh button
 * act on the same state. The parts below rely on its overview being there, since the panel returns
 * a placeholder until it is. Cards wait for the first scan as well, while diagnostics and sessions
 * do not.
 */
import { Fragment } from 'react';
import type { AgentRuntimeOverview, AgentRuntimeTargetStatus } from '../../../../shared/agentRuntime.ts';
import { type AgentRuntimeId, runtimeForTarget } from '../../../../shared/values.ts';
import { Button } from '../../kit/Button.tsx';
import { useLanguage } from '../../kit/language.tsx';
import { useLive, usePart } from '../../kit/live.ts';
import { formatEventTime } from '../management/eventTime.ts';
import {
  PluginManagementStatus,
  PluginManagementStatuses,
  statusTone,
} from '../management/PluginManagementStatuses.tsx';
import { Section } from '../Section.tsx';
import { settingsApi } from '../settingsApi.ts';
import { AgentRuntimeCard, activityTones } from './AgentRuntimeCard.tsx';
import { AgentLinking } from './agentLinking.ts';
import { agentRuntimePanelTexts } from './agentRuntimePanelTexts.ts';
import { agentSessionSurfaceLabel, agentTargetNames } from './agentSessionLabels.ts';
import {
  agentActivityLabels,
  agentAvailabilityLabels,
  agentEventHealthLabels,
  agentInstanceLabels,
  agentIntegrationLabels,
} from './agentStateLabels.ts';

export function AgentRuntimePanel({ runtimeIds }: { runtimeIds: readonly AgentRuntimeId[] }) {
  const { language } = useLanguage();
  const texts = agentRuntimePanelTexts[language];
  // The cards and Diagnostics each subscribe to their own part of this object: an entry of its
  // cards, or its scan.
  const linking = useLive(() => new AgentLinking(settingsApi));
  const overview = linking.state;
  if (!overview) return <p className="soft awaited">…</p>;
  // The first scan can take long (a tool may hang), and until it ends no agent's state is known.
  const isFirstScan = overview.discovery.targets.every(({ availability }) => availability === 'unknown');
  // The test with every is true for an empty list, so an overview without targets also counts as a
  // first scan and shows no cards. One target with a known availability is enough to show the
  // cards of all agents.
  return (
    <>
      <Section kicker={texts.privacyBadge} heading={texts.title} hint={texts.subtitle}>
        {!linking.isComplete && (
          <p className="notice fair" role="status">
            {texts.reloadVantrel}
          </p>
        )}
        <p>{texts.realProof}</p>
        <Diagnostics linking={linking} overview={overview} runtimeIds={runtimeIds} />
      </Section>
      {isFirstScan ? (
        <p className="soft awaited" role="status">
          {texts.scanning}
        </p>
      ) : (
        runtimeIds.map((runtime) => (
          <AgentRuntimeCard key={runtime} runtime={runtime} linking={linking} overview={overview} />
        ))
      )}
      <RecentSessions overview={overview} runtimeIds={runtimeIds} />
    </>
  );
}

interface PartProps {
  overview: AgentRuntimeOverview;
  runtimeIds: readonly AgentRuntimeId[];
}

function Diagnostics({ linking, overview, runtimeIds }: PartProps & { linking: AgentLinking }) {
  const { language } = useLanguage();
  const texts = agentRuntimePanelTexts[language];
  const isScanning = usePart(linking.scan, ({ running }) => running !== null);
  // One runtime can have several targets: codex has codex_app and codex_cli and so can yield two
  // diagnoses. Targets of runtimes outside runtimeIds are left out.
  const targets = overview.discovery.targets.filter(({ target }) => runtimeIds.includes(runtimeForTarget(target)));
  return (
    <details className="fold">
      <summary>
        {texts.discoveryTitle} <span className="soft small">{texts.diagnosticsHint}</span>
      </summary>
      {[texts.discoveryHint, texts.privacy, texts.priority].map((text) => (
        <p key={text} className="soft small">
          {text}
        </p>
      ))}
      <Button busy={isScanning} disabled={isScanning || !linking.isComplete} onClick={linking.refresh}>
        {isScanning ? texts.scanning : texts.refresh}
      </Button>
      {targets.map((target) => (
        <TargetDiagnosis key={target.target} {...target} />
      ))}
    </details>
  );
}

function TargetDiagnosis(status: AgentRuntimeTargetStatus) {
  const { language } = useLanguage();
  const texts = agentRuntimePanelTexts[language];
  const { target, detectedVersion, availability, integration, instance, eventHealth } = status;
  const { installedPluginVersion, expectedPluginVersion, loadedPluginVersions, lastEventAt } = status;
  // The tone follows from the raw state and the text from its translation, so the language has no
  // influence on the tone.
  const chip = (id: string, state: string, value: string) => ({ id, value, tone: statusTone(state) });
  // The two version lines are always there, with a dash for what is unknown: nothing installed and
  // 1.2.0 expected gives '— → 1.2.0', and an empty list of loaded versions joins to an empty
  // string, hence its dash. Without a last event the third entry is falsy and gets filtered out.
  // The finished lines also serve as React keys, so they have to differ.
  const facts = [
    `${texts.diskVersion} · ${installedPluginVersion || '—'} → ${expectedPluginVersion || '—'}`,
    `${texts.loadedVersion} · ${loadedPluginVersions.join(', ') || '—'}`,
    lastEventAt && `${texts.lastEvent} · ${formatEventTime(lastEventAt, language)}`,
  ].filter(Boolean);
  return (
    <div className="diagnosis">
      <p>
        <strong>{agentTargetNames[target]}</strong> <span className="soft">{detectedVersion}</span>
      </p>
      <PluginManagementStatuses
        items={[
          chip('software', availability, agentAvailabilityLabels[language][availability]),
          chip('integration', integration, agentIntegrationLabels[language][integration]),
          chip('instance', instance, agentInstanceLabels[language][instance]),
          chip('events', eventHealth, agentEventHealthLabels[language][eventHealth]),
          { id: 'owner', value: texts.userOwned, tone: 'neutral' },
        ]}
      />
      <p className="soft small">
        {facts.map((fact) => (
          <Fragment key={fact}>
            {fact}
            <br />
          </Fragment>
        ))}
      </p>
    </div>
  );
}

const shownSessions = 8;

function RecentSessions({ overview, runtimeIds }: PartProps) {
  const { language } = useLanguage();
  const texts = agentRuntimePanelTexts[language];
  // Filtered before it is cut: with ten sessions, of which the first eight belong to other
  // runtimes, the last two still show. The order is that of the overview; nothing is sorted here.
  const sessions = overview.sessions
    .filter(({ source }) => runtimeIds.includes(source.runtime))
    .slice(0, shownSessions);
  // Only the first four characters of a session id are displayed, 'ab12cd34' as 'AB12'. Two
  // sessions can share them, so the key uses the full id together with runtime and instance.
  return (
    <Section heading={texts.recentSessions}>
      {sessions.length === 0 && <p className="soft">{texts.noSessions}</p>}
      {sessions.length > 0 && (
        <ul className="agent-sessions">
          {sessions.map(({ source, session, activity, updatedAt }) => (
            <li key={`${source.runtime}:${source.instanceId}:${session.sessionId}`}>
              <span>{agentSessionSurfaceLabel(source.surface, source.surfaceConfidence, language)}</span>
              <span className="soft">
                {texts.session} {session.sessionId.slice(0, 4).toUpperCase()}
              </span>
              <PluginManagementStatus tone={activityTones[activity]} value={agentActivityLabels[language][activity]} />
              <time className="soft small" dateTime={updatedAt}>
                {formatEventTime(updatedAt, language)}
              </time>
            </li>
          ))}
        </ul>
      )}
    </Section>
  );
}
