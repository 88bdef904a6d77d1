import './reminderProposalCard.css';
import { useEffect, useId, useMemo, useState } from 'react';
import type { ReminderEditableFields } from '../../../../shared/reminders.ts';
import type { Language } from '../../../../shared/values.ts';
import { Button } from '../Button.tsx';
import { formatErrorMessage } from '../errorMessages.ts';
import { onFirstClick } from '../firstClick.ts';
import { reminderTexts } from '../reminderTexts.ts';
import { UiIcon } from '../UiIcon.tsx';
import { ReminderFields } from './ReminderFields.tsx';
import { reminderDraftFromInterpretation } from './reminderDraft.ts';
import type { ReminderProposalFlow, ReminderProposalState } from './reminderProposalFlow.ts';
import { momentText } from './reminderTime.ts';
import { useCardKeys } from './useCardKeys.ts';

interface ReminderProposalCardProps extends ReminderProposalState {
  language: Language;
  onUpdate: ReminderProposalFlow['update'];
  onConfirm: () => void;
  onSendAsChat: () => void;
  onDiscard: () => void;
  onCloseCreated: () => void;
}

/** Lets the user correct and confirm a reminder before it is stored. */
export function ReminderProposalCard({ interpretation, created, ...props }: ReminderProposalCardProps) {
  if (interpretation) return <ProposalForm interpretation={interpretation} {...props} />;
  return created && <SavedNotice language={props.language} onClose={props.onCloseCreated} />;
}

function SavedNotice({ language, onClose }: { language: Language; onClose: () => void }) {
  const texts = reminderTexts[language];
  const notice = useCardKeys<HTMLDivElement>({ news: null, onEnter: onClose, onEscape: onClose });
  return (
    <div
      ref={notice}
      className="reminder-proposal-card"
      role="status"
      // The second half of a double click on the form's button would take the keyboard from the composer.
      onMouseDown={(event) => event.preventDefault()}
    >
      <h3>
        <UiIcon name="check" size={16} />
        {texts.createdTitle}
      </h3>
      <p className="soft">{texts.createdBody}</p>
      <div className="reminder-proposal-actions">
        <Button look="primary" className="small" tabIndex={-1} onClick={onFirstClick(onClose)}>
          {texts.close}
        </Button>
      </div>
    </div>
  );
}

type ProposalFormProps = Omit<ReminderProposalCardProps, 'interpretation' | 'created' | 'onCloseCreated'> & {
  interpretation: NonNullable<ReminderProposalState['interpretation']>;
};

function ProposalForm({ interpretation, language, busy, error, ...props }: ProposalFormProps) {
  const texts = reminderTexts[language];
  const title = useId();
  const base = useMemo(() => reminderDraftFromInterpretation(interpretation), [interpretation]);
  const [draft, setDraft] = useState({ base, fields: base });
  const fields = draft.base === base ? draft.fields : base;
  const isChanged = (Object.keys(base) as (keyof ReminderEditableFields)[]).some((name) => fields[name] !== base[name]);
  const isProposal = interpretation.kind === 'proposal';
  const needsPreview = isChanged || !isProposal;
  const edit = (changes: Partial<ReminderEditableFields>) => {
    if (!busy) setDraft({ base, fields: { ...fields, ...changes } });
  };
  const goOn = () => {
    if (!needsPreview) return props.onConfirm();
    const { proposalId, revision } = isProposal ? interpretation.proposal : interpretation;
    void props.onUpdate({ proposalId, expectedRevision: revision, fields });
  };
  const isDateMissing = base.recurrence === 'once' && base.date === null;
  const [missing] = isProposal ? [] : isDateMissing ? ['date'] : interpretation.fields.missingFields;
  const card = useCardKeys<HTMLFormElement>({
    news: interpretation,
    onEnter: () => busy || goOn(),
    onEscape: () => busy || props.onDiscard(),
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the card appears
  useEffect(() => {
    const writing = document.activeElement;
    const hasText = writing && 'value' in writing && writing.value;
    if (missing && !hasText) card.current?.querySelector<HTMLElement>(`[name="${missing}"]`)?.focus();
  }, []);

  return (
    <form
      ref={card}
      className="reminder-proposal-card"
      role="dialog"
      aria-modal
      aria-labelledby={title}
      // The card has its own error texts.
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        if (!busy) goOn();
      }}
    >
      <h3 id={title}>
        <UiIcon name="clock" size={16} />
        {isProposal ? texts.title : texts.needsInputTitle}
      </h3>
      {!isProposal && <p className="reminder-proposal-issue">{texts.issue[interpretation.fields.issue]}</p>}
      {!needsPreview && (
        <p className="reminder-proposal-schedule" role="status">
          {scheduleLine(interpretation, language)}
        </p>
      )}
      <ReminderFields {...{ fields, language, busy }} onEdit={edit} />
      {error && (
        <p className="reminder-proposal-error" role="alert">
          {formatErrorMessage(error, language)}
        </p>
      )}
      <div className="reminder-proposal-actions">
        {/* One button for preview and confirmation, so that it keeps the focus when the preview arrives. */}
        <Button type="submit" look="primary" className="small" busy={busy} disabled={busy} onClick={onFirstClick()}>
          {busy ? texts.updating : needsPreview ? texts.updatePreview : texts.confirm}
        </Button>
        <Button className="small" disabled={busy} onClick={onFirstClick(props.onSendAsChat)}>
          {texts.sendAsChat}
        </Button>
        <Button look="quiet" className="small" disabled={busy} onClick={onFirstClick(props.onDiscard)}>
          {texts.discard}
        </Button>
      </div>
    </form>
  );
}

function scheduleLine(interpretation: ProposalFormProps['interpretation'], language: Language): string {
  if (interpretation.kind !== 'proposal') return '';
  const { schedule, nextFireAtUtc } = interpretation.proposal;
  const texts = reminderTexts[language];
  if (schedule.kind === 'daily') return texts.scheduleDaily(schedule.localTime);
  return texts.scheduleOnce(momentText(nextFireAtUtc, language));
}
