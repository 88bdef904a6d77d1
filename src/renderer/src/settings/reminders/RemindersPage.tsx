/*
 * Renders the reminders page: a form for a new reminder, the notification privacy switch, and the
 * upcoming and past reminders with their actions. List, draft, armed button and errors live in one
 * `ReminderSettings` object, which the components read and whose methods they call.
 * `groupReminders` turns its items into rows that already say which actions are allowed. There is
 * one draft at a time, shown either at the top for a new reminder or inside the entry being
 * edited. Success is flashed here, while failures returned by the API come back through the state.
 */
import './reminders.css';
import { type FormEvent, memo, useLayoutEffect, useMemo, useRef } from 'react';
import { systemClock } from '../../../../shared/clock.ts';
import type { Language } from '../../../../shared/values.ts';
import { Button } from '../../kit/Button.tsx';
import { formatErrorMessage } from '../../kit/errorMessages.ts';
import { onFirstClick } from '../../kit/firstClick.ts';
import { useLanguage } from '../../kit/language.tsx';
import { useLive } from '../../kit/live.ts';
import { ReminderFields } from '../../kit/reminders/ReminderFields.tsx';
import { momentText } from '../../kit/reminders/reminderTime.ts';
import { reminderTexts } from '../../kit/reminderTexts.ts';
import { Section } from '../Section.tsx';
import { Slot } from '../Slot.tsx';
import { settingsApi } from '../settingsApi.ts';
import { feedback, stored, useStored } from '../shell.ts';
import { Toggle } from '../Toggle.tsx';
import { groupReminders, type ReminderRow } from './reminderRows.ts';
import { ReminderSettings, type ReminderSettingsState } from './reminderSettings.ts';

export function RemindersPage() {
  const { language } = useLanguage();
  return (
    <Slot id="settings.personal-reminders" title={reminderTexts[language].settings.heading}>
      <ReminderSettingsPanel language={language} />
    </Slot>
  );
}

function ReminderSettingsPanel({ language }: { language: Language }) {
  const texts = reminderTexts[language].settings;
  // The settings object gets the API and the clock from outside, which lets the tests run it with
  // their own.
  const reminders = useLive(() => new ReminderSettings(settingsApi, systemClock));
  const { items, loading, locked, draft, busy, armed } = reminders.state;
  // A rejected change comes before a failed load, as there is room for one message. With a locked
  // store neither is shown, because the notice about the lock takes their place.
  const error = reminders.state.changeError ?? reminders.state.loadError;
  // Three cases meet here: without a draft this is `undefined === null`, thus false; a draft for
  // an existing reminder has an object in `edited`; only a new one has null.
  const isCreating = draft?.edited === null;
  // Typing changes the draft but not `items`, so the rows stay the same objects. Without the memo
  // each keystroke would build new rows, and the memoized entries would all render again.
  const { upcoming, history } = useMemo(() => groupReminders(items), [items]);
  const groups = [
    { heading: texts.upcomingHeading, rows: upcoming },
    { heading: texts.historyHeading, rows: history },
  ];
  return (
    <>
      <Section heading={texts.heading} hint={texts.intro}>
        {isCreating ? (
          <ReminderEditor {...{ reminders, language }} heading={texts.createHeading} />
        ) : (
          <div className="cluster">
            <Button look="primary" disabled={loading || locked || busy} onClick={reminders.startCreate}>
              {texts.add}
            </Button>
          </div>
        )}
      </Section>
      <NotificationPrivacySection language={language} />
      <p className="soft small">{texts.offlineRecovery}</p>
      {loading && <p className="soft">{texts.loading}</p>}
      {!loading && locked && (
        <p className="notice bad" role="alert">
          {texts.locked}
        </p>
      )}
      {error && !locked && (
        <p className="notice bad reminder-error" role="alert">
          {formatErrorMessage(error, language)}
        </p>
      )}
      {!loading && !locked && items.length === 0 && !isCreating && <p className="soft">{texts.empty}</p>}
      {groups.map(
        ({ heading, rows }) =>
          rows.length > 0 && (
            <Section key={heading} heading={heading}>
              <ul className="reminders">
                {rows.map((row) => (
                  <ReminderEntry
                    key={row.item.id}
                    {...{ row, reminders, language, busy }}
                    draft={draft?.edited?.id === row.item.id ? draft : null}
                    armed={armed?.id === row.item.id ? armed.action : null}
                  />
                ))}
              </ul>
            </Section>
          ),
      )}
    </>
  );
}

/**
 * Switches whether notifications preview the reminder. The stored config changes only after the
 * call has succeeded, so a failed attempt leaves the switch where it was.
 */
function NotificationPrivacySection({ language }: { language: Language }) {
  const texts = reminderTexts[language].settings;
  const isShown = useStored(({ config }) => config.reminderNotificationPreviewEnabled);
  // The failure message is prepared up front and does not depend on the error that occurs; the
  // text returned at the end is the one for success.
  const change = (reminderNotificationPreviewEnabled: boolean) =>
    feedback.attempt(
      formatErrorMessage({ code: 'REMINDER_INVALID_REQUEST', detail: texts.notificationPreviewFailed }, language),
      async () => {
        await settingsApi.setReminderNotificationPreviewEnabled(reminderNotificationPreviewEnabled);
        stored.changeConfig({ reminderNotificationPreviewEnabled });
        return texts.notificationPreviewSaved;
      },
    );
  return (
    <Section heading={texts.notificationPrivacyHeading} hint={texts.notificationPrivacyIntro}>
      <Toggle label={texts.notificationPreviewLabel} checked={isShown} onChange={change} />
    </Section>
  );
}

/**
 * The props are kept narrow for the sake of `memo`: an entry gets the draft or the armed action
 * only if it is its own, and null otherwise. Passing the whole state would render the full list on
 * each keystroke.
 */
interface ReminderEntryProps {
  row: ReminderRow;
  reminders: ReminderSettings;
  language: Language;
  busy: boolean;
  /** `draft` and `armed` are null unless they belong to this reminder. */
  draft: ReminderSettingsState['draft'];
  armed: 'cancel' | 'delete' | null;
}

/** Memoized: there may be a thousand, and typing should render only the edited one. */
const ReminderEntry = memo(({ row, reminders, language, busy, draft, armed }: ReminderEntryProps) => {
  const texts = reminderTexts[language].settings;
  const { item, canEdit, canCancel, canDelete } = row;
  // Builds a button that needs two clicks. The first arms it and changes its label from `ask` to
  // `confirm`; the second carries out the action. The armed state is kept in `ReminderSettings`,
  // so arming another button resets this one.
  const removal = (action: 'cancel' | 'delete', ask: string, confirm: string, done: string) => (
    <Button
      look={action === 'delete' ? 'danger' : undefined}
      className="small"
      disabled={busy}
      onClick={onFirstClick(async () => {
        // Resolves to false for the arming click and for a refused change, so the flash appears
        // only once the reminder is really cancelled or deleted.
        if (await reminders.remove(action, item)) feedback.flash(done);
      })}
    >
      {armed === action ? confirm : ask}
    </Button>
  );
  return (
    <li>
      <div className="row">
        <div>
          <p className="reminder-text">{item.text ?? texts.unreadable}</p>
          <p className="soft small">{detailsOf(row, language)}</p>
        </div>
        <span className={`tag ${looks[row.status]}`}>{texts.status[row.status]}</span>
      </div>
      {draft ? (
        <ReminderEditor {...{ reminders, language }} />
      ) : (
        (canCancel || canDelete) && (
          <div className="cluster">
            {canEdit && (
              <Button className="small" disabled={busy} onClick={() => reminders.startEdit(item)}>
                {texts.edit}
              </Button>
            )}
            {canCancel && removal('cancel', texts.cancel, texts.confirmCancel, texts.cancelled)}
            {canDelete && removal('delete', texts.delete, texts.confirmDelete, texts.deleted)}
          </div>
        )
      )}
    </li>
  );
});

/**
 * A full record over the row states, so a new state does not compile without a look. Completed and
 * cancelled ones get no extra class.
 */
const looks: Readonly<Record<ReminderRow['status'], string>> = {
  scheduled: 'good',
  pending: 'fair',
  snoozed: 'fair',
  completed: '',
  missed: 'fair',
  cancelled: '',
};

/**
 * Joins the times that matter in the row's state. A snoozed one-time reminder shows the end of the
 * snooze and then its original due time; a daily one that is pending shows the pending time and
 * then its daily time.
 */
function detailsOf({ item, status, isSnoozed, isHistory }: ReminderRow, language: Language): string {
  const texts = reminderTexts[language].settings;
  const { schedule, nextFireAtUtc, pendingDeliveryAtUtc, pendingSnoozeAtUtc } = item;
  // Passes a null instant through, so that the filter below drops it together with the `false` of
  // states that do not apply.
  const at = (say: (time: string) => string, instant: string | null) => instant && say(momentText(instant, language));
  return [
    status === 'pending' && at(texts.pendingAt, pendingDeliveryAtUtc),
    status === 'snoozed' && at(texts.snoozedUntil, pendingSnoozeAtUtc),
    schedule.kind === 'daily'
      ? texts.dailyAt(schedule.localTime)
      : isHistory || isSnoozed
        ? at(texts.scheduledAt, schedule.dueAtUtc)
        : at(texts.nextAt, nextFireAtUtc),
  ]
    .filter(Boolean)
    .join(' · ');
}

interface ReminderEditorProps {
  reminders: ReminderSettings;
  language: Language;
  heading?: string;
}

/** Creates or edits a reminder. */
function ReminderEditor({ reminders, language, heading }: ReminderEditorProps) {
  const texts = reminderTexts[language].settings;
  const { draft, busy } = reminders.state;
  // The hooks have to stand before the early return below, since React needs the same hooks on
  // each render.
  const form = useRef<HTMLFormElement>(null);
  // Moves the focus into the form.
  useLayoutEffect(() => {
    // Happens once per opened form. Repeating it on later renders would throw the caret back to
    // the end while the user types in the middle. Without a draft no form is rendered, and the
    // optional calls do nothing.
    const text = form.current?.querySelector('textarea');
    text?.focus();
    text?.setSelectionRange(text.value.length, text.value.length);
    form.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  if (!draft) return null;
  // Remembered from the render, because a successful save clears the draft before the flash
  // chooses its text.
  const isNew = draft.edited === null;
  const save = async (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    // After a refusal this is false: the form stays open with its fields, and the page shows the
    // reason.
    if (await reminders.save(language)) feedback.flash(isNew ? texts.created : texts.saved);
  };
  return (
    <form ref={form} className="reminder-editor" noValidate onSubmit={save}>
      {heading && <h3>{heading}</h3>}
      <ReminderFields fields={draft.fields} {...{ language, busy }} onEdit={reminders.edit} />
      <div className="cluster">
        <Button type="submit" look="primary" busy={busy} disabled={busy}>
          {busy ? texts.saving : isNew ? texts.create : texts.save}
        </Button>
        <Button disabled={busy} onClick={reminders.closeDraft}>
          {isNew ? texts.stopCreating : texts.stopEditing}
        </Button>
      </div>
    </form>
  );
}
