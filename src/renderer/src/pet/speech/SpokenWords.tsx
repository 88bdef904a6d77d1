import './speech.css';
import { petTexts } from '../../../../shared/i18n/pet.ts';
import type { Language } from '../../../../shared/values.ts';
import type { Answering } from '../bubbles/BubbleActions.tsx';
import { answersTo, bubbleKinds, wordsOf } from '../bubbles/bubbleKinds.tsx';
import type { BubbleLifecycle } from '../bubbles/bubbleLifecycle.ts';
import type { BubbleEntry } from '../bubbles/bubbleLifecycleState.ts';
import { CompactProactiveBubble } from '../bubbles/CompactProactiveBubble.tsx';
import { DockedReminderCard } from '../bubbles/DockedReminderCard.tsx';
import { ReminderHeading } from '../bubbles/ReminderHeading.tsx';
import { SpeechBubble } from '../bubbles/SpeechBubble.tsx';
import { petApi } from '../petApi.ts';

interface SpokenWordsProps extends Pick<Answering, 'conversation' | 'reminders' | 'feedback'> {
  language: Language;
  bubbles: BubbleLifecycle;
  isDocked: boolean;
  /** The bubble that may be shown where the pet is now. */
  shown: BubbleEntry | null;
}

/** The speech bubbles with their buttons. */
export function SpokenWords({ language, bubbles, isDocked, shown, ...listeners }: SpokenWordsProps) {
  const texts = petTexts[language];
  const close = () => bubbles.dismissActive();
  const draw = ({ id, mode, descriptor }: BubbleEntry) => {
    const { kind, about } = descriptor;
    const said = {
      text: wordsOf(descriptor, language),
      actions: answersTo(descriptor, { ...listeners, texts, api: petApi, close }),
    };
    const heading = kind === 'personalReminder' && (
      <ReminderHeading title={texts.reminderTitle} scheduledForUtc={about.scheduledForUtc} language={language} />
    );
    return isDocked && heading ? (
      <DockedReminderCard key={id} heading={heading} {...said} />
    ) : (
      <SpeechBubble
        key={id}
        {...{ kind, mode, ...said }}
        heading={heading}
        agentStatus={kind === 'agentStatus' ? about.status(texts) : undefined}
        dismissLabel={texts.dismissBubble}
        dismissible={bubbleKinds[kind].dismissible}
        onPause={bubbles.pause}
        onResume={bubbles.resume}
        onDismiss={close}
      />
    );
  };
  return (
    <>
      {shown && draw(shown)}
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
