/*
 * Checks two parts of agent linking without a UI: agentCard, which maps an overview to offers and
 * warnings, and AgentLinking, which runs actions and keeps their outcome. Both are fed by one
 * factory of reduced overviews. The second test answers the API calls by hand, so it can look at
 * the state while actions are still running.
 */
import { expect, test } from 'vitest';
import type {
  AgentActionResult,
  AgentRuntimeOverview,
  AgentRuntimeTargetStatus,
} from '../../../../shared/agentRuntime.ts';
import { type AgentRuntimeId, agentRuntimeIds, agentSourceIds } from '../../../../shared/values.ts';
import { AgentLinking } from './agentLinking.ts';
import { agentCard } from './agentOffers.ts';

type Targets = Partial<Record<AgentRuntimeTargetStatus['target'], Partial<AgentRuntimeTargetStatus>>>;

/**
 * Without arguments each target is detected, not configured and stopped. The entries in targets
 * are spread last and override single fields of one target. The result has just the fields set
 * here; the cast is needed because sessions, for example, are absent.
 */
const overview = (targets: Targets = {}, enabled = true, lastEventAt: string | null = null) =>
  ({
    runtimes: Object.fromEntries(agentRuntimeIds.map((runtime) => [runtime, { enabled, lastEventAt }])),
    discovery: {
      targets: agentSourceIds.map((target) => ({
        target,
        availability: 'detected',
        integration: 'not_configured',
        instance: 'stopped',
        ...targets[target],
      })),
    },
  }) as unknown as AgentRuntimeOverview;

test('the card of an agent offers what helps now', () => {
  const here = (integration: AgentRuntimeTargetStatus['integration']) => ({ integration });
  const gone = { availability: 'not_found' } as const;
  const always = ['self-test', 'preview', 'pause'];
  // Offers are listed in order, with parentheses around the id of a disabled one. A case without a
  // fourth entry expects no warnings.
  const cases: [AgentRuntimeId, AgentRuntimeOverview, offers: string[], warnings?: string[]][] = [
    ['codex', overview({ codex_app: gone, codex_cli: gone }, false), ['install-software', '(open-app)', '(open-cli)']],
    ['codex', overview({ codex_cli: gone }, false), ['install', 'open-app', '(open-cli)']],
    // The state after the pet was killed while it linked the agent.
    ['codex', overview({ codex_cli: gone }), ['install', 'open-app', '(open-cli)']],
    [
      'dsh',
      overview({ dsh_web: { ...here('broken'), errorCode: 'DEPENDENCY_UNAVAILABLE' } }),
      ['open-dsh'],
      ['previewWarning', 'dependencyUnavailable'],
    ],
    [
      'codex',
      overview({ codex_app: here('disabled'), codex_cli: here('update_available') }, false),
      ['repair', 'resume', 'open-app', 'open-cli', 'self-test'],
    ],
    ['codex', overview({ codex_cli: here('installed') }), ['open-app', 'open-cli', ...always], ['trust']],
    [
      'codex',
      overview({ codex_app: here('stale'), codex_cli: here('newer_than_client') }, true, 'once'),
      ['open-app', 'open-cli', ...always],
      ['newer'],
    ],
    ['qwenwork', overview({ qwenwork_desktop: here('stale') }), ['update', 'open-app', ...always]],
    [
      'workbuddy',
      overview({ workbuddy_desktop: here('trust_required') }),
      ['update-with-consent', 'open-app', ...always],
    ],
    ['dsh', overview({ dsh_web: here('restart_required') }), ['open-dsh', ...always], ['previewWarning', 'restart']],
  ];
  for (const [runtime, known, offers, warnings = []] of cases) {
    const card = agentCard(runtime, known);
    expect([runtime, card.offers.map(({ id, isDisabled }) => (isDisabled ? `(${id})` : id)), card.warnings]).toEqual([
      runtime,
      offers,
      warnings,
    ]);
  }
});

test('each agent is dealt with by itself, and the overview of a failure counts too', async () => {
  const answers: ((answer: AgentActionResult) => void)[] = [];
  // An action stays pending until its resolver is called. The resolvers are kept in call order: 0
  // is the self-test, 1 the install of dsh, 2 the later open.
  const act = () => new Promise<AgentActionResult>((resolve) => answers.push(resolve));
  const linking = new AgentLinking({
    getAgentRuntimeOverview: async () => overview(),
    onAgentRuntimeOverview: () => () => {},
    refreshAgentRuntimeDiscovery: () => Promise.reject(new Error('No')),
    installAgentRuntime: act,
    updateAgentRuntime: act,
    resumeAgentRuntime: act,
    pauseAgentRuntime: act,
    uninstallAgentRuntime: act,
    selfTestAgentRuntime: act,
    previewAgentRuntimePet: act,
    openAgentRuntime: act,
  });
  const { codex, dsh } = linking.cards;
  const tested = linking.act('codex', 'selfTest');
  // The self-test of codex is still running, so this call must not reach the API: answers holds 2
  // entries, not 3, and running stays 'selfTest'.
  void linking.act('codex', 'install');
  const installed = linking.act('dsh', 'install');
  expect([answers.length, codex.state.running, dsh.state.running]).toEqual([2, 'selfTest', 'install']);
  answers[0]?.({ ok: true, overview: overview() });
  answers[1]?.({ ok: false, overview: overview({}, false), errorCode: 'START_FAILED' });
  await Promise.all([tested, installed]);
  expect([codex.state.notice, dsh.state.notice]).toEqual(['successSelfTest', 'failed']);
  // The false comes from the overview of the failed install, so a failed answer still replaces the
  // known state.
  expect(linking.state?.runtimes.dsh.enabled).toBe(false);

  const opened = linking.open('codex', 'codex_cli');
  // Opening marks the card as running but leaves the earlier notice in place, both before and
  // after the answer.
  expect(codex.state).toEqual({ running: 'open', notice: 'successSelfTest' });
  answers[2]?.({ ok: true, overview: overview() });
  await opened;
  expect(codex.state).toEqual({ running: null, notice: 'successSelfTest' });
  // The API call behind this rejects. refresh itself must still resolve, and the failure shows up
  // as the notice of codex.
  await linking.refresh();
  expect(codex.state.notice).toBe('failed');
});
