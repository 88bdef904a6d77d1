import type { AgentIntegrationState, AgentRuntimeOverview } from '../../../../shared/agentRuntime.ts';
import { type AgentRuntimeId, type AgentSourceId, runtimeForTarget } from '../../../../shared/values.ts';
import type { PluginAction } from '../management/PluginManagementActions.tsx';
import type { AgentTextKey } from './agentRuntimePanelTexts.ts';

export type AgentRuntimeAction = 'install' | 'update' | 'resume' | 'pause' | 'selfTest' | 'preview' | 'uninstall';

/** One button of an agent's card, and what it is there for. */
export interface AgentOffer {
  id: string;
  semantic: PluginAction['semantic'];
  label: AgentTextKey;
  does: AgentRuntimeAction | { open: AgentSourceId } | 'readSetup';
  /** To be confirmed first. */
  asks?: AgentTextKey;
  isOut?: boolean;
}

export interface AgentCard {
  isInstalled: boolean;
  isObserving: boolean;
  warnings: AgentTextKey[];
  offers: AgentOffer[];
}

/** What the card of an agent says and offers, from all that is known about the places where the agent runs. */
export function agentCard(runtime: AgentRuntimeId, { runtimes, discovery }: AgentRuntimeOverview): AgentCard {
  const targets = discovery.targets.filter(({ target }) => runtimeForTarget(target) === runtime);
  const someIs = (...states: AgentIntegrationState[]) =>
    targets.some(({ integration }) => states.includes(integration));
  const isMissing = targets.every(({ availability }) => availability === 'not_found');
  // Without it nothing can be installed or repaired, and nobody knows what is.
  const lacksDependency = targets.some(({ errorCode }) => errorCode === 'DEPENDENCY_UNAVAILABLE');
  const isInstalled = !lacksDependency && !targets.every(({ integration }) => integration === 'not_configured');
  const isNewer = someIs('newer_than_client');
  const { lastEventAt } = runtimes[runtime];
  const isObserving = runtimes[runtime].enabled && isInstalled;

  const offers: AgentOffer[] = [];
  const offer = (id: string, semantic: AgentOffer['semantic'], label: AgentTextKey, does: AgentOffer['does']) =>
    offers.push({ id, semantic, label, does });

  if (isMissing) offer('install-software', 'install', 'installSoftware', 'readSetup');
  else if (!isInstalled && !lacksDependency) offer('install', 'install', 'install', 'install');

  if (someIs('trust_required')) {
    offers.push({
      id: 'update-with-consent',
      semantic: 'update',
      label: 'updateWithConsent',
      does: 'update',
      asks: 'confirmPermissionUpdate',
    });
  } else if (isInstalled && someIs('disabled', 'broken')) offer('repair', 'repair', 'repair', 'update');
  else if (someIs('update_available', 'stale', 'update_failed') && !isNewer) {
    offer('update', 'update', 'update', 'update');
  }

  if (isInstalled && !isObserving) offer('resume', 'resume', 'resume', 'resume');
  for (const { target, availability, instance } of targets) {
    const { id, label } = openings[target];
    offers.push({
      id,
      semantic: 'open',
      label: target === 'dsh_web' && instance === 'online' ? 'openDshPage' : label,
      does: { open: target },
      isOut: availability === 'not_found',
    });
  }
  if (isInstalled) offer('self-test', 'self-test', 'selfTest', 'selfTest');
  if (isObserving) {
    offer('preview', 'preview', 'preview', 'preview');
    offer('pause', 'pause', 'pause', 'pause');
  }

  const warnings: AgentTextKey[] = [];
  if (runtime === 'dsh') warnings.push('previewWarning');
  if (lacksDependency) warnings.push('dependencyUnavailable');
  if (someIs('restart_required')) warnings.push('restart');
  if (isNewer) warnings.push('newer');
  // Codex says nothing about hooks that it does not run yet.
  if (runtime === 'codex' && isObserving && !lastEventAt) warnings.push('trust');
  return { isInstalled, isObserving, warnings, offers };
}

const openings: Readonly<Record<AgentSourceId, { id: string; label: AgentTextKey }>> = {
  codex_app: { id: 'open-app', label: 'openApp' },
  codex_cli: { id: 'open-cli', label: 'openCli' },
  dsh_web: { id: 'open-dsh', label: 'openDsh' },
  qwenwork_desktop: { id: 'open-app', label: 'openQwenWork' },
  workbuddy_desktop: { id: 'open-app', label: 'openWorkBuddy' },
};
