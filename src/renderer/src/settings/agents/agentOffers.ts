/*
 * Turns the discovery result and the runtime's record into what one agent card shows: two state
 * flags, warnings and an ordered list of buttons. The targets of the runtime are picked out first,
 * the flags are derived from them, and the flags then decide which buttons and warnings are added.
 * A button only describes its action in does; nothing is called here.
 */
import type { AgentIntegrationState, AgentRuntimeOverview } from '../../../../shared/agentRuntime.ts';
import { type AgentRuntimeId, type AgentSourceId, runtimeForTarget } from '../../../../shared/values.ts';
import type { PluginAction } from '../management/PluginManagementActions.tsx';
import type { AgentTextKey } from './agentRuntimePanelTexts.ts';

export type AgentRuntimeAction = 'install' | 'update' | 'resume' | 'pause' | 'selfTest' | 'preview' | 'uninstall';

/** A button on an agent's card. */
export interface AgentOffer {
  /**
   * Not unique across targets: three entries of openings use open-app. What a button opens is told
   * by does.
   */
  id: string;
  semantic: PluginAction['semantic'];
  label: AgentTextKey;
  does: AgentRuntimeAction | { open: AgentSourceId } | 'readSetup';
  /** The question that the user confirms first. */
  asks?: AgentTextKey;
  isDisabled?: boolean;
}

export interface AgentCard {
  isInstalled: boolean;
  isObserving: boolean;
  warnings: AgentTextKey[];
  offers: AgentOffer[];
}

/** The state, warnings and buttons of an agent's card. An agent can run in several places (app, CLI, web). */
export function agentCard(runtime: AgentRuntimeId, { runtimes, discovery }: AgentRuntimeOverview): AgentCard {
  // With no targets at all, both every() tests below hold, so the agent counts as missing and not
  // installed.
  const targets = discovery.targets.filter(({ target }) => runtimeForTarget(target) === runtime);
  const someIs = (...states: AgentIntegrationState[]) =>
    targets.some(({ integration }) => states.includes(integration));
  const isMissing = targets.every(({ availability }) => availability === 'not_found');
  // A tool that the integration needs is missing. Then the agent cannot be installed, repaired or inspected.
  const lacksDependency = targets.some(({ errorCode }) => errorCode === 'DEPENDENCY_UNAVAILABLE');
  // One configured target is enough: codex_app not_configured with codex_cli installed counts as
  // installed. A missing dependency overrides that.
  const isInstalled = !lacksDependency && !targets.every(({ integration }) => integration === 'not_configured');
  const isNewer = someIs('newer_than_client');
  const { lastEventAt } = runtimes[runtime];
  const isObserving = runtimes[runtime].enabled && isInstalled;

  const offers: AgentOffer[] = [];
  const offer = (id: string, semantic: AgentOffer['semantic'], label: AgentTextKey, does: AgentOffer['does']) =>
    offers.push({ id, semantic, label, does });

  // Missing software leads to the setup text, since there is nothing to integrate with yet. Found
  // software without the integration gets the real install, unless a dependency is missing.
  if (isMissing) offer('install-software', 'install', 'installSoftware', 'readSetup');
  else if (!isInstalled && !lacksDependency) offer('install', 'install', 'install', 'install');

  // At most one button of this chain appears, and the order sets the priority: consent comes
  // before repair, repair before update. All three do the same update action; only the first asks
  // a question. An integration newer than this client gets no plain update.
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

  // Since isObserving is enabled and isInstalled together, this holds exactly when the integration
  // is installed but switched off. Resume and pause therefore never appear together.
  if (isInstalled && !isObserving) offer('resume', 'resume', 'resume', 'resume');
  // Each target gets an open button. One whose software was not found stays visible but disabled.
  for (const { target, availability, instance } of targets) {
    const { id, label } = openings[target];
    offers.push({
      id,
      semantic: 'open',
      label: target === 'dsh_web' && instance === 'online' ? 'openDshPage' : label,
      does: { open: target },
      isDisabled: availability === 'not_found',
    });
  }
  if (isInstalled) offer('self-test', 'self-test', 'selfTest', 'selfTest');
  if (isObserving) {
    offer('preview', 'preview', 'preview', 'preview');
    offer('pause', 'pause', 'pause', 'pause');
  }

  const warnings: AgentTextKey[] = [];
  // Warnings add up and keep this order; the one for dsh does not depend on any state.
  if (runtime === 'dsh') warnings.push('previewWarning');
  if (lacksDependency) warnings.push('dependencyUnavailable');
  if (someIs('restart_required')) warnings.push('restart');
  if (isNewer) warnings.push('newer');
  // Codex runs no hook before the user trusts it, and reports nothing about that. Silence is the only sign.
  if (runtime === 'codex' && isObserving && !lastEventAt) warnings.push('trust');
  return { isInstalled, isObserving, warnings, offers };
}

/**
 * Keyed by every source id, so a new source does not compile until it has an opening.
 */
const openings: Readonly<Record<AgentSourceId, { id: string; label: AgentTextKey }>> = {
  codex_app: { id: 'open-app', label: 'openApp' },
  codex_cli: { id: 'open-cli', label: 'openCli' },
  dsh_web: { id: 'open-dsh', label: 'openDsh' },
  qwenwork_desktop: { id: 'open-app', label: 'openQwenWork' },
  workbuddy_desktop: { id: 'open-app', label: 'openWorkBuddy' },
};
