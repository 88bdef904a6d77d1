import { type ComponentProps, type ReactNode, useEffect, useState } from 'react';
import type { PetApi } from '../../../../shared/channels/pages.ts';
import { hasModel } from '../../../../shared/config.ts';
import type { PetTexts } from '../../../../shared/i18n/pet.ts';
import type { ProactivePrompt } from '../../../../shared/proactive.ts';
import type { ReminderDelivery } from '../../../../shared/reminders.ts';
import { Button } from '../../kit/Button.tsx';
import { onFirstClick } from '../../kit/firstClick.ts';
import { useLanguage } from '../../kit/language.tsx';
import { useLive } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';
import { reminderTexts } from '../../kit/reminderTexts.ts';
import type { DesktopConversation } from '../conversation/desktopConversation.ts';
import type { ProactiveFeedback } from '../speech/proactiveFeedback.ts';
import type { ReminderAnswer, ReminderDeliveries } from '../speech/reminderDeliveries.ts';

/** The buttons of speech bubbles. */

/** What the buttons act on. */
export interface Answering {
  texts: PetTexts;
  api: Pick<PetApi, 'copyText' | 'getConfig' | 'installUpdate' | 'openSettings'>;
  conversation: Pick<DesktopConversation, 'state' | 'cancel'>;
  reminders: ReminderDeliveries;
  feedback: ProactiveFeedback;
  /** Closes the bubble. */
  close(): void;
}

const copiedMs = 1500;

export function CopyAction({ texts, api, text }: Answering & { text: string }) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), copiedMs);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () => {
    api.copyText(text).then(
      () => setCopied(true),
      () => {},
    );
  };
  return <Action onClick={copy}>{isCopied ? texts.copied : texts.copyReply}</Action>;
}

export const StopAction = ({ texts, conversation }: Answering) => (
  <Action onClick={conversation.cancel}>{texts.stop}</Action>
);

export function GuideActions({ texts, api, close, guide }: Answering & { guide: 'firstRunGuide' | 'brindelGuide' }) {
  const openPetSettings = () => {
    close();
    void api.openSettings('pet');
  };
  return (
    <>
      <Action look="primary" onClick={openPetSettings}>
        {texts[`${guide}Action`]}
      </Action>
      <Action onClick={close}>{texts[`${guide}Dismiss`]}</Action>
    </>
  );
}

export const UpdateActions = ({ texts, api, close }: Answering) => (
  <>
    <Action look="primary" onClick={() => void api.installUpdate()}>
      {texts.updateRestart}
    </Action>
    <Action onClick={close}>{texts.updateLater}</Action>
  </>
);

export function ReminderActions({ texts, reminders, delivery }: Answering & { delivery: ReminderDelivery }) {
  const { busy, failed } = reminders.state;
  const { confirmCancel } = reminderTexts[useLanguage().language].settings;
  // Ending a daily reminder takes a second click.
  const [isCancelling, setCancelling] = useState(false);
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
        <Action disabled={busy} onClick={isCancelling ? answer('cancel') : () => setCancelling(true)}>
          {isCancelling ? confirmCancel : texts.reminderCancelFuture}
        </Action>
      )}
      {failed && <Failure>{texts.reminderActionFailed}</Failure>}
    </>
  );
}

export function PromptActions({ prompt, ...answering }: Answering & { prompt: ProactivePrompt }) {
  const { texts, api, conversation, close } = answering;
  const { state: config } = useLive(() => new MainValue({ ask: api.getConfig }));
  const canReply = prompt.kind === 'conversation_seed' && conversation.state.available && config && hasModel(config);
  return (
    <>
      {canReply && <p className="bubble-hint">{texts.proactiveHint}</p>}
      {prompt.origin === 'companion' && <FeedbackActions {...answering} promptId={prompt.id} />}
      <Action onClick={close}>{texts.proactiveDismiss}</Action>
    </>
  );
}

function FeedbackActions({ texts, feedback, promptId }: Answering & { promptId: string }) {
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

/** Ignores the second half of a double click: the next bubble often has a button in the same place. */
const Action = ({ onClick, ...props }: Omit<ComponentProps<typeof Button>, 'onClick'> & { onClick: () => void }) => (
  <Button className="small" {...props} onClick={onFirstClick(onClick)} />
);

const Failure = ({ children }: { children: ReactNode }) => (
  <p className="bubble-failure" role="alert">
    {children}
  </p>
);
