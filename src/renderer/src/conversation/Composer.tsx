import { type KeyboardEvent, type RefObject, useEffect } from 'react';
import { Button } from '../kit/Button.tsx';
import { useDraft } from '../kit/draft.ts';
import { formatErrorMessage } from '../kit/errorMessages.ts';
import { onFirstClick } from '../kit/firstClick.ts';
import { isForInputMethod } from '../kit/inputMethod.ts';
import { ReminderProposalCard } from '../kit/reminders/ReminderProposalCard.tsx';
import { useReminderProposalFlow } from '../kit/reminders/reminderProposalFlow.ts';
import { UiIcon } from '../kit/UiIcon.tsx';
import { useTypingOn } from '../kit/useTypingOn.ts';
import type { ConversationCenter } from './conversationCenter.ts';
import { useTexts } from './conversationCenterTexts.ts';

interface ComposerProps {
  center: ConversationCenter;
  field: RefObject<HTMLTextAreaElement | null>;
}

/** The input field of the viewed conversation. Texts that read like a reminder open a card first. */
export function Composer({ center, field }: ComposerProps) {
  const texts = useTexts();
  const reminders = useReminderProposalFlow(center.send);
  const draft = useDraft();
  useTypingOn(field);
  // A card that lacks something takes the focus.
  const hasCard = reminders.isOpen;
  const { error } = reminders.state;
  useEffect(() => {
    if (hasCard) return () => field.current?.focus();
  }, [hasCard, field]);

  const { snapshot, starting } = center.state;
  const request = snapshot?.activeRequest;
  const canSend = !center.isBusy && !hasCard && draft.state.trim() !== '';

  const submit = () => {
    if (canSend) void draft.send(reminders.route);
  };
  const followKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || isForInputMethod(event.nativeEvent)) return;
    event.preventDefault();
    submit();
  };

  return (
    <footer className="composer">
      {request && !center.liveReply && <p className="notice fair">{texts.busyNotice}</p>}
      <ReminderProposalCard
        {...reminders.state}
        language={texts.language}
        onUpdate={reminders.update}
        onConfirm={reminders.confirm}
        onSendAsChat={reminders.sendAsChat}
        onDiscard={reminders.discard}
        onCloseCreated={reminders.closeCreated}
      />
      {/* An open card shows the error itself. */}
      {error && !hasCard && (
        <p className="notice bad" role="alert">
          {formatErrorMessage(error, texts.language)}
        </p>
      )}
      <textarea
        ref={field}
        className="input"
        rows={3}
        placeholder={texts.composerPlaceholder}
        aria-label={texts.composerPlaceholder}
        value={draft.state}
        onChange={({ target }) => draft.write(target.value)}
        onKeyDown={followKey}
        onCompositionStart={() => draft.setComposing(true)}
        onCompositionEnd={() => draft.setComposing(false)}
        // Leaving the field in the middle of a word fires no `compositionend`.
        onBlur={() => draft.setComposing(false)}
      />
      <div className="row">
        <span className="soft small">{texts.shiftEnterHint}</span>
        {request ? (
          <Button onClick={onFirstClick(center.cancel)}>{texts.stop}</Button>
        ) : (
          <Button look="primary" busy={starting} disabled={!canSend} onClick={onFirstClick(submit)}>
            <UiIcon name="send" size={16} />
            {starting ? texts.thinking : texts.send}
          </Button>
        )}
      </div>
    </footer>
  );
}
