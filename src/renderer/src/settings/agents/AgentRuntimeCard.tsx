/*
 * Shows one agent as a card of statuses, warnings and actions. agentCard derives from the overview
 * what can be offered; the component turns each offer into a button and passes a click on to the
 * shared AgentLinking, which keeps a running action and a notice per agent. The card reads those
 * back to block its buttons and to show the result, so it holds no progress itself.
 */
import type { AgentActivity, AgentRuntimeOverview } from '../../../../shared/agentRuntime.ts';
import type { AgentRuntimeId } from '../../../../shared/values.ts';
import { useLanguage } from '../../kit/language.tsx';
import { usePart } from '../../kit/live.ts';
import {
  isPrimaryAction,
  type PluginAction,
  PluginManagementActions,
  PluginManagementDanger,
} from '../management/PluginManagementActions.tsx';
import { PluginManagementStatuses, type StatusTone } from '../management/PluginManagementStatuses.tsx';
import { Section } from '../Section.tsx';
import { settingsApi } from '../settingsApi.ts';
import type { AgentLinking } from './agentLinking.ts';
import { type AgentOffer, agentCard } from './agentOffers.ts';
import { type AgentTextKey, agentRuntimePanelTexts } from './agentRuntimePanelTexts.ts';
import { agentActivityLabels } from './agentStateLabels.ts';

const setupPages: Readonly<Record<AgentRuntimeId, string>> = {
  codex: 'https://chatgpt.com/codex',
  dsh: 'https://github.com/deepseek-ai/deepseek-harness',
  qwenwork: 'https://qwenwork.cn/',
  workbuddy: 'https://www.codebuddy.cn/work',
};

/**
 * Also used for the recent sessions in AgentRuntimePanel, so an activity has the same tone in both
 * places.
 */
export const activityTones: Readonly<Record<AgentActivity, StatusTone>> = {
  needs_input: 'warning',
  blocked: 'negative',
  ready: 'positive',
  running: 'positive',
  idle: 'neutral',
};

interface AgentRuntimeCardProps {
  runtime: AgentRuntimeId;
  linking: AgentLinking;
  overview: AgentRuntimeOverview;
}

export function AgentRuntimeCard({ runtime, linking, overview }: AgentRuntimeCardProps) {
  const { language } = useLanguage();
  const texts = agentRuntimePanelTexts[language];
  const { running, notice } = usePart(linking.cards[runtime], (state) => state);
  const { isInstalled, isObserving, warnings, offers } = agentCard(runtime, overview);
  const { activity } = overview.runtimes[runtime];
  const isBusy = running !== null;
  // Blocks changes while an action of this agent runs, or while linking is not complete. Other
  // agents have their own entry in linking.cards, so this one's action does not block them.
  const isBlocked = isBusy || !linking.isComplete;

  // An offer without a question counts as confirmed, and no dialog opens.
  const confirmed = (question?: AgentTextKey) => !question || window.confirm(texts[question]);
  // An object in does carries the target to open: { open: 'codex_cli' } becomes
  // linking.open(runtime, 'codex_cli'), while a plain word such as 'install' goes to linking.act.
  // Reading the setup page bypasses both and asks nothing.
  const follow = ({ does, asks }: AgentOffer) => {
    if (does === 'readSetup') return settingsApi.openExternal(setupPages[runtime]);
    if (!confirmed(asks)) return;
    return typeof does === 'object' ? linking.open(runtime, does.open) : linking.act(runtime, does);
  };
  // The setup link gets neither busy nor disabled, so it works even while the card is blocked. Of
  // the rest, only a primary action shows as busy, whichever action is running; the others are
  // merely disabled.
  const button = (offer: AgentOffer): PluginAction => ({
    id: offer.id,
    semantic: offer.semantic,
    label: texts[offer.label],
    busyLabel: texts.working,
    ...(offer.does !== 'readSetup' && {
      busy: isBusy && isPrimaryAction(offer.semantic),
      disabled: isBlocked || offer.isDisabled,
    }),
    onAction: () => void follow(offer),
  });

  return (
    <Section heading={texts[runtime]} hint={texts[`${runtime}Hint`]}>
      <PluginManagementStatuses
        items={[
          isObserving
            ? { id: 'enabled', value: texts.enabled, tone: 'positive' }
            : { id: 'enabled', value: texts.paused, tone: 'neutral' },
          { id: 'activity', value: agentActivityLabels[language][activity], tone: activityTones[activity] },
        ]}
      />
      {warnings.map((warning) => (
        <p key={warning} className="notice fair">
          {texts[warning]}
        </p>
      ))}
      <PluginManagementActions actions={offers.map(button)} />
      <p role="status">{notice && texts[notice]}</p>
      {isInstalled && (
        <PluginManagementDanger
          summary={texts.danger}
          detail={texts.uninstallDetail}
          label={texts.uninstall}
          busyLabel={texts.working}
          busy={isBusy}
          disabled={isBlocked}
          onAction={() => confirmed('confirmUninstall') && void linking.act(runtime, 'uninstall')}
        />
      )}
    </Section>
  );
}
