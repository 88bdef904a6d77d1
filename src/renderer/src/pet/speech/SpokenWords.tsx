import './speech.css';
import type { ReactNode } from 'react';
import { petTexts } from '../../../../shared/i18n/pet.ts';
import type { Language } from '../../../../shared/values.ts';
import { type BubbleEntry, bubbleKinds } from '../bubbles/bubbleLifecycle.ts';
import { CompactProactiveBubble } from '../bubbles/CompactProactiveBubble.tsx';
import { DockedReminderCard } from '../bubbles/DockedReminderCard.tsx';
import { SpeechBubble } from '../bubbles/SpeechBubble.tsx';
import type { BubbleLifecycle } from '../bubbles/useBubbleLifecycle.ts';
import type { DesktopConversation } from '../conversation/desktopConversation.ts';
import { petApi } from '../petApi.ts';
import { Action, ChoiceActions, CopyAction, FeedbackActions, ReminderActions, StopAction } from './BubbleActions.tsx';
import { reminderKey } from './petSpeech.ts';
import type { ProactiveFeedback } from './proactiveFeedback.ts';
import type { ReminderDeliveries } from './reminderDeliveries.ts';

interface Spoken {
  language: Language;
  bubbles: BubbleLifecycle;
  conversation: DesktopConversation;
  reminders: ReminderDeliveries;
  feedback: ProactiveFeedback;
}

interface SpokenWordsProps extends Spoken {
  isDocked: boolean;
  /** The bubble that may be shown where the pet is now. */
  shown: BubbleEntry | null;
}

/** What the pet says, and the answers to it. */
export function SpokenWords({ isDocked, shown, ...spoken }: SpokenWordsProps) {
  const { language, bubbles } = spoken;
  const texts = petTexts[language];
  return (
    <>
      {shown &&
        (isDocked && shown.descriptor.kind === 'personalReminder' ? (
          <DockedReminderCard
            key={shown.id}
            title={texts.reminderTitle}
            text={wordsOf(shown, language)}
            actions={actionsFor(shown, spoken)}
          />
        ) : (
          <SpeechBubble
            key={shown.id}
            kind={shown.descriptor.kind}
            mode={shown.mode}
            text={wordsOf(shown, language)}
            agentStatus={shown.descriptor.agentStatus?.(language)}
            dismissLabel={texts.dismissBubble}
            dismissible={bubbleKinds[shown.descriptor.kind].dismissible}
            actions={actionsFor(shown, spoken)}
            onPause={bubbles.pause}
            onResume={bubbles.resume}
            onDismiss={() => bubbles.dismissActive()}
          />
        ))}
      {!isDocked && bubbles.compactProactive && (
        <CompactProactiveBubble
          label={texts.proactiveCompactLabel}
          dismissLabel={texts.dismissBubble}
          onExpand={bubbles.expandCompact}
          onDismiss={() => bubbles.dismissCompact()}
        />
      )}
    </>
  );
}

function wordsOf({ descriptor: { text } }: BubbleEntry, language: Language): string {
  return typeof text === 'string' ? text : text(language);
}

function actionsFor(shown: BubbleEntry, { language, bubbles, conversation, reminders, feedback }: Spoken): ReactNode {
  const texts = petTexts[language];
  const close = () => bubbles.dismissActive();
  const openPetSettings = () => {
    close();
    void petApi.openSettings('pet');
  };
  const { kind, sourceKey } = shown.descriptor;
  switch (kind) {
    case 'streaming':
      return <StopAction language={language} onStop={conversation.cancel} />;
    case 'result':
      return <CopyAction language={language} text={wordsOf(shown, language)} />;
    case 'personalReminder': {
      const delivery = reminders.state.items.find(({ occurrenceId }) => reminderKey(occurrenceId) === sourceKey);
      return delivery && <ReminderActions language={language} reminders={reminders} delivery={delivery} />;
    }
    case 'proactiveAmbient':
    case 'proactiveSeed': {
      const { proactivePrompt: prompt } = conversation.state;
      return (
        <>
          {kind === 'proactiveSeed' && <p className="bubble-hint">{texts.proactiveHint}</p>}
          {prompt?.origin === 'companion' && (
            <FeedbackActions language={language} feedback={feedback} promptId={prompt.id} />
          )}
          <Action onClick={close}>{texts.proactiveDismiss}</Action>
        </>
      );
    }
    case 'update':
      return (
        <ChoiceActions
          go={texts.updateRestart}
          leave={texts.updateLater}
          onGo={() => void petApi.installUpdate()}
          onLeave={close}
        />
      );
    case 'onboarding':
    case 'featureAnnouncement': {
      const guide = kind === 'onboarding' ? 'firstRunGuide' : 'brindelGuide';
      return (
        <ChoiceActions
          go={texts[`${guide}Action`]}
          leave={texts[`${guide}Dismiss`]}
          onGo={openPetSettings}
          onLeave={close}
        />
      );
    }
    default:
      return null;
  }
}
