import './reminderProposalCard.css';
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from 'react';
import type { ReminderEditableFields } from '../../../../shared/reminders.ts';
import type { Language } from '../../../../shared/values.ts';
import { Button } from '../Button.tsx';
import { formatErrorMessage } from '../errorMessages.ts';
import { onFirstClick } from '../firstClick.ts';
import { isForInputMethod, isLetter } from '../inputMethod.ts';
import { reminderTexts } from '../reminderTexts.ts';
import { UiIcon } from '../UiIcon.tsx';
import { ReminderFields } from './ReminderFields.tsx';
import { reminderDraftFromInterpretation } from './reminderDraft.ts';
import type { ReminderProposalFlow, ReminderProposalState } from './reminderProposalFlow.ts';
import { momentText } from './reminderTime.ts';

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
  useKeysFromComposer(onClose, onClose);
  return (
    <div className="reminder-proposal-card" role="status" onMouseDown={(event) => event.preventDefault()}>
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
  const card = useFocusInside<HTMLFormElement>(missing && `[name="${missing}"]`);
  useKeysFromComposer(busy ? () => {} : goOn, busy ? () => {} : props.onDiscard);

  return (
    <form
      ref={card}
      className="reminder-proposal-card"
      role="dialog"
      aria-modal
      aria-labelledby={title}
      // The card has its own error texts.
      noValidate
      onKeyDown={leaveOnEscape(busy ? () => {} : props.onDiscard)}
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
      {!needsPreview && <p className="reminder-proposal-schedule">{scheduleLine(interpretation, language)}</p>}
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

/**
 * The composer keeps the focus as long as nothing has to be filled in, since an input method would miss the first letter
 * that is typed on a button. While nothing is typed, Enter and Escape act on the card from there.
 */
function useKeysFromComposer(goOn: () => void, leave: () => void): void {
  useEffect(() => {
    const follow = (event: globalThis.KeyboardEvent) => {
      const { key, repeat, target } = event;
      const isUnused = target instanceof Element && target.matches('body, :placeholder-shown');
      if (!isUnused || target.closest('.reminder-proposal-card') || repeat || isForInputMethod(event)) return;
      if (key !== 'Enter' && key !== 'Escape') return;
      event.preventDefault();
      event.stopPropagation();
      if (key === 'Enter') goOn();
      else leave();
    };
    addEventListener('keydown', follow, true);
    return () => removeEventListener('keydown', follow, true);
  }, [goOn, leave]);
}

/**
 * Focuses the field that has to be filled in, unless a text stands in the composer. Typing a letter on a button returns
 * the focus to the composer.
 */
function useFocusInside<Card extends HTMLElement>(selector: string | undefined) {
  const card = useRef<Card>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the card appears
  useEffect(() => {
    const composer = document.activeElement;
    if (!(composer instanceof HTMLElement) || ('value' in composer && composer.value)) return;
    if (selector) card.current?.querySelector<HTMLElement>(selector)?.focus();
    card.current?.addEventListener('keydown', (event) => {
      if (event.target instanceof HTMLButtonElement && isLetter(event)) composer.focus();
    });
  }, []);
  return card;
}

/** Escape closes the card. A held Enter is ignored: it was pressed before the card appeared. */
const leaveOnEscape = (leave: () => void) => (event: KeyboardEvent) => {
  if (event.repeat && event.key === 'Enter') event.preventDefault();
  if (event.key !== 'Escape' || isForInputMethod(event.nativeEvent)) return;
  event.stopPropagation();
  leave();
};
