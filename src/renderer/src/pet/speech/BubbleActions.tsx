import { type ReactNode, useEffect, useState } from 'react';
import { petTexts } from '../../../../shared/i18n/pet.ts';
import type { ReminderDelivery } from '../../../../shared/reminders.ts';
import type { Language } from '../../../../shared/values.ts';
import { Button } from '../../kit/Button.tsx';
import { petApi } from '../petApi.ts';
import type { ProactiveFeedback } from './proactiveFeedback.ts';
import type { ReminderAnswer, ReminderDeliveries } from './reminderDeliveries.ts';

/** The answers that the user can give to what the pet says. */

const copiedMs = 1500;

export function CopyAction({ language, text }: { language: Language; text: string }) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), copiedMs);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () => {
    petApi.copyText(text).then(
      () => setCopied(true),
      () => {},
    );
  };
  return <Action onClick={copy}>{isCopied ? petTexts[language].copied : petTexts[language].copyReply}</Action>;
}

/** The one thing to do, and the way out. */
export function ChoiceActions(props: { go: string; leave: string; onGo: () => void; onLeave: () => void }) {
  return (
    <>
      <Action look="primary" onClick={props.onGo}>
        {props.go}
      </Action>
      <Action onClick={props.onLeave}>{props.leave}</Action>
    </>
  );
}

export const StopAction = ({ language, onStop }: { language: Language; onStop: () => void }) => (
  <Action onClick={onStop}>{petTexts[language].stop}</Action>
);

interface ReminderActionsProps {
  language: Language;
  reminders: ReminderDeliveries;
  delivery: ReminderDelivery;
}

export function ReminderActions({ language, reminders, delivery }: ReminderActionsProps) {
  const texts = petTexts[language];
  const { busy, failed } = reminders.state;
  const answer = (chosen: ReminderAnswer) => () => void reminders.answer(delivery.occurrenceId, chosen);
  return (
    <>
      <Action look="primary" disabled={busy} onClick={answer('complete')}>
        {texts.reminderDone}
      </Action>
      <Action disabled={busy} onClick={answer('snooze')}>
        {texts.reminderSnooze}
      </Action>
      {delivery.schedule.kind === 'daily' && (
        <Action disabled={busy} onClick={answer('cancel')}>
          {texts.reminderCancelFuture}
        </Action>
      )}
      {failed && <Failure>{texts.reminderActionFailed}</Failure>}
    </>
  );
}

interface FeedbackActionsProps {
  language: Language;
  feedback: ProactiveFeedback;
  promptId: string;
}

export function FeedbackActions({ language, feedback, promptId }: FeedbackActionsProps) {
  const texts = petTexts[language];
  const { feedback: given, busy, failed } = feedback.of(promptId);
  const give = (value: 'like' | 'dislike' | null) => () => void feedback.give(promptId, value);
  return (
    <>
      {given ? (
        <>
          <span className="soft">{given === 'like' ? texts.proactiveLiked : texts.proactiveLessLikeThis}</span>
          <Action disabled={busy} aria-label={texts.proactiveUndoAria} onClick={give(null)}>
            {texts.proactiveUndo}
          </Action>
        </>
      ) : (
        <>
          <Action disabled={busy} aria-label={texts.proactiveLikeAria} onClick={give('like')}>
            {texts.proactiveLike}
          </Action>
          <Action disabled={busy} aria-label={texts.proactiveDislikeAria} onClick={give('dislike')}>
            {texts.proactiveDislike}
          </Action>
        </>
      )}
      {failed && <Failure>{texts.proactiveFeedbackFailed}</Failure>}
    </>
  );
}

export const Action = (props: Parameters<typeof Button>[0]) => <Button className="small" {...props} />;

const Failure = ({ children }: { children: ReactNode }) => (
  <p className="bubble-failure" role="alert">
    {children}
  </p>
);
